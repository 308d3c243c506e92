/*
 * Paints the controllers to match what the tools, a forced highlight and the user's colour ask
 * for. The hook added by StartCustomizing runs UpdateMaterialsOnController before each picture; it
 * compares the wanted state with the one kept in CtrlModel and paints on a difference. Vive and
 * Knuckles models get other materials on their parts, while Oculus Touch and Pico models get
 * colours by component. SetControllersColor is the exception, as it paints at once. The grey icons
 * at the end stand apart: they keep pairs of normal and grey materials, so that greying can be
 * undone exactly.
 */
#include "tools/framework/CustomizeController.h"

#include "core/Offered.h"
#include "core/Options.h"
#include "core/RunState.h"
#include "engine/frame/Frame.h"
#include "engine/gpu/Mesh.h"
#include "tools/framework/TextOnController.h"
#include "tools/framework/ToolDriver.h"
#include "vrui/Pelmora.h"

using namespace engine;

namespace {
constexpr int FIRST_COLOR = 0x1000000;
constexpr Color BLACK{0, 0, 0, 1};

Color Mix(Color a, Color b, float part)
{
    return {a.r + part * (b.r - a.r), a.g + part * (b.g - a.g), a.b + part * (b.b - a.b),
            a.a + part * (b.a - a.a)};
}
float SquaredDistance(Color a, Color b)
{
    const Vector4 d(a.r - b.r, a.g - b.g, a.b - b.b, a.a - b.a);
    return glm::dot(d, d);
}
Ref<Texture> Black()
{
    static RunState<Owned<Texture>> black;
    // Created at the first call; later calls share the one texture.
    if (!black->Get())
        *black = Owned(Texture::Create({1, 1, Format::RGBA32, {0, 0, 0, 255}}));
    return black->Get();
}
} // namespace

// ── Highlights ──

ETouchpadHighlight CustomizeController::ColorHighlight(int red, int green, int blue)
{
    // Each channel must be 0 to 255, or it spills into the next one. Red 255, green 128, blue 0
    // gives 0x1000000 + 255 + 32768 = 0x10080FF.
    return ETouchpadHighlight(FIRST_COLOR + red + green * 256 + blue * 65536);
}
bool CustomizeController::TryTouchpadHighlight2Color(ETouchpadHighlight highlight, Color& color)
{
    const int value = int(highlight);
    if (value < FIRST_COLOR) {
        // The colour is written on failure too, so callers never read an unset one.
        color = {0, 0, 0, 0};
        return false;
    }
    // The shift binds before the mask: 0x10080FF >> 8 is 0x10080, of which & 255 leaves 128, so
    // green is about 0.5.
    auto channel = [&](int shift) { return float(value >> shift & 255) / 255; };
    color = {channel(0), channel(8), channel(16), 1};
    return true;
}
void CustomizeController::SetTouchpadHighlight(const Controller& controller,
                                               ETouchpadHighlight highlight)
{
    // This is just noted here; the next pass of UpdateMaterialsOnController finds the difference
    // and paints.
    controller.GetAdditionalData(controllers_model).touchpad_highlight = highlight;
}
void CustomizeController::ResetTouchpadHighlights()
{
    for (CtrlModel& cm : controllers_model)
        cm.touchpad_highlight = ETouchpadHighlight::Plain;
}

// ── From the first model on ──

void CustomizeController::Start()
{
    Offer<CustomizeController>(this);
    ForceControllerModelNumber();
}

void CustomizeController::StartCustomizing()
{
    // The exchange lets the hook in once, however often a new model calls this. A second hook
    // would repeat the work in each frame.
    if (!std::exchange(customizing, true))
        Frame::before_render.Add([self = Ref<CustomizeController>(this)] {
            if (self)
                for (auto& ctrl : Pelmora::GetControllers())
                    self->UpdateMaterialsOnController(*ctrl);
        });
    SetControllersColor(BLACK, "");
}

void CustomizeController::ForceControllerModelNumber()
{
    Controller::Forces() = {GetCtrlModelNumberOption(), !GetCtrlTooltipsOption()};
}

