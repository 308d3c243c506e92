// What every tool asks for while it hovers or drags, beside drawing and snapping: where the hand is
// in the model, hints, numbers, and geometry that hides while a copy of it moves.

#include <unordered_set>

#include "core/Offered.h"
#include "core/RunState.h"
#include "engine/platform/Numbers.h"
#include "geometry/GeomBkgndThread.h"
#include "link/ExecuteOp.h"
#include "model/Model.h"
#include "tools/framework/ISnapping.h"
#include "tools/framework/TextOnController.h"
#include "tools/framework/ToolDriver.h"
#include "tools/framework/ToolPopupMenu.h"
#include "tools/framework/ToolSelectionUI.h"
#include "vrui/DistanceKeypad.h"
#include "vrui/Pelmora.h"

using namespace engine;

namespace {

struct State {
    std::deque<ToolBase::Hints> custom_hint;
    AbstractGeometryList temp_hidden;
    std::optional<Ref<ExecuteOp>> hidden_until; // HideUntilDone was called
    bool keeps_hidden = false;                  // its use hasn't ended yet
    struct Stick { // minus infinity: it rests, and its next push steps at once
        Timed::Time end_joystick_tick = Timed::Time::NegativeInfinity;
    };
    std::deque<Stick> sticks;
    std::shared_ptr<const IgnoreVertexTable> ignored_vertices;
};
RunState<State> services;

constexpr double INCH = 0.0254, FOOT = 0.3048;

} // namespace

// ── The hand ──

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

// ── Hints ──

void ToolBase::CustomHint(Controller& controller, Hints hints)
{
    controller.GetAdditionalData(services->custom_hint) = std::move(hints);
}

bool ToolDriver::ShouldShowMenuButton(Controller& controller)
{
    if (!SceneLoader::Get<ToolSelectionUI>()->tools_activated)
        return false;
    auto tool = ToolBase::GetToolBaseForController(controller);
    return tool && tool->EnableMenuButton();
}

ETouchpadHighlight ToolDriver::IsCurrentlyTracking(Controller& controller)
{
    const ToolSelectionUI& toolbox = *SceneLoader::Get<ToolSelectionUI>();
    if (toolbox.GetUpdateEventSuspended())
        return ETouchpadHighlight::AlmostHiddenController;
    float sensitivity = 1;
    if (auto used = ToolBase::GetCurrentlyUsedTool())
        return used->HandleCustomJoystick(controller, false, sensitivity)
                   ? ETouchpadHighlight::CancelAndScrollWheel
                   : ETouchpadHighlight::Cancel;
    if (!toolbox.tools_activated || !ToolSelectionUI::CanShowMenuNow())
        return ETouchpadHighlight::Plain;
    auto tool = ToolBase::GetToolBaseForController(controller);
    return tool ? tool->TouchpadHighlight(controller) : ETouchpadHighlight::MenuIcon;
}

