/*
 * Turns a thumb on a touchpad, or a joystick, into the way a list scrolls in this frame. A touch
 * must first move far enough, then the list follows the thumb, and a quick release lets it roll on
 * until it is slow. The joystick counts only when no touch or rolling is under way. The state
 * lasts between calls, so Handle belongs in every frame.
 */
#include "vrui/TouchPadScroll.h"

#include "vrui/Controller.h"

using namespace engine;

namespace {
constexpr float JOYSTICK_SPEED = 4.5f;                    // touchpad units a second, at its end
constexpr float DEAD_ZONE_SQUARE = 0.01f;                 // of the stick
constexpr float FAR_ENOUGH_SQUARE = 0.01f;                // of the thumb, before it scrolls
constexpr float GAIN = 2.5f;                              // of the list over the thumb
constexpr float ADAPTING = 13, SLOWING = 3;               // per second
constexpr float FLICK_SQUARE = 2, STANDING_SQUARE = 0.4f; // of the speed
} // namespace

Vector2 TouchPadScroll::Handle(Controller& ctrl)
{
    const Vector2 way = HandleRealTouchpad(ctrl);
    return state == State::WaitTouch && !ctrl.touchpadTouched() ? HandleJoystick(ctrl) : way;
}

Vector2 TouchPadScroll::HandleJoystick(Controller& ctrl)
{
    const Vector2 stick = ctrl.touchpadPosition();
    return glm::dot(stick, stick) > DEAD_ZONE_SQUARE ? stick * (Frame::Delta() * JOYSTICK_SPEED)
                                                     : Vector2(0);
}

Vector2 TouchPadScroll::HandleRealTouchpad(Controller& ctrl)
{
    const bool touching = ctrl.touchpadTouched() && !ctrl.touchpadPressed();
    const Vector2 thumb = ctrl.touchpadPosition();
    if (state == State::WaitTouch || (state == State::FreeWheeling && touching)) {
        if (touching) {
            original_touch = thumb;
            state = State::WaitMoveFarEnough;
        }
        return Vector2(0);
    }
    if (state == State::WaitMoveFarEnough) {
        if (!touching) {
            state = State::WaitTouch;
            return Vector2(0);
        }
        // Measured from the first touch, so slow movement adds up until it passes 0.1. That way
        // isn't lost: the first delta contains it.
        const Vector2 moved = thumb - original_touch;
        if (glm::dot(moved, moved) < FAR_ENOUGH_SQUARE)
            return Vector2(0);
        state = State::Moving;
        // Makes the first dt infinite, so the first delta scrolls but adds nothing to the speed.
        previous_time = Timed::Time::NegativeInfinity;
        speed_estimate = Vector2(0);
    }

    const Timed::Time now = Timed::time();
    const float dt = now - previous_time;
    if (dt <= 0) // the clock stands still: the next sample will have this way, too
        return Vector2(0);
    previous_time = now;
    if (state == State::Moving && touching) {
        const Vector2 delta = (thumb - original_touch) * GAIN;
        original_touch = thumb;
        const Vector2 speed = delta / dt;
        // Smooths the speed independently of the frame rate: after 0.02 s about 77% of the old
        // estimate remains.
        speed_estimate = speed + (speed_estimate - speed) * std::exp(-ADAPTING * dt);
        return delta;
    }
    if (state == State::Moving) {
        // The thumb has been lifted or pressed down. Below a speed of about 1.4 the list stops at
        // once.
        if (glm::dot(speed_estimate, speed_estimate) < FLICK_SQUARE) {
            state = State::WaitTouch;
            return Vector2(0);
        }
        state = State::FreeWheeling;
    }
    // The speed halves about every 0.23 s, and rolling ends below about 0.63.
    speed_estimate *= std::exp(-SLOWING * dt);
    if (ctrl.touchpadPressed() || glm::dot(speed_estimate, speed_estimate) < STANDING_SQUARE) {
        state = State::WaitTouch;
        return Vector2(0);
    }
    return speed_estimate * dt;
}