void CustomizeController::SetControllersColor(Color color, const std::string& user_name)
{
    // Taken before the early return, so a new name counts even when the colour stays the same.
    my_user_name = user_name;
    // The limit is on the square: colours less than 0.00001 apart count as equal, far below one
    // step of 1/255.
    if (SquaredDistance(color, controllers_color) < 1e-10f)
        return;
    controllers_color = color;
    for (auto& ctrl : Pelmora::GetControllers()) {
        // There is no such material until a Vive or Knuckles model has been painted.
        // GetMainControllerMaterials then starts it with controllers_color, so a colour set
        // earlier isn't lost.
        if (auto custom = ctrl->GetAdditionalData(controllers_model).viveCustomMaterial) {
            custom->Set("_Color", color);
            // Three quarters of the way to black: a channel of 0.8 becomes 0.2.
            custom->Set("_BackColor", Mix(color, BLACK, 0.75f));
        }
        ctrl->SetComponentColor(Controller::EColorizableComponent::ControllerBackground, color);
    }
}

// ── Each frame ──

void CustomizeController::UpdateMaterialsOnController(Controller& ctrl)
{
    CtrlModel& cm = ctrl.GetAdditionalData(controllers_model);
    if (!ctrl.isReady()) {
        // Forgetting the model makes it count as a change when the controller is ready again,
        // which brings a full repaint.
        cm.controller_model = Controller::Model::NotReady;
        return;
    }
    bool changed = false;
    // Stores the new value and remembers that something differed. Each value goes through its own
    // call, so that one difference doesn't keep the others from being stored.
    auto take = [&changed](auto& shown, auto now) {
        const bool differs = shown != now;
        shown = now;
        changed |= differs;
        return differs;
    };
    // Another model has other objects, so the cached references go and FindModel has to search
    // again.
    if (take(cm.controller_model, ctrl.controllerModel())) {
        cm.rend_body = nullptr;
        cm.viveCustomMaterial = nullptr;
        cm.tr_model = nullptr;
    }
    const ETouchpadHighlight highlight = cm.touchpad_highlight != ETouchpadHighlight::Plain
                                             ? cm.touchpad_highlight
                                             : ToolDriver::IsCurrentlyTracking(ctrl);
    // This comes before ScrollWheelVisible is read below, so that a wheel switched here is taken
    // into account in the same pass.
    if (take(cm.currently_tracking, highlight))
        ctrl.SetScrollWheel(highlight == ETouchpadHighlight::ScrollWheel ||
                            highlight == ETouchpadHighlight::CancelAndScrollWheel ||
                            TextOnController::scroll_wheels_active());
    take(cm.show_menu_button, ToolDriver::ShouldShowMenuButton(ctrl));
    take(cm.colorize_joystick, ctrl.ScrollWheelVisible() != 0);
    // Catches a body whose materials were replaced from elsewhere. It relies on the painting
    // functions giving the body viveCustomMaterial in first place; with another material there,
    // the model would be repainted in each frame.
    const bool body_was_reset =
        cm.rend_body &&
        (cm.rend_body->materials.empty() || cm.rend_body->materials[0] != cm.viveCustomMaterial);
    if (!changed && !body_was_reset)
        return;

    Pelmora::TrySetDefaultCtrlModelActive(ctrl, cm.controller_model != Controller::Model::Other);
    switch (cm.controller_model) {
    case Controller::Model::HTCVive:
        UpdateMaterialOnHTCViveController(ctrl, cm);
        break;
    case Controller::Model::Knuckles:
        UpdateMaterialOnKnucklesController(ctrl, cm);
        break;
    case Controller::Model::OculusTouch:
    case Controller::Model::PicoNeo3:
        SetControllerComponentColors(ctrl, cm);
        break;
    default:
        break;
    }
}

