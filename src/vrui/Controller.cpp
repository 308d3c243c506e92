/*
 * Turns the raw state of one hand's device into what the rest of the program reads: a hotspot
 * pose, buttons held and newly pressed, velocities, pointer and hints. _Initialize must run first,
 * since it provides the state object and the hotspot. UpdateControllerModel then places the
 * hotspot for the device, and ReadControllerState takes the reading, ends actions whose button is
 * gone and settles the pose. Both need a known model, because NotReady counts as lost tracking.
 * Scroll wheel and hints follow in OnLateFrame, which uses the velocities gathered before.
 */
#include "vrui/Controller.h"

#include "core/RunState.h"
#include "engine/frame/Frame.h"

#include "engine/frame/Log.h"
#include "engine/platform/Numbers.h"
#include "vrui/Pelmora.h"

using namespace engine;

ENGINE_COMPONENT(Controller)

namespace {

constexpr float PULLING =
    1.2f; // a trigger that moves faster than this, per second, is being pulled
constexpr float HINT_MAX_VELOCITY = 0.5f; // metres per second
constexpr Color JOYSTICK_SCROLLWHEEL_COLOR{0.66f, 0.12f, 0.12f, 1};

struct Hotspot {
    Vector3 position;
    Vector3 angles{0};
};
Hotspot HotspotOf(ControllerModel model, int index)
{
    const float side = index == 0 ? 1.0f : -1.0f;
    switch (model) {
    case ControllerModel::HTCVive:
        return {{0, -0.0358f, 0.011f}, {58.5f, 0, 0}};
    case ControllerModel::OculusTouch:
    case ControllerModel::Other:
        return {{0, -0.006f, 0.062f}};
    case ControllerModel::VRInk:
        return {{0, 0, 0}};
    case ControllerModel::Knuckles:
        return {{0.0139f * side, -0.025f, -0.0011f}, {49.072f, 14.316f * side, 7.233f * side}};
    case ControllerModel::PicoNeo3:
        return {{0, 0.0225f, 0.067f}};
    default:
        return {{0, -0.006f, 0.036f}};
    }
}

// The result "Other" doubles as a test in UpdateControllerModel for numbers that have no case
// here. A new model without its own case could therefore not be forced from the settings.
const char* NameOf(ControllerModel model)
{
    switch (model) {
    case ControllerModel::NotReady:
        return "NotReady";
    case ControllerModel::HTCVive:
        return "HTCVive";
    case ControllerModel::OculusTouch:
        return "OculusTouch";
    case ControllerModel::VRInk:
        return "VRInk";
    case ControllerModel::Knuckles:
        return "Knuckles";
    case ControllerModel::PicoNeo3:
        return "PicoNeo3";
    case ControllerModel::NoVRFound:
        return "NoVRFound";
    default:
        return "Other";
    }
}

RunState<Controller::Forced> forces;

} // namespace

Controller::Forced& Controller::Forces()
{
    return *forces;
}

Ref<Controller> Controller::GetController(int index)
{
    return Pelmora::GetControllers().at(size_t(index));
}
const Controllers& Controller::GetControllers()
{
    return Pelmora::GetControllers();
}
bool Controller::CanCustomizeControllerModel()
{
    return Pelmora::GetPelmoraVRManager().CanCustomizeControllerModel();
}

// May run again for the same object: the hotspot is kept, and with it a pointer hanging below it,
// while the state object is requested anew and the motion history starts empty.
void Controller::_Initialize(int index)
{
    controller_index = index;
    controllerState = &Pelmora::GetPelmoraVRManager().NewControllerState(*this);
    if (!hotspot)
        hotspot = SceneObject::Create("HotSpot", transform)->transform;
    overlapping_trackers.clear();
    ResetVelocityEstimates();
    if (!is_tracking_active)
        ShowModel(false); // nobody knows yet where it is
}

void Controller::ShowModel(bool visible)
{
    if (auto model = transform->Find("Model"))
        model->object->SetActive(visible);
}

// ── Model and state ──

