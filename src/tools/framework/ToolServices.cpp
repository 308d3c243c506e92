// What every tool asks for while it hovers or drags, beside drawing and snapping: where the hand is
// in the model, hints, numbers, and geometry that hides while a copy of it moves.

#include "core/Offered.h"
#include "core/RunState.h"
#include "engine/platform/Numbers.h"
#include "geometry/GeomBkgndThread.h"
#include "model/Model.h"
#include "tools/framework/TextOnController.h"
#include "tools/framework/ToolBase.h"
#include "tools/framework/ToolPopupMenu.h"
#include "tools/framework/ToolSelectionUI.h"
#include "vrui/DistanceKeypad.h"
#include "vrui/Pelmora.h"

using namespace engine;

namespace {

struct State {
    std::deque<ToolBase::Hints> custom_hint;
    AbstractGeometryList temp_hidden;
    bool lock_temp_hidden = false;
    struct Stick { // minus infinity: it rests, and its next push steps at once
        Timed::Time end_joystick_tick = Timed::Time::NegativeInfinity;
    };
    std::deque<Stick> sticks;
    std::shared_ptr<const IgnoreVertexTable> temp_ignore_vertices;
};
RunState<State> services;

constexpr double INCH = 0.0254, FOOT = 0.3048;

} // namespace

std::shared_ptr<const IgnoreVertexTable>& ToolBase::temp_ignore_vertices()
{
    return services->temp_ignore_vertices;
}
bool& ToolBase::lock_temp_hidden()
{
    return services->lock_temp_hidden;
}

// --- The hand

Vector3d ToolBase::GetPos(const Controller& controller)
{
    const Vector3 at = model().transform->PointToLocal(controller.position());
    return std::isfinite(at.x + at.y + at.z) ? Vector3d(at) : Vector3d::zero;
}
Quaternion ToolBase::GetRot(const Controller& controller)
{
    return glm::conjugate(model().transform->Rotation()) * controller.rotation();
}
Vector3d ToolBase::ShiftUpwards(const Vector3d& position, Quaternion rotation, float shift_upwards)
{
    const float up = shift_upwards / model().transform->LocalScale().y;
    return position + Vector3d(rotation * Vector3(0, up, 0));
}

// --- Hints

void ToolBase::CustomHint(Controller& controller, const std::string& hint, bool others,
                          bool all_hints_disabled, const std::string& touchpad_hint,
                          const std::string& joystick_hint,
                          Controller::CreateCustomHint create_custom_hint)
{
    controller.GetAdditionalData(services->custom_hint) = {
        hint,          others,        all_hints_disabled,
        touchpad_hint, joystick_hint, std::move(create_custom_hint)};
}

bool ToolBase::ShouldShowMenuButton(Controller& controller)
{
    if (!SceneLoader::Get<ToolSelectionUI>()->tools_activated)
        return false;
    auto tool = GetToolBaseForController(controller);
    return tool && tool->EnableMenuButton();
}

ETouchpadHighlight ToolBase::IsCurrentlyTracking(Controller& controller)
{
    const ToolSelectionUI& toolbox = *SceneLoader::Get<ToolSelectionUI>();
    if (toolbox.GetUpdateEventSuspended())
        return ETouchpadHighlight::AlmostHiddenController;
    float sensitivity = 1;
    if (auto used = GetCurrentlyUsedTool())
        return used->HandleCustomJoystick(controller, false, sensitivity)
                   ? ETouchpadHighlight::CancelAndScrollWheel
                   : ETouchpadHighlight::Cancel;
    if (!toolbox.tools_activated || !ToolSelectionUI::CanShowMenuNow())
        return ETouchpadHighlight::Plain;
    auto tool = GetToolBaseForController(controller);
    return tool ? tool->TouchpadHighlight(controller) : ETouchpadHighlight::MenuIcon;
}

