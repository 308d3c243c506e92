// What lies on the real floor: the border of the room in which the person can walk, and the dots of
// the first scene.

#include "content/navigation/Floor.h"

#include "content/vrui/Parts.h"
#include "engine/scene/Template.h"
#include "navigation/FloorGrid.h"
#include "navigation/PlayAreaSize.h"

using namespace engine;

ENGINE_MATERIAL("Navigation/Play Area", "PlayArea",
                [](Material& m) { m.Set("_Color", Color{0.05f, 0.62f, 0.95f, 0.7f}); })

ENGINE_TEMPLATE("Fixed Geometry", [](SceneObject& root) {
    constexpr float ABOVE = 0.004f; // metres: models often have a floor at height 0
    auto mesh = Mesh::Create("Play area");
    mesh->vertices = {{-1, 0, -1}, {-1, 0, 1}, {1, 0, 1}, {1, 0, -1}};
    mesh->sub_meshes = {SubMesh{Topology::Triangles, {0, 1, 2, 0, 2, 3}}};
    mesh->ComputeBounds();
    mesh->Changed();
    auto floor = SceneObject::Create("PlayAreaFloor", root.transform);
    floor->transform->SetLocalPosition({0, ABOVE, 0});
    floor->Add<MeshHolder>()->mesh = mesh;
    floor->Add<MeshRenderer>()->materials = {Resource<Material>("Navigation/Play Area")};
    floor->SetActive(false); // until it has its size
})

ENGINE_TEMPLATE("PlayAreaSize", [](SceneObject& root) {
    root.Add<PlayAreaSize>();
    auto canvas = RectTransform::Create("Warning", root.transform);
    canvas->Add<Canvas>();
    canvas->transform->SetLocalScale(Vector3(0.001f));
    auto rect = parts::InMiddle(canvas->transform.As<RectTransform>(), {900, 300});
    canvas->transform->SetLocalPosition({0, 1.85f, 1.6f}); // above the box of a model that loads
    parts::AddBubble(rect, "", {0.5f, 0.5f});
    canvas->SetActive(false);
})

ENGINE_MATERIAL("Navigation/Dot", "UnlitTransparent",
                [](Material& m) { m.Set("_Color", Color{0.25f, 0.32f, 0.42f, 0.35f}); })

void AddFloorGrid()
{
    auto grid = SceneObject::Create("Floor Grid");
    auto dot = SceneObject::Create("Dot");
    dot->transform->SetLocalScale({0.03f, 0.03f, 0.001f});
    dot->Add<MeshHolder>()->mesh = Resource<Mesh>("Sphere");
    dot->Add<MeshRenderer>()->materials = {Resource<Material>("Navigation/Dot")};
    auto points = grid->Add<FloorGrid>();
    points->gridPoint = dot;
    points->columns = points->rows = 17;
    points->pointSpacing = 0.6f;
}
