#pragma once
// Replays what somebody did in VR: ghosts of a headset, two controllers and their tools. The room
// of sessions offers this (core/Offered.h); without it lessons have no replay. Main thread.

#include <array>
#include <memory>
#include <optional>
#include <string>

#include "engine/scene/SceneObject.h"
#include "wire/RawBytes.h"

class IRecordedSession { // ends, and takes its ghosts away, when it is dropped
public:
    enum CtrlButtons { Trigger = 1, Touchpad = 2, Grip = 4, Menu = 8 };
    struct Placement { // of the model, as recorded
        engine::Vector3 position{0};
        engine::Quaternion rotation{1, 0, 0, 0};
        float scale = 1;
    };

    virtual ~IRecordedSession() = default;
    virtual void DoFixedUpdate() = 0; // each fixed step
    virtual bool ReplayFinished() const = 0;
    // Button masks of controllers 0 and 1; none before the first frame.
    virtual std::optional<std::array<int, 2>> ctrl_buttons() const = 0;
    virtual Placement current() const = 0;
};

class IRecordedSessions {
public:
    virtual ~IRecordedSessions() = default;
    // Throws when the bytes are no recording. `filename` is for people.
    virtual std::unique_ptr<IRecordedSession> Open(const std::string& filename, RawBytes bytes,
                                                   engine::Ref<engine::Transform> parent) = 0;
};