const ToolBase::Hints& ToolBase::CurrentHints(const Controller& controller)
{
    return controller.GetAdditionalData(services->custom_hint);
}
void ToolBase::SendCustomHint(Controller& controller)
{
    const Hints& own = controller.GetAdditionalData(services->custom_hint);
    if (own.all_hints_disabled) {
        controller.SetControllerHints("", "", "", "", "", own.create_custom_hint);
        return;
    }
    std::string grip, touchpad;
    if (!own.others && !own.hint.empty()) {
        // The trigger's hint stands alone.
    } else if (CurrentlyUsingSomeTool()) {
        touchpad = own.touchpad_hint.empty() ? "cancel" : own.touchpad_hint;
    } else {
        const Model& m = model();
        if (m.allowed_actions[Model::AA_EDITING])
            touchpad = m.geometry && m.geometry->textures_complete ? "choose tool" : "(loading...)";
        if (m.MoveRotateAllowed())
            grip = "grip/scale";
    }
    const Controller::Model device = controller.controllerModel();
    const bool has_joystick =
        device == Controller::Model::OculusTouch || device == Controller::Model::Knuckles ||
        device == Controller::Model::PicoNeo3 || device == Controller::Model::Other;
    controller.SetControllerHints(own.hint, grip, has_joystick ? own.joystick_hint : "", touchpad,
                                  ShouldShowMenuButton(controller) ? "menu" : "");
}

void ToolBase::FlashFlat(Controller& controller, const std::shared_ptr<IPick>& pick, Color color)
{
    pick->Flash(color);
    ToolPopupMenu::AddHoverSelection(controller, pick);
}

// --- Texts at the controllers

void ToolBase::SetTextOnControllersNoWheel(const std::string& rich_text)
{
    Offered<TextOnController>()->SetText(TextOnController::Tool, rich_text);
}
void ToolBase::SetTextOnControllersWithWheel(const std::string& rich_text)
{
    Offered<TextOnController>()->SetText(
        TextOnController::Tool, rich_text,
        [self = Ref<ToolBase>(this)](Controller& controller, float& scroll_y, float joystick) {
            self->Tb_ScrollWheelMoved(controller, scroll_y, joystick);
        });
}
void ToolBase::RemoveTextOnControllers()
{
    if (auto texts = Offered<TextOnController>())
        texts->Deactivate(TextOnController::Tool);
}
void ToolBase::ProcessDefaultControllerWheelOnHover(Controller& controller)
{
    Offered<TextOnController>()->TrackDefaultTouchpadPositionFor(
        controller, [this](Controller& ctrl, float& scroll_y, float joystick) {
            Tb_ScrollWheelMoved(ctrl, scroll_y, joystick);
        });
}

// Each frame, since a stick that has sprung back to its very centre moves no wheel.
void ToolBase::RestSticks()
{
    constexpr float CENTRE = 0.6f;
    for (auto& controller : Pelmora::GetControllers())
        if (std::abs(controller->touchpadPosition().y) < CENTRE)
            controller->GetAdditionalData(services->sticks).end_joystick_tick =
                Timed::Time::NegativeInfinity;
}

void ToolBase::Tb_ScrollWheelMoved(Controller& controller, float& scroll_y, float from_joystick)
{
    constexpr float PUSHED = 0.82f;
    constexpr double FIRST_PAUSE = 0.45, PAUSE = 0.15; // seconds from step to step
    constexpr float THUMB = 0.33f, TAKEN = 1.2f; // more than the way: a move back doesn't step back
    float sensitivity = 1;
    auto chosen = SceneLoader::Get<ToolSelectionUI>()->GetTool(controller);
    if (chosen && chosen->HandleCustomJoystick(controller, true, sensitivity))
        return; // it uses the stick itself
    bool up;
    if (from_joystick != 0) {
        auto& tick = controller.GetAdditionalData(services->sticks).end_joystick_tick;
        if (std::abs(from_joystick) <= PUSHED || Timed::time() <= tick)
            return;
        const bool first = tick == Timed::Time::NegativeInfinity;
        tick = Timed::time() + double(sensitivity) * (first ? FIRST_PAUSE : PAUSE);
        scroll_y = 0;
        up = from_joystick > 0;
    } else {
        const float threshold = sensitivity * THUMB;
        if (std::abs(scroll_y) <= threshold)
            return;
        up = scroll_y > 0;
        scroll_y -= (up ? TAKEN : -TAKEN) * threshold;
    }
    MoveScrollWheel(controller, up);
    controller.HapticPulse(int(sensitivity * 500));
}

