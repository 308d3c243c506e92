// The solid of colours, for any dialog.

#include "painting/ColorWheel.h"
#include "content/vrui/Parts.h"

using namespace engine;

namespace {

// The solid is modelled in units of its own height, so the other two sizes are relative to this
// one: the radius is 1.3 * 0.055 = 0.0715 m, and the marker's scale comes to 0.075 * 0.055 =
// 0.0041 m.
constexpr float HEIGHT = 0.055f; // metres out of the panel
constexpr float WIDEST = 1.3f;   // half its width, for each unit of height
constexpr float MARKER = 0.075f; // its own units

} // namespace

ENGINE_MATERIAL("Painting/Colors", "ColorSolid", [](Material&) {})
ENGINE_MATERIAL("Painting/Color Lines", "Unlit",
                [](Material& m) { m.Set("_Color", Color{0.12f, 0.12f, 0.14f, 1}); })
ENGINE_MATERIAL("Painting/Picked Color", "PickedColor", [](Material&) {})

#define OUTLINE(name, width, ...)                                                                  \
    ENGINE_MATERIAL(name, "Silhouette", [](Material& m) {                                          \
        m.Set("g_vOutlineColor", Color __VA_ARGS__);                                               \
        m.Set("g_vMaskedOutlineColor", Color __VA_ARGS__);                                         \
        m.Set("g_flOutlineWidth", width);                                                          \
    })
OUTLINE("Painting/Marker On Bright", 0.0011f, {0, 0, 0, 1})
OUTLINE("Painting/Marker On Dark", 0.0011f, {1, 1, 1, 1})
OUTLINE("Painting/Marker Nearby", 0.0008f, {0.35f, 0.35f, 0.38f, 1})

ENGINE_TEMPLATE(IColorWheel::TEMPLATE, [](SceneObject& root) {
    // Dividing by parts::UNIT turns metres into the panel's units, in which the disc and the solid
    // are measured.
    constexpr float UNITS = HEIGHT / parts::UNIT, RADIUS = WIDEST * UNITS;
    auto disc = RectTransform::Create("Wheel", root.transform);
    parts::InMiddle(disc->transform.As<RectTransform>(), Vector2(2 * RADIUS));
    auto wheel = disc->Add<ColorWheel>();
    // Has to agree with the disc's size above, which is twice this in both directions.
    wheel->radius = RADIUS;

    auto solid = SceneObject::Create("Solid", disc->transform);
    solid->transform->SetLocalRotation(Euler({-90, 0, 0})); // its axis comes out of the panel
    // Everything below the solid inherits this scale, which is why MARKER is in the solid's own
    // units and not in metres.
    solid->transform->SetLocalScale(Vector3(UNITS));
    solid->Add<MeshHolder>();
    const auto colors = Resource<Material>("Painting/Colors");
    const auto lines = Resource<Material>("Painting/Color Lines");
    // One material for each part of the mesh, in order: three coloured parts, then two of lines. A
    // mesh with its parts in another order would get lines drawn as colours.
    solid->Add<MeshRenderer>()->materials = {colors, colors, colors, lines, lines};

    auto marker = SceneObject::Create("Marker", solid->transform);
    marker->transform->SetLocalScale(Vector3(MARKER));
    marker->Add<MeshHolder>()->mesh = Resource<Mesh>("Sphere");
    auto picker = solid->Add<VRColorPicker>();
    picker->sphere = marker->Add<MeshRenderer>();
    picker->sphere->materials = {Resource<Material>("Painting/Picked Color")};
    // A black outline for bright colours and a white one for dark colours, so that the marker
    // stands out from the colour it shows.
    picker->sphereSilhouetteBlack = Resource<Material>("Painting/Marker On Bright");
    picker->sphereSilhouetteWhite = Resource<Material>("Painting/Marker On Dark");
    picker->sphereSilhouetteNearby = Resource<Material>("Painting/Marker Nearby");
    wheel->vrColorPicker = picker;
})
