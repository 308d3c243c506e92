// The tutorial's stand: a board with the lesson, a desk with two buttons before it, and a large
// controller on either side. Lengths are metres; the person stands at the origin.

#include "navigation/TutorialStand.h"
#include "content/vrui/Controllers.h"
#include "content/vrui/Parts.h"
#include "content/vrui/Solids.h"
#include "engine/physics/Physics.h"
#include "engine/scene/Template.h"
#include "navigation/PrevNextBtn.h"
#include "tools/framework/LocalTool.h"

using namespace engine;
using namespace QuorvaneTutorial;

// Builds the whole stand in code, from cubes, canvases and the meshes of the controller parts. The
// template at the end sets up board, desk and buttons and gives the TutorialStand its references;
// the helpers before it each make one kind of part and return what their caller must keep. Two
// sets of controllers stand in the same place, one for each model, and every set carries its own
// hints. Sizes of text are in canvas units, which AddCanvas ties to metres.
#define PAINT(name, shader, ...)                                                                   \
    ENGINE_MATERIAL(name, shader, [](Material& m) { m.Set("_Color", Color __VA_ARGS__); })
// The preprocessor doesn't see braces as brackets, so a colour arrives as several arguments;
// __VA_ARGS__ puts them together again with their commas.
PAINT("Tutorial/Steel", "Lit", {0.36f, 0.4f, 0.46f, 1})
PAINT("Tutorial/Light", "Lit", {0.62f, 0.65f, 0.7f, 1})
PAINT("Tutorial/Dark", "Lit", {0.12f, 0.13f, 0.15f, 1})
PAINT("Tutorial/Button", "Lit", {0.09f, 0.41f, 0.78f, 1})
PAINT("Tutorial/Button Hovered", "Lit", {0.2f, 0.6f, 1, 1})
PAINT("Tutorial/Button Pressed", "Lit", {0.1f, 0.72f, 0.3f, 1})
PAINT("Tutorial/Lit Part", "Lit", {1, 0.62f, 0.1f, 1})
ENGINE_MATERIAL("Tutorial/Lit Outline", "Silhouette", [](Material& m) {
    // The same colour twice, so that the outline looks alike whichever of the two the shader
    // takes.
    m.Set("g_vOutlineColor", Color{1, 0.55f, 0.05f, 1});
    m.Set("g_vMaskedOutlineColor", Color{1, 0.55f, 0.05f, 1});
})