// --- Numbers

double ToolBase::ApplyNumber(char op, double current, double value)
{
    double result = value;
    if (op == '+')
        result = current + value;
    else if (op == '-')
        result = current - value;
    else if (op == '*')
        result = current * value;
    else if (op == '/')
        result = value > 0 ? current / value : current;
    return std::max(result, 0.0);
}

double ToolBase::OverlayDistanceKeypad(Ref<Controller> other_ctrl, const Vector3d& p1,
                                       const Vector3d& p2, bool highlighted,
                                       NumberRecognized on_set_number,
                                       const Distance2TextFunction& distance2text,
                                       bool hide_if_zero, bool darker)
{
    const double distance = Vector3d::Distance(p1, p2);
    if (hide_if_zero && distance < 1e-5)
        return distance;
    auto label = OverlayTextHint(p1, p2, highlighted,
                                 distance2text ? distance2text(distance)
                                               : Distance2Text(distance, true, false),
                                 {}, false, darker);
    AddClickZone(label, other_ctrl, std::move(on_set_number), distance);
    return distance;
}

void ToolBase::AddClickZone(Ref<O_TextHint> texthint, Ref<Controller> other_ctrl,
                            NumberRecognized on_set_number, double input_distance, char initial_op,
                            bool for_angle)
{
    texthint->other_ctrl_hovers_here = false;
    if (!other_ctrl || !on_set_number)
        return;
    if (DistanceKeypad::SetClickZone(*other_ctrl, PressDown(*other_ctrl), *texthint, input_distance,
                                     std::move(on_set_number), initial_op, for_angle)) {
        texthint->other_ctrl_hovers_here = true;
        other_ctrl_can_teleport() = other_ctrl_show_cross_pointer() = false;
    }
}

PopupMenuItem ToolBase::DistanceMenuItem(const std::string& text, Controller& controller,
                                         double distance, NumberRecognized on_set_number,
                                         bool active, bool always_active)
{
    constexpr float CLOSER = 0.1f;
    const bool enabled = active && (always_active || CurrentlyUsingSomeTool());
    return PopupMenuItem(text,
                         PopupMenuItem::ActionIf(enabled, [ctrl = Ref<Controller>(&controller),
                                                           distance, on_set_number] {
                             DistanceKeypad::OpenKeypad(ctrl, CLOSER, distance, on_set_number);
                         }));
}

std::string ToolBase::Distance2Text(double distance, bool use_tilde_if_not_precise,
                                    bool extra_precision)
{
    const int precision = extra_precision ? 1000 : 100, decimals = extra_precision ? 3 : 2;
    auto rounded = [](double x) { return double(ToInt(x + 0.5)); };
    std::string text;
    double exact;
    switch (model().length_format) {
    case Model::LengthFormat::Architectural:
    case Model::LengthFormat::Fractional: {
        static constexpr const char* EIGHTHS[] = {"", " ⅛", " ¼", " ⅜", " ½", " ⅝", " ¾", " ⅞"};
        exact = distance / INCH * 8;
        const int n = ToInt(rounded(exact));
        const std::string fraction = EIGHTHS[n & 7];
        const bool with_feet = model().length_format == Model::LengthFormat::Architectural;
        const int feet = with_feet ? n / 96 : 0, inches = with_feet ? n / 8 % 12 : n / 8;
        if (feet != 0)
            text = NumberText(double(feet)) + "' ";
        text += NumberText(double(inches)) + fraction + "''" + (fraction.empty() ? "    " : "");
        break;
    }
    case Model::LengthFormat::Engineering: {
        const double feet = distance / FOOT;
        if (std::abs(feet - rounded(feet)) < 1e-5)
            return NumberText(feet, 0) + "'";
        text = NumberText(feet, decimals) + "'";
        exact = feet * precision;
        break;
    }
    default:
        if (distance > 0.99999) {
            text = NumberText(distance, decimals) + " m";
            exact = distance * precision;
        } else {
            text = NumberText(distance * 1000, 0) + " mm";
            exact = distance * 1000;
        }
        break;
    }
    if (use_tilde_if_not_precise && std::abs(exact - rounded(exact)) > 1e-5)
        return "~ " + text;
    return text;
}

