#pragma once
// How both programs start and end: the folders, the settings, the port of the desktop link, the XR
// rig, and the first scene.

#include <memory>
#include <optional>
#include <string>
#include <utility>
#include <vector>

#include "engine/platform/Files.h"

struct StartOptions {
    bool window = false;                         // opens one when there is no headset
    std::optional<engine::Path> data, documents; // made when missing; none: the person's own
    int port = 0;                                // of the desktop link; 0: any free one
    bool listen_early = true;                    // a desktop may connect before the first frame
    std::vector<std::pair<std::string, std::string>> settings; // in the order of the command line
    std::vector<std::pair<std::string, std::string>> preferences; // stored before the start
};
// --data DIR, --documents DIR, --port N, --set KEY=VALUE. What else stands there, or stands there
// wrongly, throws with a sentence that says so.
StartOptions ReadArguments(const std::vector<std::string>& arguments);

class Program { // from the start to the end of the program
public:
    explicit Program(const StartOptions& options);
    ~Program(); // on_quit, if it hasn't run; then everything ends
    int Port() const { return port; }

private:
    int port = 0;
};
