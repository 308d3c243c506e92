#pragma once
// The window on a desktop computer: shows what cameras without a target draw, and hears keyboard
// and mouse. Closing it ends the program.

#include <span>
#include <string>

#include "engine/scene/Value.h"

namespace engine {

struct WindowInput {
    enum Kind { KeyDown, KeyUp, Typed, MouseDown, MouseUp, MouseDrag, MouseMove, Wheel } kind;
    std::string key;  // "w", "left shift", "up", "keypad 8"; a held one goes down again and again
    std::string text; // what keys have typed, as the person's keyboard is laid out
    int button = 0;   // 0 left, 1 right, 2 middle
    Vector2 pixel{0}; // where the mouse is; y runs down
    Vector2 delta{0}; // of a drag in pixels, of the wheel in lines, towards the person
};

struct Window {
    // Before the GPU's first use. False when there is no display to open it on.
    static bool Open(const std::string& title, int width, int height);
    static bool IsOpen();
    static std::span<const WindowInput> Inputs(); // since the last frame
    static void Feed(WindowInput input); // counts from the next frame, as if somebody did it
};

} // namespace engine
