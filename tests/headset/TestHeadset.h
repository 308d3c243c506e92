#pragma once
// A headset for one test: its script (runtime/Script.h tells what it can say), its pictures, and
// two judges, the test headset's own and Khronos' validation. Whatever they find fails the test.
//
// It must be there before the program starts, and lasts until that has ended.

#include <optional>

#include <gmock/gmock.h>
#include <nlohmann/json.hpp>

#include "engine/TestFolder.h"
#include "engine/gpu/Texture.h"

class TestHeadset {
public:
    using Json = nlohmann::ordered_json;

    explicit TestHeadset(const Json& at_first = Json::object());
    ~TestHeadset();
    TestHeadset(const TestHeadset&) = delete;

    void Say(const Json& line);                   // to its script
    std::vector<Json> Reported(const char* kind); // all so far: "pulse", "frame", "fault"
    // What both judges have found; empty: nothing.
    std::string Faults();
    // Of the last pictures that were saved under this name: "left" or "right".
    std::string NameFor(const std::string& pictures) const { return folder.path / pictures; }
    engine::Image Saved(const std::string& pictures, const std::string& eye) const;

    TestFolder folder;
};