namespace {

// Size and place are in metres, and `unit` is the length of one canvas unit. The rect therefore
// gets size / unit: the cap of a button, 0.2 metres at 0.0005, is 400 units wide, and letters are
// sized against that.
Ref<RectTransform> AddCanvas(Ref<Transform> parent, const char* name, Vector3 at, Vector2 size,
                             float unit)
{
    auto canvas = RectTransform::Create(name, parent);
    canvas->Add<Canvas>();
    canvas->transform->SetLocalScale(Vector3(unit));
    auto rect = parts::InMiddle(canvas->transform.As<RectTransform>(), size / unit);
    canvas->transform->SetLocalPosition(at);
    return rect;
}

// ── The buttons ──

constexpr Vector3 BUTTON{0.2f, 0.06f, 0.1f};
constexpr float BOARD_HEIGHT = 1.6f, TO_THE_HAND = -0.95f; // of the desk, from the board

// Puts the size into the vertices instead of the object's scale, which the canvases below it would
// inherit: they would be stretched by 0.2 in one direction and 0.1 in the other. The normals can
// be taken over, as stretching a cube along its axes doesn't turn its faces.
Ref<Mesh> ButtonCap() // unscaled, so that its words keep their shape
{
    const auto cube = Resource<Mesh>("Cube");
    auto cap = Mesh::Create("Button cap");
    cap->normals = cube->normals;
    cap->uv = cube->uv;
    cap->sub_meshes = cube->sub_meshes;
    for (const Vector3& corner : cube->vertices)
        cap->vertices.push_back(corner * BUTTON);
    cap->ComputeBounds();
    cap->Changed();
    return cap;
}

// `lesson` is the step that a press makes in the list, -1 or 1. The cap carries two sets of words
// at the same place, of which only one should be active at a time.
Ref<SceneObject> AddButton(Ref<Transform> desk, const char* name, const char* label, float x,
                           int lesson)
{
    auto cap = AddPart(desk, name, ButtonCap(), "Tutorial/Button", {x, 0.035f, 0});
    // The cap has no scale of its own, so the collider takes the size in metres.
    cap->Add<BoxCollider>()->size = BUTTON;
    cap->Add<LocalTool>()->localToolPriority = 1;
    auto button = cap->Add<PrevNextBtn>();
    button->deltaLesson = lesson;
    button->buttonHighlightMat = Resource<Material>("Tutorial/Button Hovered");
    button->buttonPressedMat = Resource<Material>("Tutorial/Button Pressed");
    auto words = [&](const char* text) {
        // One millimetre above the top of the cap, so that the words don't flicker on it.
        auto rect = AddCanvas(cap->transform, text, {0, BUTTON.y / 2 + 0.001f, 0},
                              {BUTTON.x, BUTTON.z}, 0.0005f);
        // Lays the canvas flat, to be read from above.
        rect->SetLocalRotation(Euler({90, 0, 0}));
        parts::AddText(rect, "Text", text, 84, Align::MiddleCenter, {1, 1, 1, 1})->raycast_target =
            false;
        return rect->object;
    };
    button->textGO = words(label);
    button->dotdotdotGO = words("...");
    // The button starts with its dots; the label waits until it is switched on.
    button->textGO->SetActive(false);
    return cap;
}

// ── The controllers ──

constexpr float LARGER = 2.1f;

// `to_label`: from the button, as people see it; all else in the controller's axes.
Ref<SceneObject> AddHint(Ref<Transform> controller, const char* name, const char* words,
                         Vector3 button, Vector3 to_label)
{
    // Undoes the turn of the controller, so that the label stands straight and `to_label` can be
    // given as the person sees it. This counts on the objects above having no turn of their own.
    const Quaternion upright = glm::conjugate(controller->LocalRotation());
    const Vector3 label = button + upright * to_label;
    auto hint = SceneObject::Create(name, controller);
    // A thin cube with its middle halfway between the two ends, as long as their distance and
    // turned so that its Z axis runs along them. Button and label must not be at the same point,
    // as there would be no direction to look in.
    AddPart(hint->transform, "Line", Resource<Mesh>("Cube"), "Tutorial/Lit Part",
            (button + label) * 0.5f, {0.0012f, 0.0012f, glm::distance(button, label)},
            EulerDegrees(Look(label - button)));
    auto rect = AddCanvas(hint->transform, "Label", label, {0.1f, 0.04f}, 0.0006f);
    rect->SetLocalRotation(upright);
    auto back = parts::AddRect(rect, "Back");
    // 100 by 50 units of 0.0006 are 6 by 3 centimetres, and 2.1 times that on the enlarged
    // controller.
    parts::AddBubble(parts::InMiddle(back, {100, 50}), words, {0.5f, 0.5f});
    return hint;
}

Ref<Transform> AddController(Ref<Transform> stand, bool right) // what turns, with its hints
{
    constexpr float BESIDE = 0.84f, HEIGHT = BOARD_HEIGHT + 0.06f;
    const float side = right ? 1 : -1;
    // The turns about Y and Z change their sign with the side, so that the two controllers are
    // posed as mirror images; the tilt about X is the same for both.
    const Vector3 shows_trigger_and_buttons{-28, -65 * side, 28 * side};
    auto controller = SceneObject::Create(right ? "Right" : "Left", stand);
    controller->transform->SetLocalPosition({side * BESIDE, HEIGHT, 0});
    controller->transform->SetLocalScale(Vector3(LARGER));
    auto lights = controller->Add<StaticController>();
    lights->highlightMaterial = Resource<Material>("Tutorial/Lit Outline");
    lights->highlightBodyMaterial = Resource<Material>("Tutorial/Lit Part");
    // Only this object is turned, and it is the one returned: AddHint reads its rotation to set
    // the labels upright.
    auto turned = SceneObject::Create("Turned", controller->transform);
    turned->transform->SetLocalRotation(Euler(shows_trigger_and_buttons));
    auto model = SceneObject::Create("Model", turned->transform);
    // The left controller is the right one mirrored. The scale sits on the model alone, as hints
    // below it would show their words mirrored too.
    model->transform->SetLocalScale({side, 1, 1});
    auto add = [&](const char* name, ControllerPart part, const char* material) {
        AddPart(model->transform, name, ControllerPartMesh(part), material);
    };
    add("body", ControllerPart::Body, "Tutorial/Light");
    add("button", ControllerPart::Menu, "Tutorial/Dark");
    add("grip", ControllerPart::Grip, "Tutorial/Dark");
    add("stick", ControllerPart::Stick, "Tutorial/Dark");
    add("trackpad", ControllerPart::Toolbox, "Tutorial/Dark"); // as this button is without one
    add("trigger", ControllerPart::Trigger, "Tutorial/Dark");
    return turned->transform;
}

// Both hands for one model of controller. The number of the model is kept, so that the stand that
// fits can be told from the others.
Ref<CtrlStand> AddControllers(Ref<Transform> root, const char* name, Controller::Model make)
{
    auto object = SceneObject::Create(name, root);
    auto stand = object->Add<CtrlStand>();
    stand->model = int(make);
    const auto left = AddController(object->transform, false);
    const auto right = AddController(object->transform, true);
    // In the person's axes: up, and a little towards the person. The controllers are enlarged, so
    // 0.045 becomes about 9.5 centimetres.
    constexpr Vector3 ABOVE{0, 0.045f, -0.02f};
    stand->triggerRight =
        AddHint(right, "Trigger Hint", "trigger", {0, -0.0105f, 0.0245f}, {-0.03f, -0.03f, -0.03f});
    stand->touchpadRight =
        AddHint(right, "Toolbox Hint", "hold", {0.0085f, 0.0128f, 0.006f}, ABOVE);
    // The hints hang beside the mirrored model, not below it, so this point has to be given as it
    // is on the left hand.
    stand->gripLeft =
        AddHint(left, "Grip Hint", "grip", {0.009f, -0.034f, 0}, {0.045f, -0.02f, -0.03f});
    stand->scrollRight = AddHint(right, "Stick Hint", "flick", {-0.0085f, 0.015f, 0.0235f}, ABOVE);
    return stand;
}

} // namespace

