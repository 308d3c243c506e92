#include "vrui/ListLine.h"

using namespace engine;

ENGINE_COMPONENT(ListLine)

void ListLine::SetColors(Color at_rest, Color under_hand)
{
    resting = at_rest;
    touched = under_hand;
    color = is_touched ? touched : resting;
}

void ListLine::Touch(bool on)
{
    is_touched = on;
    color = on ? touched : resting;
    for (auto& part : onlyTouched)
        if (part)
            part->SetActive(on);
}

// Many names differ in their ends only. Below the whole one stands what the list says of the line.
void ListLine::TellCutWords()
{
    const std::string whole = words ? HintAtCutText(*words) : "";
    auto hint = object->Get<HintInPopupDialog>();
    if (!hint)
        hint = object->Add<HintInPopupDialog>();
    const bool both = !whole.empty() && !hint->hint.empty();
    hint->override_hint = both ? whole + "\n" + hint->hint : whole;
}

void ListLine::On(PointerEvent kind, Pointer& pointer)
{
    if (kind == PointerEvent::Enter)
        TellCutWords();
    if (kind != PointerEvent::Down)
        Touch(kind == PointerEvent::Enter);
    GraphicWithClick::On(kind, pointer);
}

void ListLine::OnEnabled()
{
    GraphicWithClick::OnEnabled();
    Touch(false);
}
