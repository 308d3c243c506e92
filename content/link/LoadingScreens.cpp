// What people see while they wait: the progress of a model load, the box where the model will
// stand, and the icon that turns at the hands.

#include "engine/scene/Template.h"
#include "engine/ui/Controls.h"
#include "link/CreateBase.h"
#include "link/SplashScreen.h"
#include "link/WaitAnimation.h"

using namespace engine;

namespace {

Ref<RectTransform> AddRect(std::string name, Ref<Transform> parent, Rect place) // from the middle
{
    auto rect = RectTransform::Create(std::move(name), parent)->transform.As<RectTransform>();
    rect->SetOffsets({place.x, place.y}, {place.x + place.width, place.y + place.height});
    return rect;
}

// White letters are read before windows and light walls, too.
void AddBack(Ref<Transform> canvas, Rect place)
{
    auto back = AddRect("Back", canvas, place)->object->Add<Picture>();
    back->color = {0.11f, 0.13f, 0.16f, 0.94f};
    back->raycast_target = false;
}

void AddBar(std::string name, Ref<Transform> canvas, float y, Color color, const char* icon)
{
    // Scrollbars stand: this one lies on its side.
    auto bar = AddRect(std::move(name), canvas, {-6, y - 160, 12, 320});
    bar->SetLocalRotation(Euler({0, 0, -90}));
    auto track = bar->object->Add<Picture>();
    track->color = {0.3f, 0.33f, 0.38f, 1};
    auto area = RectTransform::Create("Sliding Area", bar)->transform.As<RectTransform>();
    area->SetAnchors({0, 0}, {1, 1});
    area->SetOffsets({0, 0}, {0, 0});
    auto handle = RectTransform::Create("Handle", area)->transform.As<RectTransform>();
    handle->SetAnchors({0, 0}, {1, 1});
    handle->SetOffsets({0, 0}, {0, 0});
    handle->object->Add<Picture>()->color = color;
    auto scrollbar = bar->object->Add<Scrollbar>();
    scrollbar->handle = handle;
    scrollbar->handle_size = 0;
    if (icon)
        AddRect(icon, bar, {-6, 168, 12, 12})->object->Add<Picture>();
}

Ref<Canvas> AddCanvas(std::string name, Ref<Transform> parent, CanvasMode mode)
{
    auto rect = RectTransform::Create(std::move(name), parent)->transform.As<RectTransform>();
    rect->SetOffsets({-200, -80}, {200, 80});
    auto canvas = rect->object->Add<Canvas>();
    canvas->mode = mode;
    return canvas;
}

} // namespace

ENGINE_TEMPLATE("SplashScreen", [](SceneObject& root) {
    auto splash = root.Add<SplashScreen>();
    // Before the person, a little below the eyes.
    auto front = AddCanvas("Front", root.transform, CanvasMode::World);
    front->transform->SetLocalPosition({0, 1.35f, 1.6f});
    front->transform->SetLocalScale(Vector3(0.0025f));
    AddBack(front->transform, {-184, -54, 368, 128});
    auto text = AddRect("InfoText", front->transform, {-200, 30, 400, 36})->object->Add<Text>();
    text->style.size = 24;
    text->style.align = Align::MiddleCenter;
    AddBar("GeometryScrollbar1", front->transform, 8, {0.35f, 0.7f, 1, 1}, nullptr);
    AddBar("GeometryScrollbar2", front->transform, -12, {0.45f, 0.85f, 0.6f, 1}, "GeometryImage");
    AddBar("TextureScrollbar", front->transform, -32, {1, 0.75f, 0.35f, 1}, nullptr);
    auto code = AddRect("CollaborationCode", front->transform, {-200, -70, 400, 30});
    splash->collaborationCode = code->object;

    // The same for whoever has turned round.
    auto behind = AddCanvas("Behind", root.transform, CanvasMode::World);
    behind->transform->SetLocalPosition({0, 1.35f, -1.6f});
    behind->transform->SetLocalRotation(Euler({0, 180, 0}));
    behind->transform->SetLocalScale(Vector3(0.0025f));
    AddCanvas("Window", root.transform, CanvasMode::Screen);
})