void CustomizeController::SetControllerComponentColors(Controller& ctrl, const CtrlModel& cm)
{
    using Part = Controller::EColorizableComponent;
    using enum ETouchpadHighlight;
    constexpr Color RED{0.6f, 0, 0, 1}, GREEN{0, 0.65f, 0, 1}, BLUE{0, 0, 0.4f, 1};
    const ETouchpadHighlight h = cm.currently_tracking;
    // TypingAB lights the menu surface as well as the touchpad. The blue border gives way to it:
    // with show_menu_button set, the surface is green and the border black.
    const bool menu_lit = h == TypingAB;
    ctrl.SetComponentColor(Part::ControllerBackground, controllers_color);
    ctrl.SetComponentColor(Part::TouchpadSurface, h == Cancel || h == CancelAndScrollWheel ? RED
                                                  : h == Typing || h == TypingAB           ? GREEN
                                                                                           : BLACK);
    ctrl.SetComponentColor(Part::MenuSurface, menu_lit ? GREEN : BLACK);
    ctrl.SetComponentColor(Part::MenuBorder, !menu_lit && cm.show_menu_button ? BLUE : BLACK);
    // Filled by the call in the condition, which is evaluated before the colour is read.
    Color joystick;
    ctrl.SetComponentColor(Part::Joystick,
                           TryTouchpadHighlight2Color(h, joystick) ? joystick : BLACK);
}

// ── Models whose parts get other materials ──

CustomizeController::MainMaterials
CustomizeController::GetMainControllerMaterials(CtrlModel& cm, const Renderer& base_rend,
                                                bool vive_mask)
{
    // Each hand has its own copy, since the mask set below depends on what that hand is doing.
    // Whatever isn't replaced here stays as in the body's first material.
    if (!cm.viveCustomMaterial) {
        auto custom = base_rend.materials.at(0)->Copy();
        custom->name = "viveCustomMaterial";
        custom->shader = viveShaderController;
        custom->Set("_MainTex", Ref<Texture>());
        custom->Set("_Color", controllers_color);
        cm.viveCustomMaterial = custom;
    }
    const Ref<Material> custom = cm.viveCustomMaterial;
    // In the order touchpad, grip, button. Without a highlight the touchpad thus looks like the
    // body, and the button does too unless the menu button is to show.
    MainMaterials parts{custom, trackpadDefaultMaterial,
                        cm.show_menu_button ? viveMenuButtonMaterial : custom};
    Ref<Texture> mask = vive_mask ? viveTexControllerMask : Texture::White();
    Color any;
    switch (cm.currently_tracking) {
    case ETouchpadHighlight::Cancel:
    case ETouchpadHighlight::CancelAndScrollWheel:
        parts.touchpad = cancelButtonMaterial;
        break;
    case ETouchpadHighlight::Typing:
    case ETouchpadHighlight::TypingAB:
        parts.touchpad = typingButtonMaterial;
        break;
    case ETouchpadHighlight::MenuIcon:
        parts.touchpad = trackpadDefaultMaterial;
        break;
    case ETouchpadHighlight::MenuIconLeftRight:
        parts.touchpad = trackpadLeftRightMaterial;
        break;
    // The touchpad has the body's material already, so now all three parts share it and the black
    // mask applies to the whole controller.
    case ETouchpadHighlight::AlmostHiddenController:
        parts.button = parts.grip = custom;
        mask = Black();
        break;
    default:
        // The palette material stands for any colour highlight; the colour itself isn't used here.
        // Plain also ends up in this branch and changes nothing.
        if (TryTouchpadHighlight2Color(cm.currently_tracking, any))
            parts.touchpad = trackpadColorPaletteMaterial;
        break;
    }
    // Set in every call, so that the black mask goes away again with its highlight.
    custom->Set("_MaskTex", mask);
    return parts;
}

// What it finds is kept in cm until the model changes. On failure the model is set to NotReady:
// the next pass then sees a change, drops the references and starts the search afresh, so a model
// that loads late is still painted.
bool CustomizeController::FindModel(const Controller& ctrl, CtrlModel& cm) const
{
    // Looks beside the controller first, then below it.
    if (!cm.tr_model) {
        if (auto parent = ctrl.transform->Parent())
            cm.tr_model = parent->Find("Model");
        if (!cm.tr_model)
            cm.tr_model = ctrl.transform->Find("Model");
    }
    if (cm.tr_model && !cm.rend_body)
        if (auto body = cm.tr_model->Find("body"))
            cm.rend_body = body->object->Get<Renderer>();
    if (cm.rend_body)
        return true;
    cm.controller_model = Controller::Model::NotReady; // again in the next frame
    return false;
}

