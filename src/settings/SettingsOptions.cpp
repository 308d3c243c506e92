#include "settings/SettingsOptions.h"

#include "core/MessageBox.h"
#include "core/Offered.h"
#include "engine/platform/Numbers.h"
#include "link/NetworkConn.h"
#include "settings/Remembered.h"
#include "settings/SliderLabel.h"
#include "tools/framework/CustomizeController.h"
#include "tools/framework/ToolsChoiceDialog.h"
#include "tools/snapping/SnappingTool.h"
#include "vrui/PopupDialogCanvas.h"
#include "vrui/SettingsDialog.h"

using namespace engine;

ENGINE_COMPONENT(SettingsOptions)
ENGINE_COMPONENT(MovementAdvice)

namespace {

constexpr int CONTINUOUS = 1, THROUGH_WALLS = 2; // flags
constexpr std::array TURN_ANGLES{90, 45, 30, 15, 1, 0};

int MovementFlags()
{
    return (GetContinuousMovementOption() ? CONTINUOUS : 0) |
           (GetWalkThroughWallsOption() ? THROUGH_WALLS : 0);
}
auto SwitchMovement(int flag)
{
    return [flag](bool on) {
        const int others = MovementFlags() & ~flag;
        SettingsOptions::SetContinuousMovementOptionFlags(on ? others | flag : others);
    };
}

int EntryOfTurnAngle(int angle) // the smallest that isn't below it
{
    for (size_t entry = TURN_ANGLES.size() - 1; entry > 0; --entry)
        if (TURN_ANGLES[entry] >= angle)
            return int(entry);
    return 0;
}

// The slider goes in steps of 2 mm, and from 30 mm on in steps of 5.
float SliderOfSnapScale(int mm)
{
    return mm < 30 ? float(mm) / 2 - 1 : float(mm) / 5 + 8;
}
int SnapScaleOfSlider(float value)
{
    return ToInt(RoundEven(value < 15 ? value * 2 + 2 : value * 5 - 40));
}

int GroupsOpenedOnlyHere()
{
    const auto geometry = SceneLoader::Get<Model>()->geometry;
    if (!geometry)
        return 0;
    int count = 0;
    auto access = geometry->WaitReadAccess();
    for (auto around = access->CurrentGroup()->Parent();
         around && around->gdef->contains_natively_opened_group; around = around->Parent())
        ++count;
    return count;
}

} // namespace

// ── Moving ──

void SettingsOptions::SetContinuousMovementOptionFlags(int value)
{
    Remember(Options::Current().continuous_movement, "unity_continuous_movement", value);
    Refresh();
}

void SettingsOptions::Refresh()
{
    SceneLoader::OneShotEvent([] { SettingsDialog::RefreshPage<SettingsOptions>(); });
}

void SettingsOptions::PrepareMoving()
{
    Options& options = Options::Current();
    toolboxContinuousMovement->Connect(GetContinuousMovementOption(), SwitchMovement(CONTINUOUS));
    toolboxWalkThroughWalls->interactable = GetContinuousMovementOption();
    toolboxWalkThroughWalls->Connect(GetWalkThroughWallsOption(), SwitchMovement(THROUGH_WALLS));
    toolboxTurnAngle->Connect(EntryOfTurnAngle(GetJoystickTurnAngleOption()), [](int entry) {
        Remember(Options::Current().joystick_turn_angle, "unity_joystick_turn_angle",
                 TURN_ANGLES.at(size_t(entry)));
    });
    toolboxScaleOrRotateToggle->Connect(
        GetRestrictScaleOrRotateOption(),
        Remembered(options.restrict_scale_or_rotate, "unity_restrict_scale_or_rotate"));
    rememberLocationToggle->Connect(
        GetRememberLocationOption(),
        Remembered(options.remember_location, "unity_remember_location"));
}

// ── Hands ──

void SettingsOptions::PrepareHands()
{
    ctrlTooltipsToggle->Connect(GetCtrlTooltipsOption(),
                                Remembered(Options::Current().ctrl_tooltips,
                                           "unity_controller_tooltips",
                                           CustomizeController::ForceControllerModelNumber));

    const bool can_choose = Controller::CanCustomizeControllerModel();
    const auto& numbers = ctrl_model_numbers;
    const auto known = std::find(numbers.begin(), numbers.end() - 1, GetCtrlModelNumberOption());
    ctrlModelDropdown->interactable = can_choose;
    if (auto hint = ctrlModelDropdown->object->Get<HintInPopupDialog>())
        hint->override_hint = can_choose ? "" : "This headset always shows its own controllers";
    ctrlModelDropdown->Connect(can_choose ? int(known - numbers.begin()) : 0, [](int entry) {
        Remember(Options::Current().ctrl_model_number, "unity_force_controller_model",
                 ctrl_model_numbers.at(size_t(entry)));
        CustomizeController::ForceControllerModelNumber();
    });
}

