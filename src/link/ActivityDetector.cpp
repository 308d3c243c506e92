#include "link/ActivityDetector.h"

#include "core/Offered.h"
#include "link/IUserSide.h"
#include "link/StatEvent.h"

using namespace engine;

namespace {
constexpr double TIME_INTERVAL = 15;
}

void ActivityDetector::PosRot::Update(const Transform& pose, bool& active)
{
    constexpr float FAR = 0.015f, TURNED_BELOW = 0.996f; // metres; cosine of 5.1 degrees
    const Vector3 position = pose.Position();
    const Quaternion rotation = pose.Rotation();
    const Vector3 forward = (glm::inverse(rotation) * q) * Vector3(0, 0, 1);
    if (glm::distance(position, p) <= FAR && forward.z >= TURNED_BELOW)
        return;
    p = position;
    q = rotation;
    active = true;
}

void ActivityDetector::Ping()
{
    pr_headset.Update(*UserHead(), active);
    if (auto user = Offered<IUserSide>())
        for (const UserHand& hand : user->Hands()) {
            if (!hand.tracked)
                continue;
            pr_ctrls.at(static_cast<size_t>(hand.index)).Update(*hand.transform, active);
            active = active || hand.trigger || hand.touchpad || hand.grip;
        }
    if (!next_time) {
        next_time = Timed::time() + TIME_INTERVAL;
        active = false;
    } else if (Timed::time() >= *next_time) {
        StatEvent::Ping(active ? "VR 15s active" : "VR 15s inactive");
        next_time.reset();
        active = false;
    }
}
