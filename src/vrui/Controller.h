#pragma once
// One hand. Once a frame, just before the picture is drawn, it turns the device's raw reading into
// a steady pose, buttons that went down, and velocities; then its trackers hear of it.

#include <deque>
#include <span>

#include "core/Timed.h"
#include "engine/scene/Template.h"
#include "engine/ui/Text.h"
#include "vrui/ControllerTracker.h"
#include "vrui/PelmoraVRManager.h"

class Controller : public engine::Component {
public:
    using Model = ControllerModel;
    enum class EControllerButton { Trigger, Touchpad, Grip, Menu, TouchpadTouched, Stylus };
    enum class EColorizableComponent {
        ControllerBackground = 0,
        TouchpadBorder = 1,
        TouchpadSurface = 3,
        MenuBorder = 4,
        Joystick = 10,
        MenuSurface = 12,
        Clipped = 15
    };
    using CreateCustomHint = std::function<engine::Ref<engine::SceneObject>(Controller&)>;
    static constexpr unsigned MANUAL_LOCK = 0x4000;
    static constexpr float HINT_DELAY = 0.75f; // seconds
    static constexpr int HINTS_LAYER = 28;     // for the person's own eyes: photos leave it out

    // ── This frame's state ──
    int index() const { return controller_index; }
    Model controllerModel() const { return controller_model; }
    bool isReady() const { return Running() && is_tracking_active; }
    bool isTrackingWithSomeConfidence() const;
    engine::Vector3 position() const { return current_position; } // of the hotspot, in the world
    void SetPosition(engine::Vector3 p) { current_position = p; }
    engine::Quaternion rotation() const { return current_rotation; }
    engine::Vector3 forward() const { return current_rotation * engine::Vector3(0, 0, 1); }
    engine::Vector3 right() const { return current_rotation * engine::Vector3(1, 0, 0); }
    engine::Vector3 up() const { return current_rotation * engine::Vector3(0, 1, 0); }
    engine::Vector3 velocity() const { return DampingEstimateVelocity(); }
    engine::Vector3 angularVelocity() const { return DampingEstimateAngularVelocity(); } // radians
    bool triggerPressed() const { return GetButton(EControllerButton::Trigger); }
    bool touchpadPressed() const { return GetButton(EControllerButton::Touchpad); }
    bool gripPressed() const { return GetButton(EControllerButton::Grip); }
    bool menuPressed() const { return GetButton(EControllerButton::Menu); }
    bool touchpadTouched() const { return GetButton(EControllerButton::TouchpadTouched); }
    bool GetButton(EControllerButton button) const { return bitmask_buttons >> int(button) & 1; }
    engine::Vector2 touchpadPosition() const
    {
        return controllerState->touchpad_or_joystick_position;
    }
    float TriggerVariablePressure() const { return _new_trigger_variable_pressure; }
    bool debugPressed() const { return false; }
    bool UsesComponentColors() const;
    bool IsClickingNow() const; // a button other than the touch went down
    bool NowActivelyPressingDownTrigger() const;
    engine::Ref<engine::Component> CurrentHoverTracker() const;
    engine::Ref<engine::Transform> Hotspot() const { return hotspot; }
    int ScrollWheelVisible() const { return scrollWheelVisible; }
    bool IsTrackingActive() const { return is_tracking_active; }

    static engine::Ref<Controller> GetController(int index);
    static const Controllers& GetControllers();
    static bool CanCustomizeControllerModel();
    struct Forced {               // what the settings ask for
        int controller_model = 0; // 0: as the device says
        bool no_hints = false;
    };
    static Forced& Forces();

    // ── Services ──
    void HapticPulse(int duration_micro_sec);
    // Shows "Pointers/" + name at the hotspot; an empty name removes the pointer.
    engine::Ref<engine::Transform> SetPointer(const std::string& pointer_name);
    engine::Ref<engine::Transform> SetPointer(engine::Ref<engine::SceneObject> pointer_template);
    void SetScrollWheel(bool visible);
    // Empty texts: no hint there.
    void SetControllerHints(const std::string& trigger, const std::string& grip,
                            const std::string& touchpad_touched,
                            const std::string& touchpad_pressed, const std::string& menu,
                            CreateCustomHint create_custom_hint = {});
    void ChangeCustomHint(); // the next factory is asked soon
    void SetComponentColor(EColorizableComponent component, engine::Color color);
    void GrabHover(bool active); // keeps the hovered component until called again
    // Makes a held button read as released for one frame, then as newly pressed.
    void RepressButton(EControllerButton button);
    // The caller's own T for this controller. References stay valid.
    template <class T>
    T& GetAdditionalData(std::deque<T>& slots) const
    {
        while (int(slots.size()) <= controller_index)
            slots.emplace_back();
        return slots[size_t(controller_index)];
    }

    // ── Trackers ──
    static IControllerTracker& HoverTracker(engine::Ref<engine::Component> component);
    static IGlobalControllerTracker& GlobalTracker(engine::Ref<engine::Component> component);
    // Runs once, at the end of the next update.
    static void AfterControllersUpdate(std::function<void(const Controllers&)> handler);
    bool ActiveWith(const ControllerTracker& tracker) const;
    static void ForceLeave();                          // ends all that any controller does
    void ForceLeave(const ControllerTracker* tracker); // none: all
    std::shared_ptr<ControllerTracker> FindHandler(unsigned families);
    float DistanceToColliderCore(const std::vector<engine::Ref<engine::Collider>>& colliders) const
    {
        return ::DistanceToColliderCore(current_position, colliders);
    }

