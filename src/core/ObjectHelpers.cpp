#include "core/ObjectHelpers.h"

#include "engine/platform/Text.h"

using namespace engine;

float ComputeMeshTextWidth(const Text& ui_text, std::string_view text)
{
    const std::u16string units = ToUtf16(text);
    int width = 0;
    for (size_t i = 0; i < units.size(); ++i) {
        char32_t letter = units[i];
        if (letter >= 0xD800 && letter < 0xDC00 && i + 1 < units.size()) // half of a letter
            letter = 0x10000 + ((letter - 0xD800) << 10) + (units[++i] - 0xDC00);
        width += Advance(letter, ui_text.style.size);
    }
    return static_cast<float>(width);
}

TemporarilyInactive::TemporarilyInactive(Ref<SceneObject> object)
{
    if (!object->ActiveSelf())
        return;
    object->SetActive(false);
    hidden = object;
}

TemporarilyInactive::~TemporarilyInactive()
{
    if (hidden)
        hidden->SetActive(true);
}
