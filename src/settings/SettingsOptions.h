#pragma once
// The settings' page on how the program behaves: moving, hands, tools. What is chosen here is read
// through core/Options.h. Main thread.

#include <array>

#include "core/Options.h"
#include "vrui/DialogWidgets.h"
#include "vrui/PageDlg.h"

class SettingsOptions : public PageDlg {
public:
    // ── Set in the template ──
    engine::Ref<engine::Toggle> toolboxContinuousMovement, toolboxWalkThroughWalls,
        toolboxScaleOrRotateToggle, roundAlongAxesToggle, rememberLocationToggle,
        ctrlTooltipsToggle, disableEditsToggle;
    engine::Ref<engine::Dropdown> toolboxTurnAngle;   // 90, 45, 30, 15, 1 and 0 degrees
    engine::Ref<engine::Dropdown> openGroupsNatively; // shared with the desktop, local
    engine::Ref<engine::Dropdown> ctrlModelDropdown;  // one entry for each of ctrl_model_numbers
    engine::Ref<SliderWithText> snapSlider;
    engine::Ref<engine::Button> enableDisableToolsButton;

    static constexpr std::array ctrl_model_numbers{0, 1, 2, 3, 4, 8, 1099, 99};

    static void SetContinuousMovementOptionFlags(int value);
    static void Refresh(); // in the next frame, if the page shows
    void SetOpenGroupsNativelyOption(int value);
    void ChooseTools();
    void PreparePanel() override;

private:
    void PrepareMoving();
    void PrepareHands();
    void PrepareTools();
    void ShowBox(std::string title, std::string text, bool is_red = false);
};
BOOST_DESCRIBE_STRUCT(SettingsOptions, (PageDlg),
                      (toolboxContinuousMovement, toolboxWalkThroughWalls,
                       toolboxScaleOrRotateToggle, roundAlongAxesToggle, rememberLocationToggle,
                       ctrlTooltipsToggle, disableEditsToggle, toolboxTurnAngle, openGroupsNatively,
                       ctrlModelDropdown, snapSlider, enableDisableToolsButton))

// Tells those who have never chosen how to move what continuous movement may do to them.
class MovementAdvice : public engine::Component, public IMovementAdvice {
public:
    void OnCreated() override;
    void OnDestroyed() override;
    bool InTutorial() override;
    void Advise() override;
};
BOOST_DESCRIBE_STRUCT(MovementAdvice, (engine::Component), ())
