// The two scenes of the program, and the order in which the resource folders are loaded.

#include "content/Dodecahedron.h"
#include "content/Studio.h"
#include "content/navigation/Floor.h"
#include "core/SceneLoader.h"
#include "engine/gpu/Camera.h"
#include "engine/scene/Template.h"

using namespace engine;

namespace {

// Each room lists what it brings in the folder of its own name: ENGINE_FOLDER("render", {…}) in
// content/render. From the lowest room up, but the model first, since other objects hang below it.
const std::vector<std::string> FOLDERS{"model",
                                       "core",
                                       "wire",
                                       "geometry",
                                       "render",
                                       "link",
                                       "vrui",
                                       "tools/overlays",
                                       "tools/framework",
                                       "tools/snapping",
                                       "navigation",
                                       "tools/selecting",
                                       "tools/drawing",
                                       "tools/transform",
                                       "standalone",
                                       "files",
                                       "dyncomp",
                                       "notes",
                                       "painting",
                                       "settings",
                                       "settings/options",
                                       "settings/rendering",
                                       "pointcloud",
                                       "cloud"};

Ref<SceneObject> AddShape(std::string name, Ref<Transform> parent, Ref<Mesh> mesh, Color color)
{
    auto shape = SceneObject::Create(std::move(name), parent);
    shape->Add<MeshHolder>()->mesh = mesh;
    auto material = Material::Create(Resource<Shader>("Lit"));
    material->Set("_Color", color);
    shape->Add<MeshRenderer>()->materials = {material};
    return shape;
}

void AddLight(Vector3 direction, Color color, std::string name = "Light",
              Ref<Transform> parent = {})
{
    auto light = SceneObject::Create(std::move(name), parent);
    light->transform->SetLocalRotation(Look(direction));
    light->Add<Light>()->color = color;
}

} // namespace

ENGINE_SCENE("Loader", [] {
    SceneObject::Create("SceneLoader")->Add<SceneLoader>();
    AddShape("dodecahedron", {}, MakeDodecahedron(0.35f), {1, 1, 1, 1});
    AddFloorGrid();
    AddLight({0.8f, -0.9f, 0.7f}, {1, 0.95f, 0.85f, 1}); // the lamp
    AddLight({-1, 0.3f, 0.6f}, {0.35f, 0.45f, 0.9f, 1}); // what the sky gives the other side
})

ENGINE_SCENE("Scene 1", [] {
    SceneObject::Create("SceneLoader")->Add<SceneLoader>()->resourcePaths = FOLDERS;

    auto studio = SceneObject::Create("Studio", SceneObject::Create("Static Geometry")->transform);
    BuildStudio(studio->transform);
    AddLight({0.3f, -1, 0.5f}, {1, 1, 1, 1}, "Directional Light", // the sun
             SceneObject::Create("Static Lighting")->transform);
})
