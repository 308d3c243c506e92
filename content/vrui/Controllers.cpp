// The two hand controllers as people see them, and the labels that say what their buttons do.

#include "content/vrui/Controllers.h"
#include "content/vrui/Solids.h"
#include "engine/ui/Text.h"
#include "vrui/Controller.h"
#include "vrui/Panels.h"

using namespace engine;

namespace {

using Part = Controller::EColorizableComponent;
constexpr float RUBBER = 6; // a part that nobody colours: black

// ── Where things lie on the right controller ──
// In metres from its origin; the left one is its mirror image. The hotspot lies before the nose, at
// (0, -0.006, 0.062).
constexpr Vector3 FACE{0, 0.0125f, 0.012f}, FACE_ANGLES{-6, 0, 0};
constexpr Vector3 STICK{-0.0085f, 0.0150f, 0.0235f};
constexpr Vector3 TOWARDS_HEAD{50, 0, 0}; // when the controller is held as one holds a pen
constexpr Vector3 PRIMARY{0.0085f, 0.0128f, 0.0060f}, SECONDARY{0.0125f, 0.0145f, 0.0225f};

std::vector<Vector3> Ellipse(Vector3 middle, Vector3 across, Vector3 along)
{
    std::vector<Vector3> ring;
    for (int i = 0; i < 28; ++i) {
        const float turn = glm::radians(360.0f * float(i) / 28);
        ring.push_back(middle + across * std::cos(turn) + along * std::sin(turn));
    }
    return ring;
}

// A grip that leans back and swells for the palm, with round ends.
void AddHandle(Solids& solids)
{
    const Vector3 from(0, -0.003f, 0.002f), to(0, -0.088f, -0.046f);
    const Vector3 axis = glm::normalize(to - from), side(1, 0, 0);
    const Vector3 depth = glm::cross(axis, side);
    std::vector<std::vector<Vector3>> sections;
    constexpr int STEPS = 28;
    for (int i = 0; i <= STEPS; ++i) {
        const float t = std::sin(float(i) / STEPS * 1.5708f); // closer towards the round end
        const float swell = 1 + 0.13f * std::sin(t * 3.1f);
        const float end =
            std::sqrt(std::max(0.0f, 1 - std::pow(std::max(0.0f, t - 0.86f) / 0.14f, 2.0f)));
        const float bend = 0.006f * std::sin(t * 3.14159f);
        sections.push_back(Ellipse(from + (to - from) * t + depth * bend,
                                   side * (0.0128f * swell * end + 1e-5f),
                                   depth * (0.0158f * swell * end + 1e-5f)));
    }
    solids.AddSkin(sections);
}

void AddButton(Solids& solids, Vector3 at, float radius, Part border, Part surface)
{
    const Matrix4x4 place = Placed(at, FACE_ANGLES);
    solids.part = float(border);
    solids.AddRing(radius + 0.0009f, 0.0008f, place);
    solids.part = float(surface);
    solids.AddTurned({{radius, -0.002f},
                      {radius, 0.0006f},
                      {radius * 0.9f, 0.0014f},
                      {radius * 0.6f, 0.0018f},
                      {0, 0.0019f}},
                     place);
}

void AddBody(Solids& solids)
{
    solids.part = float(Part::ControllerBackground);
    AddHandle(solids);
    // The head: a flat pebble whose upper side carries the buttons.
    std::vector<Vector2> pebble;
    for (int i = 0; i <= 16; ++i) {
        const float turn = glm::radians(-90.0f + 180.0f * float(i) / 16);
        const float side = std::copysign(std::pow(std::abs(std::sin(turn)), 0.8f), std::sin(turn));
        pebble.emplace_back(std::pow(std::max(0.0f, std::cos(turn)), 0.55f), side);
    }
    solids.AddTurned(pebble,
                     Placed({0, 0.0035f, 0.0145f}, FACE_ANGLES, {0.0225f, 0.0105f, 0.0300f}), 48);
    // The nose leads to the point that touches things.
    solids.part = RUBBER;
    solids.AddTurned({{0.0062f, 0},
                      {0.0056f, 0.012f},
                      {0.0034f, 0.022f},
                      {0.0018f, 0.0275f},
                      {0.0009f, 0.0290f},
                      {0, 0.0293f}},
                     Placed({0, -0.0020f, 0.0330f}, {97.85f, 0, 0}), 32);
}

void AddEgg(Solids& solids, const Matrix4x4& place)
{
    std::vector<Vector2> egg;
    for (int i = 0; i <= 14; ++i) {
        const float turn = glm::radians(-90.0f + 180.0f * float(i) / 14);
        egg.emplace_back(std::max(0.0f, std::cos(turn)), std::sin(turn));
    }
    solids.AddTurned(egg, place);
}
void AddTrigger(Solids& solids) // under the first finger
{
    solids.part = RUBBER;
    AddEgg(solids, Placed({0, -0.0105f, 0.0245f}, {28, 0, 0}, {0.0085f, 0.0100f, 0.0070f}));
}
void AddGrip(Solids& solids) // under the second one
{
    solids.part = RUBBER;
    AddEgg(solids, Placed({-0.0090f, -0.034f, 0.0000f}, {-28, 0, 0}, {0.0058f, 0.0135f, 0.0065f}));
}

void AddStick(Solids& solids)
{
    solids.part = float(Part::Joystick);
    const Matrix4x4 stick = Placed(STICK, FACE_ANGLES);
    solids.AddTurned({{0.0030f, -0.003f},
                      {0.0030f, 0.0022f},
                      {0.0062f, 0.0030f},
                      {0.0068f, 0.0040f},
                      {0.0064f, 0.0050f},
                      {0.0050f, 0.0046f},
                      {0, 0.0042f}},
                     stick);
    solids.part = RUBBER;
    solids.AddRing(0.0085f, 0.0008f, stick);
}

Ref<Mesh> BuildController()
{
    Solids solids;
    AddBody(solids);
    AddTrigger(solids);
    AddGrip(solids);
    AddStick(solids);
    AddButton(solids, PRIMARY, 0.0048f, Part::TouchpadBorder, Part::TouchpadSurface);
    AddButton(solids, SECONDARY, 0.0042f, Part::MenuBorder, Part::MenuSurface);
    return solids.Finish("Hand controller");
}

Ref<Mesh> ControllerMesh()
{
    static Ref<Mesh> shared;
    if (!shared)
        shared = BuildController();
    return shared;
}

void BuildModel(SceneObject& root, float side)
{
    root.transform->SetLocalScale({side, 1, 1});
    root.Add<MeshHolder>()->mesh = ControllerMesh();
    root.Add<MeshRenderer>()->materials = {Resource<Material>("PelmoraUI/Controller Material")};
}

// A label beside the controller, with a line to its button. It reads from where the head is when
// the controller points forward.
void BuildHint(SceneObject& root, float side, Vector3 button, Vector3 label)
{
    button.x *= side;
    label.x *= side;
    auto line = SceneObject::Create("Line", root.transform);
    line->Add<MeshHolder>()->mesh = Resource<Mesh>("Cube");
    line->Add<MeshRenderer>()->materials = {Resource<Material>("PelmoraUI/Hint Line")};
    line->transform->SetLocalPosition((button + label) * 0.5f);
    line->transform->SetLocalRotation(Look(label - button));
    line->transform->SetLocalScale({0.0006f, 0.0006f, glm::distance(button, label)});

    auto canvas = RectTransform::Create("Label", root.transform);
    canvas->transform->SetLocalPosition(label);
    canvas->transform->SetLocalRotation(Euler(TOWARDS_HEAD));
    canvas->transform->SetLocalScale(Vector3(0.0005f));
    canvas->Add<Canvas>()->pixels_per_unit = 1;
    auto panel = RectTransform::Create("Panel", canvas->transform);
    auto place = panel->transform.As<RectTransform>();
    place->SetPivot({side > 0 ? 0.0f : 1.0f, 0.5f});
    place->SetOffsets({side > 0 ? 0.0f : -100.0f, -16}, {side > 0 ? 100.0f : 0.0f, 16});
    auto back = panel->Add<RoundedPanel>();
    back->color = {0.11f, 0.13f, 0.16f, 0.92f};
    back->radius = 9;
    back->raycast_target = false;
    auto fit = panel->Add<FitToText>();
    fit->margin = {14, 7};
    fit->longest_line = 300;
    auto text = RectTransform::Create("Text", panel->transform);
    auto inside = text->transform.As<RectTransform>();
    inside->SetAnchors({0, 0}, {1, 1});
    inside->SetOffsets({0, 0}, {0, 0});
    auto words = text->Add<Text>();
    words->text = "Button";
    words->style.size = 22;
    words->style.align = Align::MiddleCenter;
    words->raycast_target = false;
    PutOnLayer(root, Controller::HINTS_LAYER);
}

// Labels stand in a column on the outer side of each hand, turned towards the head.
struct HintPlace {
    const char* name;
    Vector3 button;
    int row; // from the top
} const HINTS[] = {
    {"TouchpadTouched", STICK, 1},           {"Menu", SECONDARY, 2},
    {"TouchpadPressed", PRIMARY, 3},         {"Trigger", {0.004f, 0.003f, 0.044f}, 0},
    {"Grip", {-0.008f, -0.036f, 0.002f}, 4},
};

template <int HAND, int HINT>
void BuildHintOf(SceneObject& root)
{
    constexpr Vector3 MIDDLE{0.046f, 0.012f, 0.012f};
    constexpr float ROW = 0.0225f;
    const HintPlace& hint = HINTS[HINT];
    const Vector3 up = Euler(TOWARDS_HEAD) * Vector3(0, 1, 0);
    BuildHint(root, HAND == 0 ? -1.0f : 1.0f, hint.button,
              MIDDLE + up * (ROW * float(2 - hint.row)));
}

} // namespace

