#pragma once
// The keypad for a line of text, such as a name.

#include "vrui/KeyboardManager.h"

class TextKeypad : public engine::Component, public IPressedEnter {
public:
    using TextEntered = std::function<void(const std::string&)>;
    engine::Ref<engine::InputField> inputField;
    engine::Ref<engine::Text> titleText;

    // An open one is replaced. `in_front_of`: none, or what it opens before.
    static void OpenKeypad(engine::Ref<Controller> ctrl, const std::string& title_text,
                           const std::string& initial_text, TextEntered on_set_text,
                           engine::Ref<engine::Transform> in_front_of = {});
    void SetText(const std::string& s);

    void OnPressedEnter(engine::Ref<engine::InputField> field) override;

private:
    TextEntered on_set_text;
};
BOOST_DESCRIBE_STRUCT(TextKeypad, (engine::Component), (inputField, titleText))