void Controller::UpdateControllerModel()
{
    if (!Running())
        return;
    PelmoraVRManager& manager = Pelmora::GetPelmoraVRManager();
    Model model = manager.GetControllerModel(*this);
    // Only the remainder by 1000 selects the model, so 2003 selects the same one as 3. Zero and
    // negative numbers leave the device's own model in place.
    if (forces->controller_model > 0 && manager.CanCustomizeControllerModel()) {
        model = Model(forces->controller_model % 1000);
        if (model != Model::Other && std::string_view(NameOf(model)) == "Other")
            model = Model::Other;
    }
    if (model == controller_model)
        return;
    Log::Info(NumberText(double(controller_index)) + ": using controller model " + NameOf(model));
    controller_model = model;
    // The leading :: is needed, because inside the class the plain name means the method
    // Hotspot().
    const ::Hotspot at = HotspotOf(model, controller_index);
    hotspot->SetLocalScale(Vector3(1));
    hotspot->SetLocalPosition(at.position);
    hotspot->SetLocalRotation(Euler(at.angles));
}

bool Controller::UpdateControllerState()
{
    return Pelmora::GetPelmoraVRManager().UpdateControllerState(*this, *controllerState);
}

// The order matters: buttons first, then the end of actions whose button was let go, then the
// pose. Losing tracking clears the buttons, so the same deactivation code also ends what the hand
// was doing.
void Controller::ReadControllerState()
{
    // Stays empty on the first tracked frame, so an outdated pose is neither held nor compared
    // with the new one.
    std::optional<Pose> previous;
    // UpdateControllerState stands first in the condition so that the raw state is refreshed even
    // when the component is not running.
    if (UpdateControllerState() && Running() && controller_model != Model::NotReady) {
        const PelmoraVRManager::ControllerState& raw = *controllerState;
        const unsigned old = bitmask_buttons;
        // Must come before DecideTrigger, which reads the new pressure. The old one is kept for
        // NowActivelyPressingDownTrigger.
        _old_trigger_variable_pressure = _new_trigger_variable_pressure;
        _new_trigger_variable_pressure = raw.trigger_variable_pressure;
        auto bit = [](EControllerButton button, bool on) { return on ? 1u << int(button) : 0u; };
        const bool trigger = DecideTrigger();
        bitmask_buttons =
            bit(EControllerButton::Trigger, trigger) |
            bit(EControllerButton::Touchpad, raw.touchpad_pressed) |
            bit(EControllerButton::Grip, raw.grip_pressed) |
            bit(EControllerButton::Menu, raw.menu_pressed) |
            bit(EControllerButton::TouchpadTouched, raw.touchpad_touched || raw.touchpad_pressed) |
            bit(EControllerButton::Stylus, raw.stylus_pressed);
        // RepressButton works through this mask. With Grip (bit value 4) held and masked, this
        // frame reads 0; the mask is then full again, and the next frame finds 4 & ~0 = 4 as newly
        // down. Without tracking the mask is left as it is, so the request waits.
        bitmask_buttons &= bitmask_buttons_mask;
        bitmask_buttons_mask = ~0u;
        bitmask_buttons_down = bitmask_buttons & ~old;
        // Of trigger and grip only the first one counts as a click.
        if (raw.grip_pressed)
            bitmask_buttons_down &= ~bit(EControllerButton::Trigger, true);
        // If both go down in the same frame, each cancels the other and neither is a click. Only
        // the "went down" bits are affected; both still read as held.
        if (trigger)
            bitmask_buttons_down &= ~bit(EControllerButton::Grip, true);
        // Here is_tracking_active still describes the previous frame. A button already held when
        // tracking begins gives no click, and on the next frame it counts as old, so it has to be
        // released first.
        if (is_tracking_active)
            previous = Pose{current_position, current_rotation};
        else
            bitmask_buttons_down = 0;
        if (!std::exchange(is_tracking_active, true))
            ShowModel(true);
    } else {
        LoseTracking();
    }

    if (!triggerPressed() && active_trigger)
        DeactivateTrigger();
    if (!gripPressed() && active_grip)
        DeactivateGrip();
    // Action1 needs the pad pressed and ends when only the touch remains. The other states last as
    // long as the finger touches.
    if ((!touchpadTouched() ||
         (!touchpadPressed() && active_touchpad_state == ActiveTouchpadState::Action1)) &&
        active_touchpad)
        DeactivateTouchpad();
    if (!is_tracking_active)
        return;

    current_position = ComputePosition();
    current_rotation = ComputeRotation();
    // This and the next step run before the pose may be held back, so they work with the measured
    // pose and not with the frozen one.
    UpdateVelocityEstimates();
    UpdateTrackingSmoothMovements(previous);
    // Pulling the trigger shakes the hand: the pose waits until the finger rests.
    if (previous && NowActivelyPressingDownTrigger()) {
        // During a longer pull the previous pose is itself the held one, so the hand stays where
        // it was before the pull began.
        current_position = previous->position;
        current_rotation = previous->rotation;
    }
    FindHoverCandidates();
}

