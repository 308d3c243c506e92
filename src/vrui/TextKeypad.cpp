/*
 * Opens a dialog for a line of text, and on Enter hands the text to the receiver given at opening,
 * then closes.
 */
#include "vrui/TextKeypad.h"

#include "core/Offered.h"
#include "vrui/PopupDialogsContainer.h"
#include "vrui/ToolFrame.h"

using namespace engine;

ENGINE_COMPONENT(TextKeypad)

void TextKeypad::OpenKeypad(Ref<Controller> ctrl, const std::string& title_text,
                            const std::string& initial_text, TextEntered on_set_text,
                            Ref<Transform> in_front_of)
{
    auto keypad =
        PopupDialogsContainer::OpenDialog<TextKeypad>({.ctrl = ctrl, .in_front_of = in_front_of});
    keypad->titleText->text = title_text;
    keypad->on_set_text = std::move(on_set_text);
    keypad->SetText(initial_text);
    // The tools are optional: the keypad also opens when no tool frame is offered.
    if (auto tools = Offered<ToolFrame>())
        tools->TemporarilyHideOverlays();
}

void TextKeypad::SetText(const std::string& s)
{
    inputField->Set(s);
    inputField->SelectAll();
}

void TextKeypad::OnPressedEnter(Ref<InputField>)
{
    // Local copies, so the call doesn't depend on the keypad's members while the receiver runs.
    // Without a receiver, Enter just closes the keypad.
    const TextEntered receiver = on_set_text;
    const std::string text = inputField->Value();
    if (receiver)
        Guarded([&] { receiver(text); });
    PopupDialogsContainer::CloseDialog<TextKeypad>();
}