// ── Tools ──

void SettingsOptions::PrepareTools()
{
    auto millimetres = [] { return NumberText(GetSnapScaleMm()) + "mm"; };
    snapSlider->Connect(
        SliderOfSnapScale(GetSnapScaleMm()),
        [slider = snapSlider, millimetres](float value) {
            Remember(Options::Current().snap_scale_mm, "unity_snapscale", SnapScaleOfSlider(value));
            ShowValue(slider, millimetres() + ")");
            SceneLoader::OneShotEvent(
                [] { SnappingTool::ChangedTopLevelScalePositionRotation(false); });
        },
        [millimetres](float) { return millimetres(); });
    ShowValue(snapSlider, millimetres() + ")");
    roundAlongAxesToggle->Connect(
        GetSnapRoundDistanceOption(),
        Remembered(Options::Current().snap_round_distance, "unity_snap_round_distance"));
    openGroupsNatively->Connect(SceneLoader::Get<NetworkConn>()->OpenGroupsNatively(),
                                [this](int entry) { SetOpenGroupsNativelyOption(entry); });
    disableEditsToggle->Connect(SceneLoader::Get<Model>()->EditingDisabled(), [](bool on) {
        SceneLoader::Get<Model>()->DisableEditing(on);
        MessageBox::WriteRegistryLazy("unity_editing_disabled", on ? "1" : "0");
    });
}

void SettingsOptions::ChooseTools()
{
    PopupDialogsContainer::OpenDialog<ToolsChoiceDialog>(
        {.ctrl = PopupDialogCanvas::most_recent_ctrl(), .in_front_of = InFrontOf()});
}

void SettingsOptions::ShowBox(std::string title, std::string text, bool is_red)
{
    NetworkConn::ShowMessageBox({.title = std::move(title),
                                 .is_red = is_red,
                                 .text = std::move(text),
                                 .in_front_of = InFrontOf()->object});
}

void SettingsOptions::SetOpenGroupsNativelyOption(int value)
{
    const auto hub = SceneLoader::Get<NetworkConn>();
    const bool local = value > 0;
    if (hub->CouldOpenGroupsNatively() && hub->CouldOpenSketchupGroups()) {
        const int count = local ? 0 : GroupsOpenedOnlyHere();
        if (count == 0) {
            Remembered(Options::Current().open_groups_natively,
                       "unity_open_groups_natively")(local);
            return;
        }
        const bool one = count == 1;
        const std::string s = one ? "" : "s";
        ShowBox("Close groups first",
                std::string("There ") + (one ? "is " : "are ") + NumberText(count) + " group" + s +
                    " or component" + s +
                    " currently opened in Quorvane and not in Sketchup.  You must close " +
                    (one ? "it" : "them") + " first.",
                true);
    } else if (hub->CouldOpenGroupsNatively()) {
        if (!local)
            ShowBox("Cannot set to 'shared'", "This option can only be set to 'shared' with "
                                              "Sketchup (Mac: at least Sketchup 2020).");
    } else if (local) {
        ShowBox("Cannot set to 'local'",
                "This option only works when connected with a Sketchup in which Quorvane 22 or "
                "later is installed.\n(SkUp=" +
                    NumberText(hub->ruby_version) +
                    "/flags=" + NumberText(hub->extra_support_flags) + ")");
    }
    Refresh(); // shows again what holds
}

void SettingsOptions::PreparePanel()
{
    PrepareMoving();
    PrepareHands();
    PrepareTools();
}

// ── The advice ──

void MovementAdvice::OnCreated()
{
    Offer<IMovementAdvice>(this);
}
void MovementAdvice::OnDestroyed()
{
    TakeBack<IMovementAdvice>(this);
}

bool MovementAdvice::InTutorial()
{
    return SceneLoader::Get<Model>()->tutorial;
}

// Comes again in the next run unless one of its buttons has been pressed.
void MovementAdvice::Advise()
{
    auto was_read = [] { SettingsOptions::SetContinuousMovementOptionFlags(MovementFlags()); };
    NetworkConn::ShowMessageBox(
        {.title = "Welcome to Quorvane!",
         .text =
             "We attempt to give you the most comfortable experience for long sessions.  A notable "
             "exception to this rule is 'continuous movements'.  This is an often-requested "
             "feature that lets you walk around (joystick up/down, or top/bottom of the touchpad). "
             "It is more natural at first try than the alternative: teleporting.\n\n"
             "However, it is known to cause motion sickness to some people, either quickly or "
             "after a while.  In that case, please take a break, and consider disabling this "
             "feature for the best experience.  The option 'continuous movement' is in the context "
             "menu for the teleport tool (B/Menu button), as well as in the Options page of the "
             "settings dialog box.",
         .click_ok = [was_read](int) { was_read(); },
         .click_cancel = was_read,
         .force_non_modal = true,
         .force_ok_text_with_cancel = "Got it!"});
}
