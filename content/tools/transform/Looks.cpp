#include "content/tools/transform/Looks.h"

#include <glm/gtx/quaternion.hpp>

#include "content/OverlayIds.h"
#include "content/tools/overlays/Assets.h"
#include "content/vrui/Solids.h"

using namespace engine;

// ── Arrows ──

namespace {

constexpr int CORNERS = 12;
constexpr float BENT_THICKNESS = 0.0022f;

void Add(SceneObject& root, const char* material, Solids& solids, const char* name)
{
    auto part = SceneObject::Create(name, root.transform);
    part->Add<MeshHolder>()->mesh = solids.Finish(name);
    part->Add<MeshRenderer>()->materials = {Resource<Material>(material)};
}
void AddTip(Solids& solids, Vector3 end, Vector3 direction, arrows::Head head)
{
    const Matrix4x4 place = glm::translate(Matrix4x4(1), end) *
                            glm::mat4_cast(glm::rotation(Vector3(0, 1, 0), direction));
    solids.AddTurned(
        {{0, -head.length}, {head.radius, -head.length}, {head.radius, -head.length}, {0, 0}},
        place, CORNERS);
}

} // namespace

void arrows::AddStraight(SceneObject& root, const char* material, Vector3 from, Vector3 to,
                         float thickness, Head head)
{
    const Vector3 direction = glm::normalize(to - from);
    const float length = glm::distance(from, to) - head.length;
    Solids solids;
    solids.AddTurned({{0, 0}, {thickness / 2, 0}, {thickness / 2, 0}, {thickness / 2, length}},
                     glm::translate(Matrix4x4(1), from) *
                         glm::mat4_cast(glm::rotation(Vector3(0, 1, 0), direction)),
                     CORNERS);
    AddTip(solids, to, direction, head);
    Add(root, material, solids, "Arrow");
}

void arrows::AddBent(SceneObject& root, const char* material, Vector3 centre, float radius,
                     float degrees_each_way)
{
    constexpr int STEPS = 16;
    const Head head;
    const float end = glm::radians(degrees_each_way), bend_end = end - head.length / radius;
    auto outwards = [](float angle) { return Vector3(std::sin(angle), 0, -std::cos(angle)); };
    Solids solids;
    std::vector<std::vector<Vector3>> sections;
    for (int i = 0; i <= STEPS; ++i) {
        const Vector3 out = outwards(bend_end * (2.0f * float(i) / STEPS - 1));
        std::vector<Vector3>& ring = sections.emplace_back();
        for (int corner = 0; corner <= CORNERS; ++corner) {
            const float turn = glm::two_pi<float>() * float(corner) / CORNERS;
            ring.push_back(centre + out * (radius + std::cos(turn) * BENT_THICKNESS / 2) +
                           Vector3(0, std::sin(turn) * BENT_THICKNESS / 2, 0));
        }
    }
    solids.AddSkin(sections);
    for (float side : {-1.0f, 1.0f}) {
        const Vector3 out = outwards(side * end), along{std::cos(end), 0, side * std::sin(end)};
        AddTip(solids, centre + out * radius, side * along, head);
    }
    Add(root, material, solids, "Bent arrow");
}

// ── What moves ──

static void PaintFaces(Material& m, Color color)
{
    color.a = 0.28f;
    Tint(m, color);
}
ENGINE_MATERIAL("Transform/Moved", "UnlitTransparent",
                [](Material& m) { PaintFaces(m, SelectionAssets::SELECTED_COLOR); })
ENGINE_MATERIAL("Transform/Copied", "UnlitTransparent",
                [](Material& m) { PaintFaces(m, SelectionAssets::ADD_COLOR); })
ENGINE_MATERIAL("Transform/Outlines", "OverlayLine",
                [](Material& m) { m.Set("_Color", Color{0, 0, 0, 1}); })

#define GROUPS(path, material)                                                                     \
    ENGINE_TEMPLATE(path, [](SceneObject& root) {                                                  \
        root.Add<MeshHolder>();                                                                    \
        root.Add<MeshRenderer>()->materials = {Resource<Material>(material),                       \
                                               Resource<Material>("Transform/Outlines")};          \
    })
GROUPS("Transform/Moved groups", "Transform/Moved")
GROUPS("Transform/Copied groups", "Transform/Copied")

// ── The other hand. All three may stand in one place, so none lies in the plane of another ──

ENGINE_TEMPLATE("Transform/Turn", [](SceneObject& root) {
    constexpr float RADIUS = 0.04f;
    root.Add<O_Pointer>()->overlay_id = OV_OTHER_HAND_TURNS;
    arrows::AddBent(root, "Pointers/Orange", {0, 0, RADIUS}, RADIUS, 40);
})
ENGINE_TEMPLATE("Transform/Scale", [](SceneObject& root) {
    root.Add<O_Pointer>()->overlay_id = OV_OTHER_HAND_SCALES;
    arrows::AddStraight(root, "Pointers/Violet", {0, 0, 0}, {0, 0, 0.025f});
    arrows::AddStraight(root, "Pointers/Violet", {0, 0, 0}, {0, 0, -0.025f});
})
