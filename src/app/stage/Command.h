#pragma once
// The commands of quorvane-stage. Each stands in a source file of its own and registers itself:
//
//     static const bool ADDED = AddCommand("preference", [](Arguments& arguments, auto& answer) {
//         …take all keys from the arguments…
//         arguments.Finish();  // nothing may change before: a wrong line has no effect
//         …act, and write keys and values into the answer…
//     });

#include <functional>
#include <optional>
#include <set>
#include <string>

#include "engine/platform/Json.h"
#include "engine/scene/Value.h"

class Arguments { // the keys of one line. A wrong type or value throws with a sentence
public:
    explicit Arguments(engine::JsonValue line);
    // None when the key isn't there. Each key is asked for once.
    const engine::JsonValue* Find(const char* key);
    std::optional<double> Number(const char* key, double lowest = -1e9, double highest = 1e9);
    std::optional<int> Whole(const char* key, int lowest, int highest);
    std::optional<bool> Truth(const char* key);
    std::optional<std::string> Text(const char* key);
    std::optional<engine::Vector3> Vector(const char* key);
    std::optional<engine::Vector2> Pair(const char* key);
    std::vector<engine::Vector2> Pairs(const char* key); // needed
    std::string NeededText(const char* key);
    void Finish() const; // throws when the line has a key that nobody asked for

private:
    std::vector<float> Numbers(const engine::JsonValue& value, const char* key, size_t count);
    engine::JsonValue line;
    std::set<std::string> known{"do"};
};

using CommandBody = std::function<void(Arguments& arguments, engine::JsonWriter& answer)>;
bool AddCommand(std::string name, CommandBody run);

// Runs one line and returns the line in answer, without its end.
std::string Answer(const std::string& line);

struct Stage {           // what the commands share
    bool over = false;   // "quit" was asked for
    bool paused = false; // no frame runs
};
Stage& TheStage();
