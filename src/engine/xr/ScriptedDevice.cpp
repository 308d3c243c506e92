/*
 * Keeps two states for head and hands: what the script told last, and what Latch copied for the
 * frame. A hand's told state is the start of a motion, so its pose at a given time is worked out
 * from the velocities and the time passed. Change alters the told state at once, but Head and Hand
 * show it only after the next Latch.
 */
#include "engine/xr/ScriptedDevice.h"

#include "engine/frame/Frame.h"

namespace engine {

ScriptedDevice::ScriptedDevice(int eye_width, int eye_height)
    : eye_width(eye_width), eye_height(eye_height)
{
    // False, not empty: this device has the button, and Change reads the old value through the
    // optional.
    for (auto& hand : hands)
        hand.told.trigger_button = hand.latched.trigger_button = false;
}

HandState ScriptedDevice::ScriptedHand::At(double time) const
{
    auto state = told;
    double passed = time - since;
    state.position = glm::dvec3(told.position) + glm::dvec3(velocity) * passed;
    glm::dvec3 turn = glm::radians(glm::dvec3(angular_velocity)) * passed;
    // The axis is turn divided by its length, so a turn of zero must skip this. Multiplying from
    // the left turns about the room's axes: 90 degrees a second give 45 after half a second.
    if (double angle = glm::length(turn); angle > 0)
        state.rotation = glm::angleAxis(angle, turn / angle) * glm::dquat(told.rotation);
    return state;
}

void ScriptedDevice::Change(const HeadChange& change)
{
    told_head.position = change.position.value_or(told_head.position);
    told_head.rotation = change.rotation.value_or(told_head.rotation);
    told_head.tracked = change.tracked.value_or(told_head.tracked);
}

void ScriptedDevice::Change(int hand, const HandChange& change)
{
    auto& one = hands.at(hand);
    // A moving hand goes on from where it is now.
    one.told = one.At(Clock::Now());
    // The pose just worked out holds for this moment; with the old start the motion so far would
    // count twice.
    one.since = Clock::Now();
    one.velocity = change.velocity.value_or(one.velocity);
    one.angular_velocity = change.angular_velocity.value_or(one.angular_velocity);
    auto& state = one.told;
    state.position = change.position.value_or(state.position);
    state.rotation = change.rotation.value_or(state.rotation);
    state.tracked = change.tracked.value_or(state.tracked);
    state.trigger = change.trigger.value_or(state.trigger);
    state.grip = change.grip.value_or(state.grip);
    state.primary = change.primary.value_or(state.primary);
    state.secondary = change.secondary.value_or(state.secondary);
    state.stick = change.stick.value_or(state.stick);
    state.touch = change.touch.value_or(state.touch);
    // Once the button has been told, the trigger no longer moves it: after false, a trigger of 0.9
    // still reads as not pressed.
    one.own_button = one.own_button || change.trigger_button;
    state.trigger_button = one.own_button ? change.trigger_button.value_or(*state.trigger_button)
                                          : state.trigger >= 0.5f;
}

void ScriptedDevice::SetBoundary(std::vector<Vector3> corners)
{
    boundary = std::move(corners);
}

std::vector<PulseRecord> ScriptedDevice::TakePulses()
{
    return std::exchange(pulses, {});
}

void ScriptedDevice::Latch()
{
    head = told_head;
    for (auto& hand : hands)
        hand.latched = hand.At(Clock::FrameTime());
}

void ScriptedDevice::Pulse(int hand, float strength, float seconds)
{
    pulses.push_back({hand, Clock::FrameTime(), strength, seconds});
}

TargetInfo ScriptedDevice::EyeTarget() const
{
    TargetInfo target;
    target.width = eye_width;
    target.height = eye_height;
    target.depth_bits = 24;
    target.samples = Gpu().samples;
    target.srgb = true;
    return target;
}

} // namespace engine
