#include "vrui/Sight.h"

#include "vrui/Pelmora.h"

using namespace engine;

Vector3 LookDirection()
{
    constexpr float STEEPEST = 0.2f; // of a length of 1
    const Transform& head = *Pelmora::GetHeadTransform();
    const Vector3 forward = head.Forward();
    if (std::abs(forward.y) <= STEEPEST)
        return forward;
    Vector3 heading(forward.x, 0, forward.z);
    if (glm::length(heading) < 1e-3f) { // straight up or down: where the face would look
        heading = head.Up() * (forward.y < 0 ? 1.0f : -1.0f);
        heading.y = 0;
    }
    return Normalized(heading) * std::sqrt(1 - STEEPEST * STEEPEST) +
           Vector3(0, std::copysign(STEEPEST, forward.y), 0);
}

bool IsInSight(const Bounds& thing, float reach)
{
    constexpr float AT_THE_RIM = 0.6f; // of the picture: a cosine
    const Transform& head = *Pelmora::GetHeadTransform();
    const float distance = glm::distance(head.Position(), thing.center);
    // What of it comes nearest to the middle of the picture.
    const Vector3 place =
        glm::clamp(head.Position() + distance * head.Forward(), thing.Min(), thing.Max());
    const Vector3 way = place - head.Position();
    return glm::length(way) <= reach && glm::dot(Normalized(way), head.Forward()) > AT_THE_RIM;
}

bool Sight::IsLost(const Bounds& thing, float reach)
{
    constexpr float PATIENCE = 2; // seconds
    if (IsInSight(thing, reach))
        last_seen = Timed::time();
    if (Timed::time() - last_seen < PATIENCE)
        return false;
    last_seen = Timed::time();
    return true;
}
