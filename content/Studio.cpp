#include "content/Studio.h"

#include "core/QuorvaneVersion.h"
#include "engine/gpu/Camera.h"
#include "engine/scene/Template.h"
#include "engine/ui/Text.h"

using namespace engine;

ENGINE_MATERIAL("Studio/Floor", "Floor", [](Material&) {})
ENGINE_MATERIAL("Studio/Wall", "Lit",
                [](Material& m) { m.Set("_Color", Color{0.87f, 0.85f, 0.81f, 1}); })
ENGINE_MATERIAL("Studio/Ceiling", "Lit",
                [](Material& m) { m.Set("_Color", Color{0.93f, 0.93f, 0.92f, 1}); })
ENGINE_MATERIAL("Studio/Letters", "CanvasText", [](Material& m) { m.Set("_Fogged", 1.0f); })
ENGINE_MATERIAL("Studio/Frame", "Lit",
                [](Material& m) { m.Set("_Color", Color{0.23f, 0.25f, 0.28f, 1}); })

namespace {

constexpr float HALF_WIDTH = 6, HALF_DEPTH = 5, HEIGHT = 4.2f, THICKNESS = 0.3f;
constexpr float SILL = 0.9f, LINTEL = 3.3f; // lower and upper edge of the windows

struct Builder {
    Ref<Transform> parent;

    Ref<SceneObject> Box(const char* name, Vector3 min, Vector3 max, const char* material) const
    {
        auto box = SceneObject::Create(name, parent);
        box->transform->SetLocalPosition((min + max) * 0.5f);
        box->transform->SetLocalScale(max - min);
        box->Add<MeshHolder>()->mesh = Resource<Mesh>("Cube");
        box->Add<MeshRenderer>()->materials = {Resource<Material>(material)};
        return box;
    }
};

// A wall along X of its parent, with its inner side at z = 0 and a row of windows.
void AddWall(Ref<Transform> studio, float yaw, float distance, float half_length, int windows)
{
    auto wall = SceneObject::Create("Wall", studio);
    wall->transform->SetLocalRotation(Euler({0, yaw, 0}));
    wall->transform->SetLocalPosition(wall->transform->LocalRotation() * Vector3(0, 0, distance));
    Builder build{wall->transform};
    const float end = half_length + THICKNESS;
    if (windows == 0) {
        build.Box("Bricks", {-end, 0, 0}, {end, HEIGHT, THICKNESS}, "Studio/Wall");
    } else {
        build.Box("Below", {-end, 0, 0}, {end, SILL, THICKNESS}, "Studio/Wall");
        build.Box("Above", {-end, LINTEL, 0}, {end, HEIGHT, THICKNESS}, "Studio/Wall");
        const float step = 2 * half_length / float(windows), pillar = 0.3f;
        for (int i = 0; i <= windows; i++) {
            float x = -half_length + step * float(i);
            build.Box("Pillar", {i == 0 ? -end : x - pillar, SILL, 0},
                      {i == windows ? end : x + pillar, LINTEL, THICKNESS}, "Studio/Wall");
        }
        for (int i = 0; i < windows; i++) {
            float middle = -half_length + step * (float(i) + 0.5f),
                  left = middle - step / 2 + pillar, right = middle + step / 2 - pillar,
                  z = THICKNESS * 0.6f;
            for (float x : {left, middle, right})
                build.Box("Bar", {x - 0.03f, SILL, z}, {x + 0.03f, LINTEL, z + 0.06f},
                          "Studio/Frame");
            for (float y : {SILL, SILL + (LINTEL - SILL) * 0.68f, LINTEL})
                build.Box("Bar", {left, y - 0.03f, z}, {right, y + 0.03f, z + 0.06f},
                          "Studio/Frame");
        }
    }
    build.Box("Skirting", {-half_length, 0, -0.015f}, {half_length, 0.1f, 0}, "Studio/Frame");
}

// Small, on the wall below the windows.
void AddVersion(Ref<Transform> studio)
{
    constexpr float UNIT = 0.004f; // metres
    auto canvas = SceneObject::Create("Version", studio);
    canvas->Add<Canvas>();
    canvas->transform->SetLocalPosition({0, 0.3f, HALF_DEPTH - 0.02f});
    canvas->transform->SetLocalScale(Vector3(UNIT));
    auto line = RectTransform::Create("Text", canvas->transform);
    line->transform.As<RectTransform>()->SetOffsets({-100, -12}, {100, 12});
    auto text = line->Add<Text>();
    text->color = {0.35f, 0.36f, 0.38f, 1};
    text->style.align = Align::MiddleCenter;
    text->raycast_target = false;
    text->material = Resource<Material>("Studio/Letters");
    line->Add<QuorvaneVersion>();
}

} // namespace

void BuildStudio(Ref<Transform> studio)
{
    Builder build{studio};
    auto floor = SceneObject::Create("Floor", studio);
    floor->transform->SetLocalRotation(Euler({90, 0, 0}));
    floor->transform->SetLocalScale({2 * HALF_WIDTH, 2 * HALF_DEPTH, 1});
    floor->Add<MeshHolder>()->mesh = Resource<Mesh>("Quad");
    floor->Add<MeshRenderer>()->materials = {Resource<Material>("Studio/Floor")};

    AddWall(studio, 0, HALF_DEPTH, HALF_WIDTH, 4);
    AddWall(studio, 90, HALF_WIDTH, HALF_DEPTH, 3);
    AddWall(studio, 180, HALF_DEPTH, HALF_WIDTH, 0);
    AddWall(studio, 270, HALF_WIDTH, HALF_DEPTH, 0);
    build.Box("Ceiling", {-HALF_WIDTH, HEIGHT, -HALF_DEPTH},
              {HALF_WIDTH, HEIGHT + THICKNESS, HALF_DEPTH}, "Studio/Ceiling");
    for (float x = -4.5f; x < 5; x += 3)
        build.Box("Beam", {x - 0.1f, HEIGHT - 0.25f, -HALF_DEPTH}, {x + 0.1f, HEIGHT, HALF_DEPTH},
                  "Studio/Frame");

    AddVersion(studio);

    // Daylight from the windows, in front and on the right, and what the floor throws back.
    LightProbe probe;
    probe.position = {0, 1.6f, 0};
    constexpr float BRIGHTNESS[3] = {0.56f, 0.56f, 0.55f};
    for (size_t channel = 0; channel < 3; channel++) {
        float* k = &probe.values[channel * 9];
        k[0] = BRIGHTNESS[channel];
        k[1] = 0.07f; // up
        k[2] = 0.09f; // forwards
        k[3] = 0.05f; // to the right
    }
    TheSurroundings().probes = {probe};
    TheSurroundings().sky = Resource<Material>("Sky/Default");
}