// Everything that compares frames is reset, so the next tracked frame starts afresh: no velocity
// from before the gap, no half-finished trigger pull and no hover lock left behind.
void Controller::LoseTracking()
{
    bitmask_buttons = bitmask_buttons_down = 0;
    is_tracking_active = false;
    is_tracking_smooth_movements = 0;
    tracker_hover_next = nullptr;
    tracker_hover_lock = 0;
    overlapping_trackers.clear();
    ResetVelocityEstimates();
    _old_trigger_variable_pressure = _new_trigger_variable_pressure = 0;
    _trigger_pressure_prev = false;
    _trigger_pressure_extreme = 0;
}

// Has two ways to decide. If the device reports a trigger button, that decides, corrected by the
// pressure; otherwise the pressure alone does, with hysteresis. Both keep their memory in
// _trigger_pressure_prev, so this must run just once per reading.
bool Controller::DecideTrigger()
{
    const float p = _new_trigger_variable_pressure;
    float& extreme = _trigger_pressure_extreme;
    if (auto button = controllerState->trigger_pressed) {
        // Once squeezed to the end, easing it counts as a release before the button says so.
        constexpr float SQUEEZED = 0.999f;
        extreme = 0;
        // With the button on, pressure 1.0 and then 0.98 gives a release. It stays released while
        // the pressure is at or below 0.999, and a return to 1.0 is a new press. A trigger that
        // never reached the end simply follows the button.
        const bool eased = *button && _trigger_pressure_prev && p <= SQUEEZED;
        _trigger_pressure_prev = p > SQUEEZED || eased;
        return *button && !eased;
    }
    // The extreme is the highest pressure while pressed and the lowest while released. From rest
    // the press comes at 0.61; pulled on to 0.9, it ends below 0.74. If that happens at 0.7, the
    // extreme becomes 0.699, and a new press needs about 0.859 unless the finger eases further
    // first.
    constexpr float TRAVEL = 0.16f, PRESSED_FROM = 0.61f;
    if (_trigger_pressure_prev) {
        extreme = std::max(extreme, p);
        if (p < extreme - TRAVEL) {
            _trigger_pressure_prev = false;
            extreme = p - 0.001f;
        }
    } else {
        extreme = std::min(extreme, p);
        if (p >= PRESSED_FROM && p >= extreme + TRAVEL) {
            _trigger_pressure_prev = true;
            extreme = p;
        }
    }
    return _trigger_pressure_prev;
}

// Counts frames in which the hand really moved; isTrackingWithSomeConfidence trusts the pose once
// the count is full. Frames at rest neither add nor reset, and a full count falls only through a
// jump or lost tracking.
void Controller::UpdateTrackingSmoothMovements(const std::optional<Pose>& previous)
{
    int& count = is_tracking_smooth_movements;
    if (!previous) {
        count = 0;
        return;
    }
    constexpr float JUMP = 0.3f, REST = 0.005f; // metres; metres per second
    const float moved = glm::distance(previous->position, current_position);
    if (moved > JUMP) {
        count = 0;
    } else {
        if (count >= SMOOTH_MOVEMENTS_MIN_FRAMES)
            return;
        if (moved > REST * Frame::Delta())
            ++count;
        if (count >= SMOOTH_MOVEMENTS_MIN_FRAMES)
            return;
    }
    // The mask covers Trigger, Touchpad, Grip and Menu: whoever presses one of them is holding the
    // device, so the count is filled at once. A mere touch is not enough.
    if (bitmask_buttons & 0xf)
        count = SMOOTH_MOVEMENTS_MIN_FRAMES;
}

bool Controller::isTrackingWithSomeConfidence() const
{
    if (!isReady())
        return false;
    if (is_tracking_smooth_movements >= SMOOTH_MOVEMENTS_MIN_FRAMES)
        return true;
    // A device that was put down near the head is no hand.
    constexpr float ARM = 0.37f;
    return glm::distance(current_position, Pelmora::GetHeadTransform()->Position()) > ARM;
}

