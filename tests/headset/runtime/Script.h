#pragma once
// What the test headset does. The file that TEST_HEADSET names tells it, one JSON object a line,
// and may grow while the program runs; what isn't said keeps its value. "frame" puts a line off
// until that frame, counted from 1; the others count from the next frame. Poses are OpenXR's:
// metres in the room, y up, z towards the person. "turn" is how far to the left and up, in degrees.
//
//     {"head": {"at": [0, 1.6, 0], "turn": [20, 0]}}
//     {"left": {"at": [-0.2, 1.1, -0.3], "turn": [0, 0], "tracked": true}}     where the grip is
//     {"inputs": {"left/trigger/value": 1, "right/thumbstick/x": -0.5}}
//     {"state": "visible"}           idle, synchronized, visible, focused or exiting: goes there
//     {"lose": "session"}            or "instance": every call fails until the program begins anew
//     {"fail": "EndFrame"}           that call fails, as it is named in Runtime.cpp; "": none
//     {"present": false}             whether a new instance finds a headset
//     {"render": false}              whether the program should draw
//     {"recenter": {"at": [1, 0, 0], "turn": [90, 0]}}    where the room's middle is from now on
//     {"real_time": true}            72 frames a second; else as many as the program can
//     {"save": "folder/name"}        the next pictures, as name-left.png and name-right.png
//     {"profile": "valve/index_controller", "modes": ["opaque"], "stage": false, "bounds": [2, 3],
//      "system": "Simulated HMD", "session": false, "without": "XR_MNDX_egl_enable"}
//
// What happens goes into that file's neighbour with ".report" after its name, one object a line:
// "pulse", "frame" with its "layers" and "blend", "bounds" when asked for, and "fault": whatever no
// program may do.

#include <array>
#include <fstream>
#include <map>
#include <set>
#include <vector>

#include <glm/gtc/quaternion.hpp>
#include <nlohmann/json.hpp>

struct Pose {
    glm::dvec3 at{0};
    glm::dquat turn{1, 0, 0, 0};
    Pose operator*(const Pose& inner) const { return {at + turn * inner.at, turn * inner.turn}; }
    Pose Inverse() const
    {
        const glm::dquat back = glm::conjugate(turn);
        return {back * -at, back};
    }
};

enum class Level { Idle, Ready, Synchronized, Visible, Focused };

struct Script {
    struct Hand {
        Pose grip, aim;
        bool tracked = false;
    };
    Pose head{{0, 1.6, 0}};
    std::array<Hand, 2> hands;
    std::map<std::string, double> inputs;
    Level level = Level::Focused;
    bool exiting = false, present = true, render = true, stage = true, session = true;
    bool real_time = false;
    std::string lost, fail, system = "Test headset", profile = "oculus/touch_controller", save,
                            without;
    std::set<std::string> modes{"opaque", "alpha"};
    std::vector<double> bounds{2, 3};
    std::vector<Pose> recenterings; // not yet taken

    void Read(int frame); // what the file says now
    void Report(const nlohmann::json& what);

private:
    void Apply(const nlohmann::json& line);
    std::string name;
    std::ifstream file;
    std::string part; // of a line that isn't complete yet
    std::vector<nlohmann::json> later;
};
