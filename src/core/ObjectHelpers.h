#pragma once
// Small helpers around the engine's objects. Main thread.

#include <string_view>

#include "engine/scene/SceneObject.h"
#include "engine/ui/Text.h"

inline engine::Color CustomizeAlpha(engine::Color color, float alpha)
{
    color.a = alpha;
    return color;
}

// The width of a text in one line, as this component's font draws it.
float ComputeMeshTextWidth(const engine::Text& ui_text, std::string_view text);

// Hides an object while this lives. One that was inactive already stays so.
class [[nodiscard]] TemporarilyInactive {
public:
    explicit TemporarilyInactive(engine::Ref<engine::SceneObject> object);
    TemporarilyInactive(const TemporarilyInactive&) = delete;
    ~TemporarilyInactive();

private:
    engine::Ref<engine::SceneObject> hidden; // none: it was inactive
};