bool Controller::UsesComponentColors() const
{
    return controller_model == Model::OculusTouch || controller_model == Model::PicoNeo3 ||
           controller_model == Model::Other;
}
bool Controller::IsClickingNow() const
{
    return bitmask_buttons_down & ~(1u << int(EControllerButton::TouchpadTouched));
}
// The threshold scales with the frame time: in a frame of 0.01 s the pressure must rise by more
// than 0.012.
bool Controller::NowActivelyPressingDownTrigger() const
{
    return _new_trigger_variable_pressure - _old_trigger_variable_pressure >
           PULLING * Frame::Delta();
}
Ref<engine::Component> Controller::CurrentHoverTracker() const
{
    return tracker_hover ? tracker_hover->Component() : Ref<engine::Component>();
}

// ── Velocities: of the ways to the last few poses the slowest counts, since it trembles least ──

void Controller::UpdateVelocityEstimates()
{
    const Timed::Time now = Timed::unscaledTime();
    if (damped.back().time == now)
        return; // no time has passed: the speed stays
    // The oldest entry moves to the end and is overwritten there, which keeps the order oldest
    // first. As a repeated time is refused above, the estimates below do not divide by a zero
    // interval.
    std::rotate(damped.begin(), damped.begin() + 1, damped.end());
    damped.back() = {now, current_position, current_rotation};
}

// Compares the newest pose with each of the four before it. Speeds of 1.0, 0.8, 1.2 and 0.9 give
// 0.8, with its direction. Until five poses are recorded, the result is zero.
Vector3 Controller::DampingEstimateVelocity() const
{
    const PrevLocation& newest = damped.back();
    std::optional<Vector3> slowest;
    for (size_t i = 0; i < DAMP_VELOCITY; ++i) {
        if (damped[i].time == Timed::Time::NegativeInfinity)
            return Vector3(0);
        const Vector3 v = (newest.position - damped[i].position) / (newest.time - damped[i].time);
        if (!slowest || glm::dot(v, v) < glm::dot(*slowest, *slowest))
            slowest = v;
    }
    return *slowest;
}

Vector3 Controller::DampingEstimateAngularVelocity() const
{
    const PrevLocation& newest = damped.back();
    std::optional<Vector3> slowest;
    for (size_t i = 0; i < DAMP_VELOCITY; ++i) {
        if (damped[i].time == Timed::Time::NegativeInfinity)
            return Vector3(0);
        Quaternion turn = newest.rotation * glm::conjugate(damped[i].rotation);
        // A quaternion and its negative are the same rotation. Choosing w >= 0 takes the short way
        // round: a turn of 350 degrees is read as 10 degrees the other way.
        if (turn.w < 0)
            turn = -turn;
        const Vector3 axis(turn.x, turn.y, turn.z);
        const float sine = glm::length(axis);
        const float angle = 2 * std::atan2(sine, turn.w);
        // The axis has the length of the sine, so dividing by it leaves a unit axis times angle
        // per time. Without any turn the sine is 0 and the division must be skipped.
        const Vector3 w =
            sine > 0 ? axis * (angle / sine / (newest.time - damped[i].time)) : Vector3(0);
        if (!slowest || glm::dot(w, w) < glm::dot(*slowest, *slowest))
            slowest = w;
    }
    return *slowest;
}

// ── Services ──

void Controller::HapticPulse(int duration_micro_sec)
{
    Pelmora::GetPelmoraVRManager().HapticPulse(*this, duration_micro_sec);
}

// Changes only its own bit, so locks held by buttons remain. Without a hovered tracker the call
// does nothing.
void Controller::GrabHover(bool active)
{
    if (tracker_hover)
        tracker_hover_lock =
            active ? tracker_hover_lock | MANUAL_LOCK : tracker_hover_lock & ~MANUAL_LOCK;
}

void Controller::RepressButton(EControllerButton button)
{
    bitmask_buttons_mask &= ~(1u << int(button));
}

