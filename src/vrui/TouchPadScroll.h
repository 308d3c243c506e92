#pragma once
// Turns one hand's touchpad or thumbstick into scrolling: a swipe moves the list with the thumb, a
// flick lets it run on, a held stick moves it steadily.

#include "core/Timed.h"
#include "engine/scene/Value.h"

class Controller;

class TouchPadScroll {
public:
    enum class State { WaitTouch = 0, WaitMoveFarEnough = 1, Moving = 2, FreeWheeling = 3 };

    engine::Vector2 Handle(Controller& ctrl); // this frame's way, in touchpad units
    void Reset() { state = State::WaitTouch; }

private:
    engine::Vector2 HandleRealTouchpad(Controller& ctrl);
    static engine::Vector2 HandleJoystick(Controller& ctrl);

    State state = State::WaitTouch;
    engine::Vector2 original_touch{0};
    engine::Vector2 speed_estimate{0}; // touchpad units a second
    Timed::Time previous_time;
};
