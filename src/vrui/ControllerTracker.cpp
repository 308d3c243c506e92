/*
 * Works out how much a tracker wants a controller and which kinds of button events it takes. By
 * default a hover tracker's priority falls with the hand's distance from the core of its
 * colliders, while a global one has a constant 0. Both pass through Priority, which turns an
 * unusable result into negative infinity, the sign for not interested.
 */
#include "vrui/ControllerTracker.h"

#include "engine/frame/Log.h"
#include "vrui/Controller.h"

using namespace engine;

namespace {

constexpr float NOT_INTERESTED = -std::numeric_limits<float>::infinity();

// The nearest point of the box's core, in world space. A size of (4, 2, 1) gives a reach of (1.5,
// 0.5, 0), a flat 3 by 1 rectangle in the middle; a cube shrinks to its centre.
Vector3 CoreOfBox(const BoxCollider& box, Vector3 position)
{
    const Vector3 size = box.size, center = box.center;
    // Shrunk by half its thinnest side on every face.
    const Vector3 reach = (size - std::min({size.x, size.y, size.z})) * 0.5f;
    const Vector3 offset = box.transform->PointToLocal(position) - center;
    return box.transform->PointToWorld(center + glm::clamp(offset, -reach, reach));
}

Vector3 CoreOfCapsule(const CapsuleCollider& capsule, Vector3 position)
{
    if (capsule.axis < 0 || capsule.axis > 2)
        throw std::logic_error("a capsule lies along X, Y or Z");
    const Vector3 center = capsule.transform->PointToWorld(capsule.center);
    auto along = [&](int axis) {
        Vector3 unit(0);
        unit[axis % 3] = 1;
        return capsule.transform->VectorToWorld(unit);
    };
    // Half the height in world units, ends included. With height 4 and radius 1, unscaled, this is
    // 2 long and the reach below is 1, up to the centres of the round ends.
    const Vector3 half = along(capsule.axis) * (float(capsule.height) * 0.5f);
    const float length = glm::length(half);
    const float radius = capsule.radius * std::max(glm::length(along(capsule.axis + 1)),
                                                   glm::length(along(capsule.axis + 2)));
    // No straight part is left, so the capsule counts as a sphere.
    if (length <= radius)
        return center;
    const Vector3 reach = half * ((length - radius) / length);
    const float square = glm::dot(reach, reach);
    if (square < std::numeric_limits<float>::epsilon())
        return center;
    return center + reach * std::clamp(glm::dot(position - center, reach) / square, -1.0f, 1.0f);
}

} // namespace

float DistanceToColliderCore(Vector3 position, const Ref<Collider>& collider)
{
    Vector3 core;
    if (auto box = collider.As<BoxCollider>())
        core = CoreOfBox(*box, position);
    else if (auto sphere = collider.As<SphereCollider>())
        core = sphere->transform->PointToWorld(sphere->center);
    else if (auto capsule = collider.As<CapsuleCollider>())
        core = CoreOfCapsule(*capsule, position);
    else
        core = collider->WorldBounds().center;
    return glm::distance(position, core);
}

float DistanceToColliderCore(Vector3 position, const std::vector<Ref<Collider>>& colliders)
{
    float nearest = std::numeric_limits<float>::infinity();
    for (const auto& collider : colliders)
        if (collider)
            nearest = std::min(nearest, DistanceToColliderCore(position, collider));
    return std::isinf(nearest) ? 0 : nearest;
}

void IGlobalControllerTracker::SetPriority(float value)
{
    computePriority = [value](Controller&) { return value; };
}

void IGlobalControllerTracker::SetPriorityFromDistance(float maximum)
{
    // The colliders are gathered once, now; those added later don't count until this is called
    // again. With a maximum of 0, a hand 3 cm from the core gets -0.03.
    computePriority = [maximum, colliders = tracker->object->Below<Collider>()](Controller& hand) {
        return maximum - hand.DistanceToColliderCore(colliders);
    };
}

void IGlobalControllerTracker::SetConcurrent(bool on)
{
    flags = on ? flags | IsConcurrent : flags & ~unsigned(IsConcurrent);
}

bool IGlobalControllerTracker::isActiveAndEnabled() const
{
    return tracker && tracker->Running();
}

ControllerTracker::ControllerTracker(Ref<engine::Component> component, bool is_hover)
{
    static uint64_t numbering = 0;
    creation_order = ++numbering;
    tracker = component;
    flags = is_hover ? unsigned(Hover) : 0u;
    if (is_hover)
        SetPriorityFromDistance(0);
    else
        SetPriority(0);
}

unsigned ControllerTracker::event_sets() const
{
    // A family counts as soon as one of its events has a handler, so a tracker with only
    // onTriggerUp still takes the trigger.
    auto family = [](unsigned bit, const auto&... events) {
        return (... && events.Empty()) ? 0u : bit;
    };
    return flags | family(Trigger, onTriggerDown, onTriggerDrag, onTriggerUp) |
           family(Grip, onGripDown, onGripDrag, onGripUp) | family(Menu, onMenuClick) |
           family(TouchpadAction1, onTouchPressDown, onTouchPressDrag, onTouchPressUp) |
           family(TouchpadAction2, onTouchScroll) |
           family(TouchpadAction3, onTouchDown, onTouchDrag, onTouchUp);
}

float ControllerTracker::Priority(Controller& controller) const
{
    float priority = NOT_INTERESTED;
    Guarded([&] { priority = computePriority(controller); });
    // NaN compares false with everything and would upset the choice of the best tracker.
    return std::isnan(priority) ? NOT_INTERESTED : priority;
}
