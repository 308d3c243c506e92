#include "core/ObjectHelpers.h"

#include "core/RunState.h"
#include "engine/gpu/Camera.h"
#include "engine/platform/Text.h"
#include "engine/scene/Template.h"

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

std::vector<Ref<SceneObject>> GetRootGameObjectsAllScenes()
{
    std::vector<Ref<SceneObject>> roots;
    for (int i = 0; i < Scenes::Count(); ++i)
        for (auto& root : Scenes::At(i).Roots())
            roots.push_back(root);
    return roots;
}

Ref<SceneObject> FindPossiblyInactive(std::string_view path_in_scene)
{
    Ref<SceneObject> found;
    bool first = true;
    for (size_t at = 0; at < path_in_scene.size();) {
        size_t end = std::min(path_in_scene.find('/', at), path_in_scene.size());
        std::string_view part = path_in_scene.substr(at, end - at);
        at = end + 1;
        if (part.empty())
            continue;
        Ref<SceneObject> next;
        if (first) {
            for (auto& root : GetRootGameObjectsAllScenes())
                if (!next && root->name == part)
                    next = root;
        } else if (auto child = found->transform->Find(part)) {
            next = child->object;
        }
        if (!next)
            throw std::runtime_error("gameobject not found: '" + std::string(path_in_scene) + "'");
        found = next;
        first = false;
    }
    if (!found)
        throw std::runtime_error("gameobject not found: '" + std::string(path_in_scene) + "'");
    return found;
}

// ── Lines for looking into a fault ──

namespace {
RunState<Ref<SceneObject>> drawings; // their parent
}

void DrawLine(Vector3 from, Vector3 to)
{
    MakeLine(from, to);
}
void DrawLine(Vector3 from, Vector3 to, Color color)
{
    Properties block;
    block.Set("_Color", color);
    MakeLine(from, to)->Get<Renderer>()->SetBlock(block);
}
Ref<SceneObject> MakeLine(Vector3 from, Vector3 to)
{
    if (!*drawings)
        *drawings = SceneObject::Create("PelmoraUI drawings");
    auto line = SceneObject::Create("Line", (*drawings)->transform);
    line->Add<MeshHolder>()->mesh = Resource<Mesh>("Cube");
    line->Add<MeshRenderer>()->materials = {Resource<Material>("Unlit")};
    line->transform->SetPosition((from + to) * 0.5f);
    line->transform->SetRotation(Look(to - from));
    line->transform->SetLocalScale({0.005f, 0.005f, glm::distance(from, to)});
    return line;
}
void RemoveDrawings()
{
    Destroy(std::exchange(*drawings, {}));
}