    // ── The frame's update, run by Pelmora ──
    void _Initialize(int index);
    static void _UpdateAllControllers(const Controllers& controllers);
    void UpdateControllerModel();
    void ReadControllerState();

    void OnLateFrame() override; // scroll wheel and hints

protected:
    virtual engine::Vector3 ComputePosition() const { return hotspot->Position(); }
    virtual engine::Quaternion ComputeRotation() const { return hotspot->Rotation(); }
    virtual bool UpdateControllerState();
    virtual std::vector<engine::Ref<engine::Collider>>
    GetOverlappingColliders(engine::Vector3 position) const;

private:
    using Tracker = std::shared_ptr<ControllerTracker>;
    enum class ActiveTouchpadState { None, SmallDelay, Action1, Action2, Action3 };
    enum { SWV_FROMSCRIPT = 1, SWV_SCROLLING = 2 };
    static constexpr int SMOOTH_MOVEMENTS_MIN_FRAMES = 10;
    static constexpr int DAMP_VELOCITY = 4;
    struct PrevLocation {
        Timed::Time time = Timed::Time::NegativeInfinity;
        engine::Vector3 position{0};
        engine::Quaternion rotation{1, 0, 0, 0};
    };
    struct Pose {
        engine::Vector3 position;
        engine::Quaternion rotation;
    };
    struct Hint {
        std::string text; // empty: none
        engine::Ref<engine::SceneObject> gobj;
        engine::Ref<engine::Text> tobj;
    };

    void ShowModel(bool visible);
    void LoseTracking();
    bool DecideTrigger();
    void UpdateTrackingSmoothMovements(const std::optional<Pose>& previous);
    void ResetVelocityEstimates() { damped.fill({}); }
    void UpdateVelocityEstimates();
    engine::Vector3 DampingEstimateVelocity() const;
    engine::Vector3 DampingEstimateAngularVelocity() const;
    void ShowPointer(engine::Ref<engine::SceneObject> pointer_template, const std::string& name);
    void UpdateScrollWheel();
    void SetControllerHint(Hint& hint, const std::string& text);
    void UpdateControllerHint(Hint& hint, const std::string& resource_name, bool too_fast);
    std::string HintResourceBase() const; // empty: this model has none

    void FindHoverCandidates();
    static void ResolveControllerConflicts(const Controllers& controllers);
    static void CallControllersUpdate(const Controllers& controllers);
    void GiveUp(const ControllerTracker* tracker);
    void LeaveNow();
    Tracker HandleButtonDown(EControllerButton button, unsigned families);
    void CallButtonDown();
    void CallControllerMove();
    void DeactivateTrigger();
    void DeactivateGrip();
    void DeactivateTouchpad();
    void StopTouchpadAction();
    bool WentDown(EControllerButton button) const
    {
        return bitmask_buttons_down >> int(button) & 1;
    }

    int controller_index = 0;
    Model controller_model = Model::NotReady;
    PelmoraVRManager::ControllerState* controllerState = nullptr; // the manager's, for this hand
    unsigned bitmask_buttons = 0, bitmask_buttons_down = 0, bitmask_buttons_mask = ~0u;
    bool _trigger_pressure_prev = false;
    float _trigger_pressure_extreme = 0;
    float _old_trigger_variable_pressure = 0, _new_trigger_variable_pressure = 0;
    engine::Vector3 current_position{0};
    engine::Quaternion current_rotation{1, 0, 0, 0};
    engine::Ref<engine::Transform> hotspot;
    bool is_tracking_active = false;
    int is_tracking_smooth_movements = 0;
    std::array<PrevLocation, DAMP_VELOCITY + 1> damped; // oldest first

    engine::Ref<engine::Transform> pointer_transform;
    engine::Ref<engine::SceneObject> pointer_object_prefab;
    std::string pointer_object_name;
    int scrollWheelVisible = 0;
    bool joystick_color_is_black = true;

    Hint triggerHint, gripHint, touchpadTouchedHint, touchpadPressedHint, menuHint, customHint;
    Timed::Time hintsShowAt;
    CreateCustomHint create_custom_hint;

    Tracker tracker_hover, tracker_hover_next;
    float tracker_hover_next_priority = 0;
    unsigned tracker_hover_lock = 0; // 1 trigger, 2 touchpad, 4 grip, MANUAL_LOCK
    Tracker active_trigger, active_grip, active_touchpad;
    ActiveTouchpadState active_touchpad_state = ActiveTouchpadState::None;
    double active_touchpad_timeout =
        0; // end of the delay; while scrolling, travel to the next tick
    engine::Vector2 touch_original_pos2{0};
    engine::Vector3 touch_original_pos3{0};
    std::vector<std::pair<Tracker, float>> overlapping_trackers; // touched now, with their priority
};
BOOST_DESCRIBE_STRUCT(Controller, (engine::Component), ())
