// What stands at the tip of a hand, and the materials that lie over the whole view.

#include "engine/gpu/Mesh.h"
#include "engine/scene/Template.h"

using namespace engine;

ENGINE_MATERIAL("PelmoraUI/Manual Fade Material", "Overlay",
                [](Material& m) { m.Set("_Color", Color{0, 0, 0, 0}); })
ENGINE_MATERIAL("PelmoraUI/Silhouette Material", "Silhouette", [](Material&) {})

ENGINE_MATERIAL("Pointers/Ball", "Unlit",
                [](Material& m) { m.Set("_Color", Color{0.16f, 0.56f, 0.95f, 1}); })
ENGINE_MATERIAL("Pointers/Red", "Unlit",
                [](Material& m) { m.Set("_Color", Color{0.9f, 0.13f, 0.1f, 1}); })
ENGINE_MATERIAL("Pointers/Shadow", "UnlitTransparent",
                [](Material& m) { m.Set("_Color", Color{0.16f, 0.56f, 0.95f, 0.35f}); })

namespace {
Ref<SceneObject> AddBall(Transform& parent, const char* name, const char* material, Vector3 size)
{
    auto ball = SceneObject::Create(name, &parent);
    ball->Add<MeshHolder>()->mesh = Resource<Mesh>("Sphere");
    ball->Add<MeshRenderer>()->materials = {Resource<Material>(material)};
    ball->transform->SetLocalScale(size);
    return ball;
}
} // namespace

// A dialog stretches this one along Z, to the point that it touches.
ENGINE_TEMPLATE("Pointers/Cursor", [](SceneObject& root) {
    AddBall(*root.transform, "Ball", "Pointers/Ball", Vector3(0.0055f));
    auto needle = AddBall(*root.transform, "Needle", "Pointers/Shadow", {0.0016f, 0.0016f, 0.016f});
    needle->transform->SetLocalPosition({0, 0, 0.008f});
})
ENGINE_TEMPLATE("Pointers/Red Ball", [](SceneObject& root) {
    AddBall(*root.transform, "Ball", "Pointers/Red", Vector3(0.008f));
})