// The twelve edges of a cube of one metre that stands on the ground.
ENGINE_MATERIAL("Link/CreateBase", "UnlitTransparent", [](Material& m) { m.queue = 3000; })
ENGINE_TEMPLATE("Model_CreateBase", [](SceneObject& root) {
    constexpr float THIN = 0.0025f;
    for (int axis = 0; axis < 3; axis++)
        for (int corner = 0; corner < 4; corner++) {
            Vector3 place{0}, size{THIN};
            place[(axis + 1) % 3] = (corner & 1) ? 0.5f : -0.5f;
            place[(axis + 2) % 3] = (corner & 2) ? 0.5f : -0.5f;
            size[axis] = 1;
            auto bar = SceneObject::Create("Bar", root.transform);
            bar->Add<MeshHolder>()->mesh = Resource<Mesh>("Cube");
            bar->Add<MeshRenderer>()->materials = {Resource<Material>("Link/CreateBase")};
            bar->transform->SetLocalPosition(place + Vector3(0, 0.5f, 0));
            bar->transform->SetLocalScale(size);
        }
    // Four arrows on the ground that point outwards: the model can be moved.
    auto arrows = SceneObject::Create("Arrows", root.transform);
    for (int side = 0; side < 4; side++) {
        auto arrow = SceneObject::Create("Arrow", arrows->transform);
        arrow->transform->SetLocalRotation(Euler({0, 90.0f * static_cast<float>(side), 0}));
        for (float slant : {45.0f, -45.0f}) {
            auto half = SceneObject::Create("Half", arrow->transform);
            half->Add<MeshHolder>()->mesh = Resource<Mesh>("Cube");
            half->Add<MeshRenderer>()->materials = {Resource<Material>("Link/CreateBase")};
            half->transform->SetLocalPosition({slant > 0 ? -0.03f : 0.03f, 0, 0.6f});
            half->transform->SetLocalRotation(Euler({0, slant, 0}));
            half->transform->SetLocalScale({THIN, THIN, 0.1f});
        }
    }
    root.Add<CreateBase>()->arrows = arrows;
})

ENGINE_MATERIAL("Link/Wait", "UnlitTransparent", [](Material& m) { m.queue = 3100; })
// Three quarters of a ring in its own plane.
ENGINE_TEMPLATE("Link/WaitIcon", [](SceneObject& root) {
    auto ring = Mesh::Create("Wait icon");
    constexpr int STEPS = 24;
    constexpr float INNER = 0.0105f, OUTER = 0.013f; // round the head of a controller
    SubMesh faces;
    for (int i = 0; i <= STEPS; i++) {
        const float angle = 1.5f * 3.14159265f * static_cast<float>(i) / STEPS;
        const Vector3 out{std::cos(angle), std::sin(angle), 0};
        ring->vertices.push_back(out * INNER);
        ring->vertices.push_back(out * OUTER);
        ring->normals.insert(ring->normals.end(), 2, Vector3(0, 0, -1));
        const auto at = static_cast<uint32_t>(2 * i);
        if (i < STEPS)
            for (uint32_t corner : {0u, 1u, 2u, 2u, 1u, 3u, 0u, 2u, 1u, 2u, 3u, 1u}) // both sides
                faces.indices.push_back(at + corner);
    }
    ring->sub_meshes = {faces};
    ring->bounds = Bounds{{0, 0, 0}, Vector3(OUTER)};
    ring->Changed();
    root.Add<MeshHolder>()->mesh = ring;
    root.Add<MeshRenderer>()->materials = {Resource<Material>("Link/Wait")};
})
ENGINE_TEMPLATE("WaitAnimation", [](SceneObject& root) {
    root.Add<WaitAnimation>()->waitPrefab = Resource<SceneObject>("Link/WaitIcon");
})