// Asking for the current name again changes nothing, so repeated calls are cheap. The result is
// null when no pointer is shown.
Ref<Transform> Controller::SetPointer(const std::string& pointer_name)
{
    if (pointer_name.empty()) {
        // Either field may be set alone: a pointer given as a template has no name, and a name
        // whose resource was not found has no template.
        if (pointer_object_prefab || !pointer_object_name.empty())
            ShowPointer({}, {});
    } else if (pointer_name != pointer_object_name) {
        ShowPointer(Resource<SceneObject>("Pointers/" + pointer_name), pointer_name);
    }
    return pointer_transform;
}
Ref<Transform> Controller::SetPointer(Ref<SceneObject> pointer_template)
{
    if (pointer_template != pointer_object_prefab)
        ShowPointer(pointer_template, {});
    return pointer_transform;
}
void Controller::ShowPointer(Ref<SceneObject> pointer_template, const std::string& name)
{
    if (pointer_transform)
        Destroy(pointer_transform->object);
    pointer_transform = nullptr;
    pointer_object_prefab = pointer_template;
    pointer_object_name = name;
    if (!pointer_template)
        return;
    pointer_transform = Instantiate(pointer_template, hotspot)->transform;
    pointer_transform->SetLocalPosition(Vector3(0));
    pointer_transform->SetLocalRotation({1, 0, 0, 0});
}

// The two bits are independent reasons to show the wheel. Clearing this one while scrolling turns
// 3 into 2, and the wheel stays visible.
void Controller::SetScrollWheel(bool visible)
{
    scrollWheelVisible =
        visible ? scrollWheelVisible | SWV_FROMSCRIPT : scrollWheelVisible & ~SWV_FROMSCRIPT;
    UpdateScrollWheel();
}
void Controller::UpdateScrollWheel()
{
    // Sends black through SetComponentColor again, which picks the wheel colour or real black
    // according to the current visibility.
    if (joystick_color_is_black)
        SetComponentColor(EColorizableComponent::Joystick, {0, 0, 0, 1});
    const bool on = scrollWheelVisible != 0;
    auto show = [&](const char* child, bool visible) {
        if (auto part = transform->Find(child))
            part->object->SetActive(visible);
    };
    if (controller_model == Model::Knuckles) {
        show("Model/trackpad_scroll_wheel", on);
    } else if (controller_model == Model::HTCVive) {
        show("Model/scroll_wheel", on);
        show("Model/trackpad_scroll_cut", on);
        show("Model/trackpad", !on);
    }
}

void Controller::SetComponentColor(EColorizableComponent component, Color color)
{
    // Squared distance from opaque black, with a small tolerance. Transparent black does not
    // qualify, as its alpha alone adds 1.
    const bool black =
        color.r * color.r + color.g * color.g + color.b * color.b + (color.a - 1) * (color.a - 1) <
        1e-10f;
    PelmoraVRManager& manager = Pelmora::GetPelmoraVRManager();
    if (component == EColorizableComponent::Joystick) {
        // Remembers the requested colour before it is replaced below; otherwise UpdateScrollWheel
        // could not return the joystick to black once the wheel is hidden.
        joystick_color_is_black = black;
        if (black && scrollWheelVisible != 0)
            color = JOYSTICK_SCROLLWHEEL_COLOR;
    }
    if (component == EColorizableComponent::ControllerBackground && (color.a <= 0.5f || black))
        color = manager.default_controller_color();
    manager.SetComponentColor(*this, int(component), color);
    // Parts that the model's material has twice.
    if (component == EColorizableComponent::TouchpadSurface)
        manager.SetComponentColor(*this, 2, color);
    if (component == EColorizableComponent::Joystick)
        manager.SetComponentColor(*this, 5, color);
    if (component == EColorizableComponent::MenuSurface)
        manager.SetComponentColor(*this, 8, color);
}

// ── Hints ──

void Controller::SetControllerHint(Hint& hint, const std::string& text)
{
    if (text == hint.text)
        return;
    hint.text = text;
    if (!text.empty())
        hintsShowAt = Timed::unscaledTime() + HINT_DELAY;
    else
        Destroy(std::exchange(hint.gobj, {}));
}