ENGINE_TEMPLATE("Tutorial/Stand", [](SceneObject& root) {
    constexpr Vector2 BOARD{1.16f, 0.72f};
    constexpr float UNIT = 0.0011f, DESK = 1.02f; // metres a unit of the page; above the floor
    auto stand = root.Add<TutorialStand>();
    root.transform->SetLocalPosition({0, 0, 1.6f});
    const auto parent = root.transform;
    const auto cube = Resource<Mesh>("Cube");

    // Reaches from the floor to 1.24 metres, one centimetre past the lower edge of the board at
    // 1.6 - 0.37 = 1.23.
    AddPart(parent, "Post", cube, "Tutorial/Steel", {0, 0.62f, 0.03f}, {0.05f, 1.24f, 0.03f});
    // One centimetre larger than the page on each side, as a frame. Its front is at 0.012 - 0.01 =
    // 0.002, so the page at -0.002 lies 4 millimetres before it.
    AddPart(parent, "Board", cube, "Tutorial/Steel", {0, BOARD_HEIGHT, 0.012f},
            {BOARD.x + 0.02f, BOARD.y + 0.02f, 0.02f});
    auto page = AddCanvas(parent, "Lesson", {0, BOARD_HEIGHT, -0.002f}, BOARD, UNIT);
    auto paper = parts::AddRect(page, "Paper")->object->Add<RoundedPanel>();
    paper->color = parts::PANEL;
    paper->radius = 14;
    stand->display = parts::AddText(page, "Text", "", 46, Align::UpperLeft);
    parts::Fill(stand->display->transform.As<RectTransform>(), 50, 30, 30, 45);

    auto desk = SceneObject::Create("Desk", parent);
    desk->transform->SetLocalPosition({0, DESK, TO_THE_HAND});
    // Tips the desk towards the person; plate and buttons are its children and tip with it. The
    // posts hang on the stand itself and stay upright.
    desk->transform->SetLocalRotation(Euler({-24, 0, 0}));
    AddPart(desk->transform, "Plate", cube, "Tutorial/Light", Vector3(0), {0.66f, 0.018f, 0.17f});
    AddPart(parent, "Desk Post", cube, "Tutorial/Steel", {0, DESK / 2, TO_THE_HAND},
            {0.05f, DESK, 0.03f});
    // 0.3 + 0.95 = 1.25 metres long with its middle between board and desk, so it reaches 15
    // centimetres past either.
    AddPart(parent, "Foot", cube, "Tutorial/Steel", {0, 0.0125f, TO_THE_HAND / 2},
            {0.3f, 0.025f, 0.3f - TO_THE_HAND});
    stand->prevBtn = AddButton(desk->transform, "Previous", "previous", -0.2f, -1);
    stand->nextBtn = AddButton(desk->transform, "Next", "next", 0.2f, 1);

    stand->ctrlStands = {
        AddControllers(parent, "Touch Controllers", Controller::Model::OculusTouch),
        AddControllers(parent, "Wands", Controller::Model::HTCVive)};
    auto place = SceneObject::Create("Replay", parent); // beside the stand, facing the person
    place->transform->SetLocalPosition({1.9f, 0, 0.2f});
    place->transform->SetLocalRotation(Euler({0, 215, 0}));
    stand->videoLocations = {place->transform};
})