void CustomizeController::UpdateMaterialOnHTCViveController(const Controller& ctrl, CtrlModel& cm)
{
    if (!FindModel(ctrl, cm))
        return;
    const MainMaterials parts = GetMainControllerMaterials(cm, *cm.rend_body, true);
    // The parts are told apart by the names of their objects. The body matches none of the special
    // ones and gets viveCustomMaterial, as the check for a reset body needs.
    for (auto& part : cm.tr_model->object->Below<Renderer>(true)) {
        const std::string& name = part->object->name;
        part->materials = {name == "button"                     ? parts.button
                           : name.starts_with("trackpad")       ? parts.touchpad
                           : name == "lgrip" || name == "rgrip" ? parts.grip
                                                                : cm.viveCustomMaterial};
    }
}

void CustomizeController::UpdateMaterialOnKnucklesController(const Controller& ctrl, CtrlModel& cm)
{
    if (!FindModel(ctrl, cm))
        return;
    MainMaterials parts = GetMainControllerMaterials(cm, *cm.rend_body, false);
    // The choice was made for a Vive. Here the touchpad's material goes to button A and the menu
    // button's to button B, so the Vive icons are exchanged for those of the Knuckles, while red,
    // green and palette materials stay.
    if (parts.touchpad == trackpadDefaultMaterial || parts.touchpad == trackpadLeftRightMaterial)
        parts.touchpad = knucklesButtonAMaterial;
    if (parts.button == viveMenuButtonMaterial)
        parts.button = knucklesButtonBMaterial;
    Ref<Material> thumbstick = cm.viveCustomMaterial;
    Color color;
    // A visible scroll wheel wins over a colour highlight.
    if (cm.colorize_joystick) {
        thumbstick = knucklesThumbstickMaterial;
    } else if (TryTouchpadHighlight2Color(cm.currently_tracking, color)) {
        // Built when a colour is first needed; both hands then take their coloured thumbsticks
        // from it.
        if (!knuckles_thumbstick_mat)
            knuckles_thumbstick_mat = std::make_unique<MaterialCache>(knucklesThumbstickMaterial);
        thumbstick = knuckles_thumbstick_mat->Get(color);
    }
    for (auto& part : cm.tr_model->object->Below<Renderer>(true)) {
        const std::string& name = part->object->name;
        part->materials = {name == "button_b"                ? parts.button
                           : name == "button_a"              ? parts.touchpad
                           : name == "thumbstick"            ? thumbstick
                           : name == "trackpad_scroll_wheel" ? knucklesThumbstickMaterial
                                                             : cm.viveCustomMaterial};
    }
}

// ── Grey icons ──

namespace {

struct Greyed {
    // Both materials of a pair live as long as the run.
    std::unordered_map<uint64_t, Ref<Material>> normal2grayed, grayed2normal;
};
RunState<Greyed> greyed;

Ref<Material> GreyCopy(const Ref<Material>& material)
{
    if (auto made = greyed->normal2grayed.find(material.Id()); made != greyed->normal2grayed.end())
        return made->second;
    // A grey copy is its own grey version. Without this, greying an object twice would make a copy
    // of the copy, and one step back would no longer reach the original.
    if (greyed->grayed2normal.contains(material.Id()))
        return material;
    auto copy = material->Copy();
    copy->name = material->name + " (GrayedOut)";
    // Four fifths of the way to mid grey: a channel of 1 becomes 0.6 and one of 0 becomes 0.4, so
    // a hint of the colour remains. A material without _Color is copied as it is.
    if (auto color = material->Get<Color>("_Color"))
        copy->Set("_Color", Mix(*color, {0.5f, 0.5f, 0.5f, 1}, 0.8f));
    // Both directions are entered together: the first finds the copy again, the second leads back
    // to the original.
    greyed->normal2grayed[material.Id()] = copy;
    greyed->grayed2normal[copy.Id()] = material;
    return copy;
}

} // namespace

void ColorizePointer::SetGrayedOutMaterials(Ref<SceneObject> object, bool grayed)
{
    // The loop variable is a reference, so assigning to it changes the renderer's own list.
    // Materials that aren't known grey copies are left alone when grey is taken away.
    for (auto& renderer : object->Below<Renderer>(true))
        for (auto& material : renderer->materials) {
            if (!material)
                continue;
            if (grayed)
                material = GreyCopy(material);
            else if (auto pair = greyed->grayed2normal.find(material.Id());
                     pair != greyed->grayed2normal.end())
                material = pair->second;
        }
}
