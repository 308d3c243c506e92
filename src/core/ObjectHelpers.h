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

// ── Looking through all scenes ──

std::vector<engine::Ref<engine::SceneObject>> GetRootGameObjectsAllScenes();
// By path, active or not; throws when there is none.
engine::Ref<engine::SceneObject> FindPossiblyInactive(std::string_view path_in_scene);
template <class T>
std::vector<engine::Ref<T>> FindPossiblyInactiveObjectsOfType()
{
    std::vector<engine::Ref<T>> all;
    for (auto& root : GetRootGameObjectsAllScenes())
        for (auto& found : root->template Below<T>(true))
            all.push_back(found);
    return all;
}

// ── Thin lines for looking into a fault ──

// They last until the next update of the controllers.
void DrawLine(engine::Vector3 from, engine::Vector3 to);
void DrawLine(engine::Vector3 from, engine::Vector3 to, engine::Color color);
engine::Ref<engine::SceneObject> MakeLine(engine::Vector3 from, engine::Vector3 to);
void RemoveDrawings();
