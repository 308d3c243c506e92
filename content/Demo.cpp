// What ./run --demo shows: a table with a few things on it.

#include "content/Dodecahedron.h"
#include "engine/gpu/Camera.h"
#include "engine/scene/Template.h"

using namespace engine;

namespace {

void Put(const char* name, Ref<Mesh> mesh, Vector3 position, Vector3 scale, Color color,
         float yaw = 0)
{
    auto thing = SceneObject::Create(name);
    thing->transform->SetLocalPosition(position);
    thing->transform->SetLocalRotation(Euler({0, yaw, 0}));
    thing->transform->SetLocalScale(scale);
    thing->Add<MeshHolder>()->mesh = mesh;
    auto material = Material::Create(Resource<Shader>("Lit"));
    material->Set("_Color", color);
    thing->Add<MeshRenderer>()->materials = {material};
}

void AddLight(Vector3 direction, Color color)
{
    auto light = SceneObject::Create("Light");
    light->transform->SetLocalRotation(Look(direction));
    light->Add<Light>()->color = color;
}

} // namespace

ENGINE_SCENE("Demo", [] {
    auto cube = Resource<Mesh>("Cube"), sphere = Resource<Mesh>("Sphere");
    const Color wood{0.72f, 0.52f, 0.36f, 1};
    Put("Floor", cube, {0, -0.05f, 0}, {12, 0.1f, 12}, {0.55f, 0.57f, 0.6f, 1});
    Put("Wall", cube, {0, 1.5f, 3}, {12, 3, 0.1f}, {0.85f, 0.86f, 0.84f, 1});
    Put("Table", cube, {0, 0.74f, 0}, {1.8f, 0.05f, 0.9f}, wood);
    for (float x : {-0.82f, 0.82f})
        for (float z : {-0.37f, 0.37f})
            Put("Leg", cube, {x, 0.36f, z}, {0.06f, 0.72f, 0.06f}, wood);
    Put("Box", cube, {-0.5f, 0.89f, 0.05f}, Vector3(0.25f), {0.85f, 0.3f, 0.22f, 1}, 25);
    Put("Ball", sphere, {0.05f, 0.915f, -0.1f}, Vector3(0.3f), {0.95f, 0.75f, 0.2f, 1});
    Put("Stone", MakeDodecahedron(0.2f), {0.52f, 0.93f, 0.08f}, Vector3(1), {0.3f, 0.55f, 0.85f, 1},
        15);
    AddLight({0.5f, -1, 0.7f}, {1, 0.96f, 0.88f, 1});
    AddLight({-0.8f, -0.2f, 0.5f}, {0.25f, 0.3f, 0.4f, 1});

    auto eye = Camera::Main();
    eye->background = {0.6f, 0.72f, 0.85f, 1};
    eye->transform->SetLocalPosition({0.5f, 1.55f, -2});
    eye->transform->SetLocalRotation(Look({-0.2f, -0.35f, 1}));
})
