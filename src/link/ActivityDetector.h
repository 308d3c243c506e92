#pragma once
// Tells the desktop every 15 seconds of looking at a model whether the person moved or pressed
// anything.

#include <array>
#include <optional>

#include "core/Timed.h"
#include "engine/scene/SceneObject.h"

class ActivityDetector {
public:
    void Ping(); // each time that a position is sent

private:
    struct PosRot { // as last remembered: slow drift counts from here
        engine::Vector3 p{0};
        engine::Quaternion q{0, 0, 0, 0};
        void Update(const engine::Transform& pose, bool& active);
    };
    std::optional<Timed::Time> next_time; // the end of the window; none: between windows
    PosRot pr_headset;
    std::array<PosRot, 2> pr_ctrls;
    bool active = false;
};
