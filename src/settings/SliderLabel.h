#pragma once
// What a slider's value means, behind the words that its template gives it: "Fog (30%)".

#include "vrui/DialogWidgets.h"

// `value`: with the closing bracket.
inline void ShowValue(const engine::Ref<SliderWithText>& slider, const std::string& value)
{
    std::string& text = slider->labelText->text;
    text = text.substr(0, text.find(" (")) + " (" + value;
}
