#pragma once
// Types into the input field on its object what a keyboard in the air sends, and knows the
// selection of any input field. Positions count UTF-16 units.

#include "engine/ui/Controls.h"
#include "vrui/KeyboardClicker.h"

class KeyboardVRInput : public engine::Component, public engine::PointerHandler {
public:
    engine::Event<std::string> onEnter; // with the text
    engine::Event<> onEsc;

    void KeyboardTyping(KeyboardClicker::EKeyState state, const std::string& key);
    engine::Ref<engine::InputField> GetInputField() const;

    struct Range {
        int start = 0, stop = 0; // equal: the caret
    };
    static Range GetBounds(const engine::InputField& field);
    static void SetBounds(engine::InputField& field, int start, int stop);
    // Where the letter before that position begins.
    static int Before(const engine::InputField& field, int position);
    // Puts text in the place of that range; the caret follows it.
    static void Replace(engine::InputField& field, Range range, const std::string& text);

    bool Handles(engine::PointerEvent kind) const override
    {
        return kind == engine::PointerEvent::Select;
    }
    void On(engine::PointerEvent kind, engine::Pointer& pointer) override;

private:
    std::string original_text; // what Esc brings back
};
BOOST_DESCRIBE_STRUCT(KeyboardVRInput, (engine::Component), (onEnter, onEsc))
