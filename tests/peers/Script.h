#pragma once
// What scripts ask of the scripted desktop and the scripted cloud: one JSON object a line, one line
// in answer. `quorvane-peer --help` lists what the desktop does.

#include <functional>
#include <istream>

#include "peers/Peer.h"

namespace peers {

class Script { // of one desktop
public:
    Json Do(const Json& line); // throws what goes wrong
    bool done = false;
    Peer peer;

private:
    Json StreamModel(const Json& line);
    Json counters = Json::object();
};

// Answers each line, failures with {"error":…}, until the input ends or `done` says so.
void RunScript(std::istream& in, const std::function<Json(const Json&)>& run,
               const std::function<bool()>& done);

// What stands after an option of the command line, from 0 to `most`. Throws a sentence else.
int NumberAfter(const std::string& option, const std::string& value, int most);
constexpr int LAST_PORT = 65535;

} // namespace peers
