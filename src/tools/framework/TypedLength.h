#pragma once
// A length that a tool shows and people may type: at its label with the other hand, or through the
// menu. One object for each length, also for an angle or a factor:
//
//     OverlayDistanceKeypad(other_ctrl, start, end, line->length);               // in HandleDrag
//     DistanceMenuItem("set length...", ctrl, line ? &line->length : nullptr);   // in the menu
//
// A number that is typed after the object has gone has no effect. Main thread.

#include <functional>
#include <memory>
#include <string>

#include "vrui/DistanceKeypad.h"

class TypedLength {
public:
    TypedLength() = default;
    TypedLength(TypedLength&&) = default; // no copies: a keypad talks to one of them
    TypedLength& operator=(TypedLength&&) = default;

    double Current() const { return numbers->current; } // as last shown
    double Fixed() const { return numbers->fixed; }     // typed; 0: none
    void Show(double length) { numbers->current = length; }
    void Fix(double length); // 0: follows the hand again
    // For a keypad: "+", "-", "*" and "/" change the length that is shown.
    NumberRecognized Listener() const;

private:
    struct Numbers {
        double current = 0, fixed = 0;
    };
    std::shared_ptr<Numbers> numbers = std::make_shared<Numbers>();
};

struct LengthLook {
    std::function<std::string(double)> text = {}; // none: ToolBase::Distance2Text
    bool hide_if_zero = false, darker = false;
};
