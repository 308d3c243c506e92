#include "notes/TextNoteEdit.h"

#include "engine/platform/Text.h"
#include "engine/scene/Template.h"
#include "notes/T_Text.h"
#include "vrui/KeyboardVRInput.h"
#include "vrui/PopupDialogsContainer.h"

using namespace engine;

ENGINE_COMPONENT(TextNoteEdit)
ENGINE_COMPONENT(TextNoteEditText)

void TextNoteEdit::Start(Controller& ctrl, TextNoteDisplay& display)
{
    auto dialog = PopupDialogsContainer::OpenDialog<TextNoteEdit>({.ctrl = &ctrl});
    dialog->label = TextLabel(display);
    // Before the label, and beginning where it begins.
    constexpr float BEFORE = 0.06f; // metres
    const Transform& text = *display.transform;
    const float half_width = dialog->articulation.As<RectTransform>()->Area().width / 2 *
                             dialog->articulation->WorldScale().x;
    dialog->transform->SetPosition(text.Position() - BEFORE * text.Forward() +
                                   (display.sideextra > 0 ? -half_width : half_width) *
                                       text.Right());
    dialog->transform->SetRotation(text.Rotation());

    constexpr float HIGH = 1.5f, LEANS = 90; // metres; degrees a metre
    const float above = dialog->transform->Position().y - HIGH;
    if (above > 0)
        dialog->articulation->SetLocalRotation(Euler({-std::min(above * LEANS, 45.0f), 0, 0}));
    if (!display.has_sound)
        display.ActivateLoudspeaker(false);
    dialog->ShowLabel(false);
    dialog->inputField->Set(display.mesh->text);
    const int end = int(ToUtf16(display.mesh->text).size());
    KeyboardVRInput::SetBounds(*dialog->inputField, end, end);
}

void TextNoteEdit::ShowLabel(bool on) const
{
    if (auto display = label.Find())
        display->Letters()->SetEnabled(on);
}
void TextNoteEdit::OnDestroyed()
{
    ShowLabel(true);
}

void TextNoteEdit::OnPressedEnter(Ref<InputField> field)
{
    const std::u16string text = ToUtf16(field->Value());
    const auto [start, stop] = KeyboardVRInput::GetBounds(*field);
    const bool on_empty_last_line = start == stop && start > 0 &&
                                    text.at(size_t(start) - 1) == u'\n' &&
                                    text.find_first_not_of(u" \t\n", size_t(start)) == text.npos;
    if (on_empty_last_line)
        ClickOK();
    else
        KeyboardVRInput::Replace(*field, {start, stop}, "\n");
}

void TextNoteEdit::ClickOK()
{
    std::string text = inputField->Value();
    while (text.ends_with('\n'))
        text.pop_back();
    if (T_Text::ChangeText(label, text))
        if (auto display = label.Find())
            display->SetText(text);
    ClickCancel();
}

void TextNoteEdit::ClickCancel()
{
    SceneLoader::OneShotEvent([] { PopupDialogsContainer::CloseDialog<TextNoteEdit>(); });
}

void TextNoteEditText::SizeAlong(int axis)
{
    if (axis == 0)
        return; // the keyboard is as wide as it is
    const Vector2 within(text->transform.As<RectTransform>()->Area().width, 1e6f);
    const float wanted = std::max(text->Preferred(within).y, minimumSize.y) + margins.y;
    transform.As<RectTransform>()->SetSize(1, wanted);
}
