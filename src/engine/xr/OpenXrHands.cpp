#include <algorithm>
#include <cstring>

#include "engine/xr/OpenXrParts.h"

namespace engine::openxr {

namespace {

// What a controller has for each action, for the left and the right hand where they differ.
struct Inputs {
    const char *trigger, *squeeze, *stick;
    std::array<const char*, 2> primary, secondary;
};
constexpr Inputs LETTERS_AND_STICKS{
    "trigger/value", "squeeze/value", "thumbstick", {"x/click", "a/click"}, {"y/click", "b/click"}};
struct Profile {
    const char* name;
    Inputs inputs;
    bool pico = false;
};
constexpr Profile PROFILES[] = {
    {"khr/simple_controller", {"select/click", {}, {}, {"menu/click", "menu/click"}, {}}},
    {"oculus/touch_controller", LETTERS_AND_STICKS},
    {"bytedance/pico_neo3_controller", LETTERS_AND_STICKS, true},
    {"bytedance/pico4_controller", LETTERS_AND_STICKS, true},
    // Its squeeze/value is 1 as soon as the hand closes, which it does all the time.
    {"valve/index_controller",
     {"trigger/value",
      "squeeze/force",
      "thumbstick",
      {"a/click", "a/click"},
      {"b/click", "b/click"}}},
    {"htc/vive_controller",
     {"trigger/value",
      "squeeze/click",
      "trackpad",
      {"trackpad/click", "trackpad/click"},
      {"menu/click", "menu/click"}}},
    {"microsoft/motion_controller",
     {"trigger/value",
      "squeeze/click",
      "thumbstick",
      {"trackpad/click", "trackpad/click"},
      {"menu/click", "menu/click"}}},
};
constexpr std::array<const char*, 2> HANDS{"/user/hand/left", "/user/hand/right"};

// From where a hand holds the controller to the middle of the drawn one, along its own axes: so the
// drawn handle lies in the palm, and its nose points where the finger does.
constexpr Vector3 FROM_GRIP{0, 0.045f, 0.022f};

// A finger that trembles doesn't click.
bool IsPressed(float value, bool before)
{
    return value >= (before ? 0.4f : 0.5f);
}

template <class Info>
Info Ask(XrStructureType type, XrAction action, XrPath hand)
{
    Info info{type};
    info.action = action;
    info.subactionPath = hand;
    return info;
}

} // namespace

Hands::Hands(Runtime& runtime, XrSession session) : runtime(runtime), session(session)
{
    for (int i : {0, 1})
        hands[i].path = runtime.Path(HANDS[i]);
    XrActionSetCreateInfo info{XR_TYPE_ACTION_SET_CREATE_INFO};
    std::strcpy(info.actionSetName, "hands");
    std::strcpy(info.localizedActionSetName, "Hands");
    runtime.Need(xrCreateActionSet(runtime.instance, &info, &set), "xrCreateActionSet");
    trigger = Make(XR_ACTION_TYPE_FLOAT_INPUT, "trigger", "Use the tool");
    squeeze = Make(XR_ACTION_TYPE_FLOAT_INPUT, "grip", "Hold the model");
    stick = Make(XR_ACTION_TYPE_VECTOR2F_INPUT, "stick", "Scroll and turn");
    primary = Make(XR_ACTION_TYPE_BOOLEAN_INPUT, "primary", "Toolbox");
    secondary = Make(XR_ACTION_TYPE_BOOLEAN_INPUT, "secondary", "Menu");
    grip = Make(XR_ACTION_TYPE_POSE_INPUT, "grip_pose", "Hand");
    aim = Make(XR_ACTION_TYPE_POSE_INPUT, "aim_pose", "Pointing finger");
    pulse = Make(XR_ACTION_TYPE_VIBRATION_OUTPUT, "pulse", "Pulse");
    Suggest();

    XrSessionActionSetsAttachInfo attach{XR_TYPE_SESSION_ACTION_SETS_ATTACH_INFO};
    attach.countActionSets = 1;
    attach.actionSets = &set;
    runtime.Need(xrAttachSessionActionSets(session, &attach), "xrAttachSessionActionSets");
    for (Hand& hand : hands)
        for (auto [action, space] : {std::pair(grip, &hand.grip), {aim, &hand.aim}}) {
            auto place =
                Ask<XrActionSpaceCreateInfo>(XR_TYPE_ACTION_SPACE_CREATE_INFO, action, hand.path);
            place.poseInActionSpace.orientation.w = 1;
            runtime.Need(xrCreateActionSpace(session, &place, space), "xrCreateActionSpace");
        }
}

XrAction Hands::Make(XrActionType type, const char* name, const char* shown)
{
    const std::array paths{hands[0].path, hands[1].path};
    XrActionCreateInfo info{XR_TYPE_ACTION_CREATE_INFO};
    info.actionType = type;
    std::strcpy(info.actionName, name);
    std::strcpy(info.localizedActionName, shown);
    info.countSubactionPaths = 2;
    info.subactionPaths = paths.data();
    XrAction action = XR_NULL_HANDLE;
    runtime.Need(xrCreateAction(set, &info, &action), "xrCreateAction");
    return action;
}

// All kinds of controllers, since the runtime chooses among them once and for all.
void Hands::Suggest()
{
    for (const Profile& profile : PROFILES) {
        if (profile.pico && !runtime.knows_pico)
            continue;
        std::vector<XrActionSuggestedBinding> bindings;
        for (int i : {0, 1}) {
            const std::string hand = HANDS[i];
            const Inputs& has = profile.inputs;
            for (auto [action, input] : {std::pair(trigger, has.trigger),
                                         {squeeze, has.squeeze},
                                         {stick, has.stick},
                                         {primary, has.primary[i]},
                                         {secondary, has.secondary[i]},
                                         {grip, "grip/pose"},
                                         {aim, "aim/pose"}})
                if (input)
                    bindings.push_back({action, runtime.Path(hand + "/input/" + input)});
            bindings.push_back({pulse, runtime.Path(hand + "/output/haptic")});
        }
        XrInteractionProfileSuggestedBinding all{XR_TYPE_INTERACTION_PROFILE_SUGGESTED_BINDING};
        all.interactionProfile = runtime.Path("/interaction_profiles/" + std::string(profile.name));
        all.countSuggestedBindings = uint32_t(bindings.size());
        all.suggestedBindings = bindings.data();
        // A runtime needn't know every controller.
        const XrResult result = xrSuggestInteractionProfileBindings(runtime.instance, &all);
        if (result != XR_ERROR_PATH_UNSUPPORTED)
            runtime.Ok(result, "xrSuggestInteractionProfileBindings");
    }
}

void Hands::Latch(XrSpace room, XrTime time, bool held)
{
    XrActiveActionSet active{set, XR_NULL_PATH};
    XrActionsSyncInfo sync{XR_TYPE_ACTIONS_SYNC_INFO};
    sync.countActiveActionSets = 1;
    sync.activeActionSets = &active;
    const XrResult result = xrSyncActions(session, &sync);
    held = runtime.Ok(result, "xrSyncActions") && result == XR_SUCCESS && held;
    for (int i : {0, 1})
        states[i] = held ? Read(hands[i], states[i], room, time) : HandState();
}

std::optional<XrPosef> Hands::Locate(XrSpace what, XrSpace room, XrTime time)
{
    constexpr XrSpaceLocationFlags SURE =
        XR_SPACE_LOCATION_POSITION_VALID_BIT | XR_SPACE_LOCATION_ORIENTATION_VALID_BIT |
        XR_SPACE_LOCATION_POSITION_TRACKED_BIT | XR_SPACE_LOCATION_ORIENTATION_TRACKED_BIT;
    XrSpaceLocation location{XR_TYPE_SPACE_LOCATION};
    if (!runtime.Ok(xrLocateSpace(what, room, time, &location), "xrLocateSpace") ||
        (location.locationFlags & SURE) != SURE)
        return std::nullopt;
    return location.pose;
}

HandState Hands::Read(const Hand& hand, const HandState& last, XrSpace room, XrTime time)
{
    const auto held = Locate(hand.grip, room, time), pointing = Locate(hand.aim, room, time);
    if (!held || !pointing)
        return {};
    HandState now;
    now.tracked = true;
    now.rotation = ToRoom(pointing->orientation);
    now.position = ToRoom(held->position) + now.rotation * FROM_GRIP;

    auto ask = [&](XrAction action) {
        return Ask<XrActionStateGetInfo>(XR_TYPE_ACTION_STATE_GET_INFO, action, hand.path);
    };
    // What the controller doesn't have reads as 0.
    auto real = [&](XrAction action) {
        const auto info = ask(action);
        XrActionStateFloat state{XR_TYPE_ACTION_STATE_FLOAT};
        const bool ok =
            runtime.Ok(xrGetActionStateFloat(session, &info, &state), "xrGetActionStateFloat");
        return ok && state.isActive ? state.currentState : 0;
    };
    auto button = [&](XrAction action) {
        const auto info = ask(action);
        XrActionStateBoolean state{XR_TYPE_ACTION_STATE_BOOLEAN};
        const bool ok =
            runtime.Ok(xrGetActionStateBoolean(session, &info, &state), "xrGetActionStateBoolean");
        return ok && state.isActive && state.currentState;
    };
    now.trigger = real(trigger);
    now.trigger_button = IsPressed(now.trigger, last.trigger_button.value_or(false));
    now.grip = IsPressed(real(squeeze), last.grip);
    now.primary = button(primary);
    now.secondary = button(secondary);
    const auto info = ask(stick);
    XrActionStateVector2f moved{XR_TYPE_ACTION_STATE_VECTOR2F};
    if (runtime.Ok(xrGetActionStateVector2f(session, &info, &moved), "xrGetActionStateVector2f") &&
        moved.isActive)
        now.stick = {moved.currentState.x, moved.currentState.y};
    return now;
}

void Hands::Pulse(int hand, float strength, float seconds)
{
    if (!(strength > 0 && seconds > 0))
        return;
    const auto info = Ask<XrHapticActionInfo>(XR_TYPE_HAPTIC_ACTION_INFO, pulse, hands[hand].path);
    XrHapticVibration vibration{XR_TYPE_HAPTIC_VIBRATION};
    vibration.amplitude = std::min(strength, 1.0f);
    vibration.duration = XrDuration(double(seconds) * 1e9);
    vibration.frequency = XR_FREQUENCY_UNSPECIFIED;
    runtime.Ok(xrApplyHapticFeedback(session, &info,
                                     reinterpret_cast<const XrHapticBaseHeader*>(&vibration)),
               "xrApplyHapticFeedback");
}

} // namespace engine::openxr
