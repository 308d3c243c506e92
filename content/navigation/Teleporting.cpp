// What one sees of a teleport: the beam, and the signs where it ends.

#include "content/OverlayIds.h"
#include "content/navigation/Shapes.h"
#include "engine/scene/Template.h"
#include "navigation/NavigationSide.h"
#include "navigation/Teleporter.h"

using namespace engine;

ENGINE_FOLDER("navigation", {"NavigationSide", "Teleporter", "ScalerRotater", "Fixed Geometry",
                             "PlayAreaSize", "LessonManager1"})

ENGINE_TEMPLATE("NavigationSide", [](SceneObject& root) { root.Add<NavigationSide>(); })

// ── The beam ──

ENGINE_MATERIAL("PelmoraUI/TeleportPointer", "UnlitTransparent", [](Material&) {})

ENGINE_TEMPLATE("Teleporter", [](SceneObject& root) {
    auto teleporter = root.Add<Teleporter>();
    teleporter->animationArcColor = {0.1f, 0.8f, 0.25f, 0.7f};
    teleporter->teleportMaterial = Resource<Material>("PelmoraUI/TeleportPointer");
    teleporter->destinationReticlePrefab = Resource<O_PointerWithScale>("Navigation/Stand Here");
    teleporter->invalidReticlePrefab = Resource<O_PointerWithScale>("Navigation/Not Here");
    teleporter->animationReticlePrefab = Resource<O_PointerWithScale>("Navigation/This Moves");
})

// ── Where it ends. The signs are as large as they would be in the model ──

static void Glow(Material& m, Color color)
{
    m.Set("_Color", color);
}
ENGINE_MATERIAL("Navigation/Blue", "UnlitTransparent",
                [](Material& m) { Glow(m, {0.02f, 0.45f, 0.95f, 1}); })
ENGINE_MATERIAL("Navigation/Red", "UnlitTransparent",
                [](Material& m) { Glow(m, {0.88f, 0.1f, 0.2f, 1}); })
ENGINE_MATERIAL("Navigation/Green", "UnlitTransparent",
                [](Material& m) { Glow(m, {0.1f, 0.75f, 0.25f, 1}); })

namespace {

constexpr float ABOVE = 0.012f; // so that a sign doesn't flicker on its face

void AddSign(SceneObject& root, int id, Sign& sign, const char* material)
{
    root.Add<O_PointerWithScale>()->overlay_id = id;
    auto flat = SceneObject::Create("Sign", root.transform);
    flat->transform->SetLocalPosition({0, ABOVE, 0});
    flat->Add<MeshHolder>()->mesh = sign.Finish("Sign");
    flat->Add<MeshRenderer>()->materials = {Resource<Material>(material)};
}

// A sole and a heel, seen from above, toes ahead.
void AddFoot(Sign& sign, float side)
{
    sign.Disc({side * 0.15f, 0.1f}, {0.085f, 0.15f}, 0.95f, 0.95f, side * 8);
    sign.Disc({side * 0.135f, -0.16f}, {0.065f, 0.075f}, 0.95f, 0.95f);
}

} // namespace

// It is shown at half its size, and as small as a person would be in a model on the table: so its
// disc is strong and its rim broad.
ENGINE_TEMPLATE("Navigation/Stand Here", [](SceneObject& root) {
    Sign sign;
    sign.Disc({0, 0}, {0.56f, 0.56f}, 0.35f, 0.6f).Ring(0.56f, 0.7f).Curtain(0.7f, 1.1f, 0.45f);
    AddFoot(sign, -1);
    AddFoot(sign, 1);
    AddSign(root, OV_STAND_HERE, sign, "Navigation/Blue");
})
ENGINE_TEMPLATE("Navigation/Not Here", [](SceneObject& root) {
    constexpr float HALF_BAR = 0.022f, END = 0.17f;
    Sign sign;
    sign.Disc({0, 0}, {0.17f, 0.17f}, 0.15f, 0.3f).Ring(0.17f, 0.22f);
    const Vector2 along = Vector2(END, END) * 0.7071f, across(HALF_BAR, -HALF_BAR);
    sign.Polygon({along + across, along - across, -along - across, -along + across});
    AddSign(root, OV_NOT_HERE, sign, "Navigation/Red");
})
ENGINE_TEMPLATE("Navigation/This Moves", [](SceneObject& root) {
    Sign sign;
    for (float turn : {0.0f, 120.0f, 240.0f}) { // three arrows that chase each other
        sign.Ring(0.13f, 0.17f, turn, turn + 70);
        auto at = [&](float radius, float degrees) {
            const float angle = glm::radians(turn + degrees);
            return radius * Vector2(std::sin(angle), std::cos(angle));
        };
        sign.Polygon({at(0.095f, 68), at(0.205f, 68), at(0.15f, 105)});
    }
    sign.Disc({0, 0}, {0.04f, 0.04f}, 1, 1);
    AddSign(root, OV_THIS_MOVES, sign, "Navigation/Green");
})
