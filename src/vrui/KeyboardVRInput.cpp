#include "vrui/KeyboardVRInput.h"

#include "engine/platform/Text.h"

using namespace engine;

ENGINE_COMPONENT(KeyboardVRInput)

KeyboardVRInput::Range KeyboardVRInput::GetBounds(const InputField& field)
{
    const int length = int(ToUtf16(field.Value()).size());
    const int stop = std::clamp(std::max(field.caret, field.anchor), 0, length);
    return {std::clamp(std::min(field.caret, field.anchor), 0, stop), stop};
}

void KeyboardVRInput::SetBounds(InputField& field, int start, int stop)
{
    field.anchor = start;
    field.caret = stop;
}

int KeyboardVRInput::Before(const InputField& field, int position)
{
    const std::u16string text = ToUtf16(field.Value());
    if (position <= 0 || position > int(text.size()))
        return 0;
    const bool half = (text[size_t(position) - 1] & 0xfc00) == 0xdc00; // of a letter of two units
    return std::max(0, position - (half ? 2 : 1));
}

void KeyboardVRInput::Replace(InputField& field, Range range, const std::string& text)
{
    std::u16string all = ToUtf16(field.Value());
    const std::u16string inserted = ToUtf16(text);
    all.replace(size_t(range.start), size_t(range.stop - range.start), inserted);
    const bool differs = field.SetSilently(ToUtf8(all));
    const int caret = range.start + int(inserted.size());
    SetBounds(field, caret, caret);
    if (differs) { // listeners may move the caret on
        const std::string changed = field.Value();
        field.on_changed(changed);
    }
}

Ref<InputField> KeyboardVRInput::GetInputField() const
{
    return object->Get<InputField>();
}

void KeyboardVRInput::On(PointerEvent, Pointer&)
{
    if (auto field = GetInputField())
        original_text = field->Value();
}

void KeyboardVRInput::KeyboardTyping(KeyboardClicker::EKeyState state, const std::string& key)
{
    using State = KeyboardClicker::EKeyState;
    InputField& field = *GetInputField();
    field.Focus(true);
    Range range = GetBounds(field);
    switch (state) {
    case State::Preview: // stays selected, so that the next one takes its place
        Replace(field, range, key);
        SetBounds(field, range.start, field.caret);
        break;
    case State::Confirm:
        SetBounds(field, range.stop, range.stop);
        break;
    case State::Special_Backspace:
        if (range.start == range.stop)
            range.start = Before(field, range.start);
        Replace(field, range, "");
        break;
    case State::Special_Tab:
        break;
    case State::Special_Enter:
        if (field.many_lines) {
            Replace(field, range, "\n");
        } else {
            original_text = field.Value();
            field.SelectAll();
            field.Focus(false);
            field.Focus(true);
        }
        onEnter(field.Value());
        break;
    case State::Special_Esc:
        field.Set(original_text);
        field.SelectAll();
        onEsc();
        break;
    }
}