Ref<Mesh> ControllerPartMesh(ControllerPart part)
{
    Solids solids;
    switch (part) {
    case ControllerPart::Body:
        AddBody(solids);
        break;
    case ControllerPart::Trigger:
        AddTrigger(solids);
        break;
    case ControllerPart::Grip:
        AddGrip(solids);
        break;
    case ControllerPart::Stick:
        AddStick(solids);
        break;
    case ControllerPart::Toolbox:
        AddButton(solids, PRIMARY, 0.0048f, Part::TouchpadBorder, Part::TouchpadSurface);
        break;
    case ControllerPart::Menu:
        AddButton(solids, SECONDARY, 0.0042f, Part::MenuBorder, Part::MenuSurface);
        break;
    }
    return solids.Finish("Controller part");
}

ENGINE_MATERIAL("PelmoraUI/Controller Material", "ControllerParts", [](Material& m) {
    std::vector<Vector4> colors(ComponentColors::SLOTS, Vector4(0, 0, 0, 1));
    colors[size_t(Part::ControllerBackground)] = Vector4(0.63f, 0.63f, 0.63f, 1);
    colors[size_t(Part::Clipped)].w = -1;
    m.Set("_Components", colors);
})
ENGINE_MATERIAL("PelmoraUI/Hint Line", "Unlit",
                [](Material& m) { m.Set("_Color", Color{0.75f, 0.8f, 0.86f, 1}); })

ENGINE_TEMPLATE("PelmoraUI/Controller Model Left", [](SceneObject& root) { BuildModel(root, -1); })
ENGINE_TEMPLATE("PelmoraUI/Controller Model Right", [](SceneObject& root) { BuildModel(root, 1); })

#define HINT_TEMPLATES(number, name)                                                               \
    ENGINE_TEMPLATE("PelmoraUI/ControllerOculusTouch/HintLeft" name, BuildHintOf<0, number>)       \
    ENGINE_TEMPLATE("PelmoraUI/ControllerOculusTouch/HintRight" name, BuildHintOf<1, number>)
HINT_TEMPLATES(2, "TouchpadPressed")
HINT_TEMPLATES(0, "TouchpadTouched")
HINT_TEMPLATES(1, "Menu")
HINT_TEMPLATES(3, "Trigger")
HINT_TEMPLATES(4, "Grip")