const ToolBase::Hints& ToolDriver::CurrentHints(const Controller& controller)
{
    return controller.GetAdditionalData(services->custom_hint);
}
void ToolDriver::SendCustomHint(Controller& controller)
{
    if (ControllersUpdateWasSuspended())
        return; // a dialog has opened in this frame, and has taken the hints away
    const ToolBase::Hints& own = controller.GetAdditionalData(services->custom_hint);
    if (own.all_hints_disabled) {
        controller.SetControllerHints("", "", "", "", "", own.create_custom_hint);
        return;
    }
    std::string grip, touchpad;
    if (!own.others && !own.hint.empty()) {
        // The trigger's hint stands alone.
    } else if (ToolBase::CurrentlyUsingSomeTool()) {
        touchpad = own.touchpad_hint;
        auto texts = Offered<TextOnController>();
        if (touchpad.empty() && !(texts && texts->ScrollWheelEnabled()))
            touchpad = "cancel";
    } else {
        const Model& m = ToolBase::model();
        if (m.allowed_actions[Model::AA_EDITING])
            touchpad = m.geometry && !m.geometry->WaitsForMore() ? "choose tool" : "(loading...)";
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

// ── Texts at the controllers ──

void ToolBase::SetTextOnControllersNoWheel(const std::string& rich_text)
{
    Offered<TextOnController>()->SetText(TextOnController::Tool, rich_text);
}
void ToolBase::SetTextOnControllersWithWheel(std::optional<std::string> rich_text)
{
    Offered<TextOnController>()->SetText(
        TextOnController::Tool, std::move(rich_text),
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
void ToolDriver::RestSticks()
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
    if (!controller.touchpadTouched()) { // a stick, which may be pushed straight aside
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

// ── Numbers ──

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

void TypedLength::Fix(double length)
{
    if (std::isfinite(length))
        numbers->fixed = length;
}
NumberRecognized TypedLength::Listener() const
{
    return [of = std::weak_ptr(numbers)](char op, double value) {
        const auto numbers = of.lock();
        if (!numbers)
            return;
        const double typed = ToolBase::ApplyNumber(op, numbers->current, value);
        if (std::isfinite(typed))
            numbers->fixed = typed;
    };
}

Ref<O_TextHint> ToolBase::OverlayDistanceKeypad(Ref<Controller> other_ctrl, const Vector3d& p1,
                                                const Vector3d& p2, TypedLength& length,
                                                const LengthLook& look)
{
    const double distance = Vector3d::Distance(p1, p2);
    length.Show(distance);
    if (look.hide_if_zero && distance < 1e-5)
        return {};
    auto label = OverlayTextHint(p1, p2, look.text ? look.text(distance) : Distance2Text(distance),
                                 {.highlighted = length.Fixed() != 0, .darker = look.darker});
    AddClickZone(label, other_ctrl, length.Listener(), distance);
    return label;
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
        OtherHandIsBusy();
    }
}

PopupMenuItem ToolBase::DistanceMenuItem(const std::string& text, Controller& controller,
                                         const TypedLength* length)
{
    constexpr float CLOSER = 0.1f;
    if (!length)
        return {text, PopupMenuItem::Action()};
    return {text, [ctrl = Ref<Controller>(&controller), distance = length->Current(),
                   listener = length->Listener()] {
                DistanceKeypad::OpenKeypad(ctrl, CLOSER, distance, listener);
            }};
}

void ToolBase::AddDigitsMenu(std::vector<PopupMenuItem>& items, const std::string& title,
                             const std::vector<std::vector<int>>& rows, int current,
                             std::function<void(int)> on_changed)
{
    items.emplace_back(title, PopupMenuItem::ECheckbox::Centered, PopupMenuItem::Action());
    for (const auto& row : rows) {
        std::vector<std::string> columns;
        for (int number : row)
            columns.push_back((number == current ? "✓" : "") + NumberText(double(number)));
        items.emplace_back(std::move(columns),
                           [row, on_changed](int column) { on_changed(row.at(size_t(column))); });
    }
}

std::string ToolBase::Distance2Text(double distance, bool use_tilde_if_not_precise,
                                    bool extra_precision)
{
    const int precision = extra_precision ? 1000 : 100, decimals = extra_precision ? 3 : 2;
    auto rounded = [](double x) { return std::trunc(x + 0.5); };
    std::string text;
    double exact;
    switch (model().length_format) {
    case Model::LengthFormat::Architectural:
    case Model::LengthFormat::Fractional: {
        static constexpr const char* EIGHTHS[] = {"", " ⅛", " ¼", " ⅜", " ½", " ⅝", " ¾", " ⅞"};
        exact = distance / INCH * 8;
        const double eighths = rounded(exact);
        const std::string fraction = EIGHTHS[ToInt(std::fmod(eighths, 8)) & 7];
        const bool with_feet = model().length_format == Model::LengthFormat::Architectural;
        const double feet = with_feet ? std::trunc(eighths / 96) : 0;
        const double inches = std::trunc((eighths - feet * 96) / 8);
        if (feet != 0)
            text = NumberText(feet) + "' ";
        text += NumberText(inches) + fraction + "''" + (fraction.empty() ? "    " : "");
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

// ── Hiding ──

void ToolBase::HideTemporarily(const FaceEdgeList& definitions, int mask)
{
    const auto geometry = model().geometry;
    if (!geometry)
        return;
    std::unordered_set<const FaceEdgeDefinition*> wanted;
    for (const auto& definition : definitions)
        wanted.insert(definition.get());
    AbstractGeometryList chosen;
    auto access = geometry->WaitReadAccess();
    for (const auto& one : *access->CurrentGroup()->RenderedGeometries())
        if (one && wanted.contains(one->GetFaceEdgeDefinition().get()))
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
    if (std::find(ignore_vertices.begin(), ignore_vertices.end(), false) != ignore_vertices.end())
        HideTemporarilyIgnoreVertices({{&definition, std::move(ignore_vertices)}});
}
void ToolBase::HideTemporarilyIgnoreVertices(IgnoreVertexTable many)
{
    if (const auto& now = services->ignored_vertices)
        many.insert(now->begin(), now->end());
    services->ignored_vertices = std::make_shared<IgnoreVertexTable>(std::move(many));
    if (auto snapping = Offered<ISnapping>())
        snapping->IgnoreVertices(services->ignored_vertices);
}

void ToolBase::ShowAllGeometry()
{
    if (!services->hidden_until)
        ToolDriver::ShowHidden();
}
void ToolDriver::ShowHidden()
{
    services->hidden_until.reset();
    if (services->temp_hidden.empty())
        return;
    const auto hidden = std::exchange(services->temp_hidden, {});
    services->ignored_vertices = nullptr;
    if (auto snapping = Offered<ISnapping>())
        snapping->IgnoreVertices(nullptr);
    for (const auto& one : hidden)
        one->hidden_flag = 0;
    if (const auto geometry = ToolBase::model().geometry) {
        geometry->bkgnd_thread->RUnhideAll();
        geometry->bkgnd_thread->FlushPendingBVHTreeRemoves();
    }
}

void ToolBase::HideUntilDone(Ref<ExecuteOp> edit)
{
    services->hidden_until = edit;
    services->keeps_hidden = true;
}
void ToolDriver::ShowUnlessKept()
{
    if (!std::exchange(services->keeps_hidden, false))
        ShowHidden();
}
void ToolDriver::ShowWhatIsDone()
{
    if (!services->hidden_until)
        return;
    if (*services->hidden_until)
        ToolBase::overlay_selection_color() = {0, 0, 0, 0}; // it would show at its old place
    else
        ShowHidden();
}