namespace {
std::string WithPower(double value, double unit_in_inches, double unit_in_feet, const char* power)
{
    switch (ToolBase::model().length_format) {
    case Model::LengthFormat::Architectural:
    case Model::LengthFormat::Fractional:
        return NumberText(value / unit_in_inches, 3) + " in" + power;
    case Model::LengthFormat::Engineering:
        return NumberText(value / unit_in_feet, 3) + " ft" + power;
    default:
        return NumberText(value, 3) + " m" + power;
    }
}
} // namespace
std::string ToolBase::Area2Text(double area)
{
    return WithPower(area, INCH * INCH, FOOT * FOOT, "²");
}
std::string ToolBase::Volume2Text(double volume)
{
    return WithPower(volume, INCH * INCH * INCH, FOOT * FOOT * FOOT, "³");
}

// --- Hiding

void ToolBase::HideTemporarily(const FaceEdgeList& definitions, int mask)
{
    const auto geometry = model().geometry;
    if (!geometry)
        return;
    AbstractGeometryList chosen;
    auto access = geometry->WaitReadAccess();
    for (const auto& one : *access->CurrentGroup()->RenderedGeometries())
        if (one && std::find(definitions.begin(), definitions.end(),
                             one->GetFaceEdgeDefinition()) != definitions.end())
            chosen.push_back(one);
    _HideTemporarily(*geometry, chosen, mask);
}

void ToolBase::_HideTemporarily(Geometry& geometry, const AbstractGeometryList& geometries,
                                int mask)
{
    AbstractGeometryList changed;
    for (const auto& one : geometries)
        if (one && (one->hidden_flag & mask) != mask) {
            one->hidden_flag |= uint8_t(mask);
            changed.push_back(one);
        }
    if (changed.empty())
        return;
    services->temp_hidden.insert(services->temp_hidden.end(), changed.begin(), changed.end());
    if (mask & AbstractGeometry::HIDDEN)
        geometry.bkgnd_thread->RHideTemporarily(std::move(changed));
}

void ToolBase::HideTemporarilyIgnoreVertices(const FaceEdgeDefinition& definition,
                                             std::vector<bool> ignore_vertices)
{
    if (std::find(ignore_vertices.begin(), ignore_vertices.end(), false) == ignore_vertices.end())
        return;
    const auto& now = services->temp_ignore_vertices;
    auto table =
        now ? std::make_shared<IgnoreVertexTable>(*now) : std::make_shared<IgnoreVertexTable>();
    (*table)[&definition] = std::move(ignore_vertices);
    services->temp_ignore_vertices = std::move(table);
}

void ToolBase::ShowAllGeometry()
{
    if (services->temp_hidden.empty() || services->lock_temp_hidden)
        return;
    const auto hidden = std::exchange(services->temp_hidden, {});
    services->temp_ignore_vertices = nullptr;
    for (const auto& one : hidden)
        one->hidden_flag = 0;
    if (const auto geometry = model().geometry) {
        geometry->bkgnd_thread->RUnhideAll();
        geometry->bkgnd_thread->FlushPendingBVHTreeRemoves();
    }
}