void Controller::SetControllerHints(const std::string& trigger, const std::string& grip,
                                    const std::string& touchpad_touched,
                                    const std::string& touchpad_pressed, const std::string& menu,
                                    CreateCustomHint new_create_custom_hint)
{
    SetControllerHint(triggerHint, trigger);
    SetControllerHint(gripHint, grip);
    SetControllerHint(touchpadTouchedHint, touchpad_touched);
    SetControllerHint(touchpadPressedHint, touchpad_pressed);
    SetControllerHint(menuHint, menu);
    create_custom_hint = std::move(new_create_custom_hint);
    // The "!" only marks the custom hint as wanted and is not displayed. A different factory
    // passed while it is set does not replace the object on show; that takes ChangeCustomHint
    // first.
    SetControllerHint(customHint, create_custom_hint ? "!" : "");
}

void Controller::ChangeCustomHint()
{
    if (!create_custom_hint)
        return;
    create_custom_hint = {};
    if (!customHint.gobj)
        return;
    // Emptying the text destroys the old object, and setting "!" again keeps the following
    // SetControllerHints from seeing a change and restarting the full delay. The wait is then
    // 0.075 s instead of 0.75 s.
    SetControllerHint(customHint, "");
    SetControllerHint(customHint, "!");
    hintsShowAt = Timed::unscaledTime() + 0.075;
}

// The caller appends the button's part: Knuckles with index 1 and "Trigger" give
// "PelmoraUI/ControllerKnuckles/HintRightTrigger".
std::string Controller::HintResourceBase() const
{
    std::string base;
    switch (controller_model) {
    case Model::HTCVive:
        base = "PelmoraUI/ControllerHTCVive/Hint";
        break;
    case Model::OculusTouch:
    case Model::Other:
        base = "PelmoraUI/ControllerOculusTouch/Hint";
        break;
    case Model::Knuckles:
        base = "PelmoraUI/ControllerKnuckles/Hint";
        break;
    case Model::PicoNeo3:
        base = "PelmoraUI/ControllerPicoNeo/Hint";
        break;
    default:
        return {};
    }
    return base + (controller_index == 0 ? "Left" : "Right");
}

void Controller::UpdateControllerHint(Hint& hint, const std::string& resource_name, bool too_fast)
{
    if (hint.text.empty())
        return;
    const Timed::Time now = Timed::unscaledTime();
    // Each unsuitable frame pushes the time forward, so hints return only after the hand has been
    // calm and well tracked for the whole HINT_DELAY.
    if (too_fast || !isTrackingWithSomeConfidence() || forces->no_hints) {
        Destroy(std::exchange(hint.gobj, {}));
        hintsShowAt = now + HINT_DELAY;
        return;
    }
    if (!hint.gobj) {
        if (now < hintsShowAt)
            return;
        if (resource_name == "CUSTOM") {
            hint.tobj = nullptr;
            // If the factory returns null, it is asked again on the next frame. The text reference
            // stays null so that the "!" is not written into the custom object.
            hint.gobj = create_custom_hint ? create_custom_hint(*this) : Ref<SceneObject>();
            return;
        }
        const std::string base = HintResourceBase();
        if (base.empty()) {
            hintsShowAt = now + HINT_DELAY;
            return;
        }
        auto resource = Resource<SceneObject>(base + resource_name);
        if (!resource) {
            Log::Error("missing resource: " + base + resource_name);
            return;
        }
        hint.gobj = Instantiate(resource, transform);
        auto texts = hint.gobj->Below<Text>(true);
        hint.tobj = texts.empty() ? Ref<Text>() : texts[0];
    }
    if (hint.tobj && hint.tobj->text != hint.text)
        hint.tobj->text = hint.text;
}

void Controller::OnLateFrame()
{
    if (scrollWheelVisible != 0)
        UpdateScrollWheel();
    // Measured once, so all six hints are judged by the same speed. The names passed below are
    // endings of resource names, except "CUSTOM", which UpdateControllerHint compares literally.
    const bool too_fast = glm::length(velocity()) > HINT_MAX_VELOCITY;
    UpdateControllerHint(triggerHint, "Trigger", too_fast);
    UpdateControllerHint(gripHint, "Grip", too_fast);
    UpdateControllerHint(touchpadTouchedHint, "TouchpadTouched", too_fast);
    UpdateControllerHint(touchpadPressedHint, "TouchpadPressed", too_fast);
    UpdateControllerHint(menuHint, "Menu", too_fast);
    UpdateControllerHint(customHint, "CUSTOM", too_fast);
}
