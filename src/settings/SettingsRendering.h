#pragma once
// The settings page on how the model looks: what of it shows, its sun and fog, what lies around it,
// and how much the picture may cost. Main thread.

#include "model/DisplayOptions.h"
#include "settings/T_PickSkyOrientation.h"
#include "settings/T_PickSunDirection.h"
#include "vrui/DialogWidgets.h"
#include "vrui/PageDlg.h"

class SettingsRendering : public PageDlg, public DisplayOptions {
public:
    struct KGetFile : KBase { // the desktop answers with its bytes, or without any
        std::string cmd = "get_file";
        std::string name; // comes back with the answer
        std::string filename;
    };
    enum class CWMode { Set = 0, Change = 1, Reset = 2 }; // what the button does to the background

    // ── Set in the template ──
    engine::Ref<engine::Toggle> followsToggle, showEdgesToggle, hideRestToggle,
        turnsWithModelToggle, groupsFrameToggle, textLabelsToggle, useTimeDateToggle;
    engine::Ref<engine::Button> edgeOptionsButton;
    engine::Ref<SliderWithText> shadowTimeSlider, shadowDateSlider, fogSlider, fogBrightnessSlider,
        alphaRestSlider, textScaleSlider;
    engine::Ref<HintInPopupDialog> timeHint, dateHint;   // why the sun has no date
    engine::Ref<engine::SceneObject> timeWarning, snail; // the snail: this slows the picture down
    // Quality, shadows, ambient light, contrast, ambient occlusion, flickering planes.
    std::vector<engine::Ref<SliderWithText>> settingSliders;
    engine::Ref<engine::Text> fpsText;
    engine::Ref<ButtonWithTransition> buttonPickSun, skyImageButton, skyboxOrientationButton,
        buttonCustomWarehouse;
    engine::Ref<engine::Dropdown> passthroughDropdown;
    engine::Ref<HintInPopupDialog> passthroughHint, warehouseHint;
    engine::Ref<T_PickSunDirection> sunTool;
    engine::Ref<T_PickSkyOrientation> skyTool;

    // The slider's steps are even to the eye: 8 of them are a factor of ten.
    static float GetSliderValueFromTextScale(float scale);
    static float GetTextScaleFromSliderValue(float value);
    static std::string TextScaleLabel(float scale); // "1.5x)"

    // ── Sun and sky ──
    void PickSunDirection();
    void ChangeSkyOrientation();
    void SkyboxImageButton(); // lets the person choose a picture on the desktop computer
    static void UseSkyboxFile(const std::string& path); // there
    static void UseDefaultSkybox(int index);            // SkyboxPicker::DEFAULT_SKY and its like
    // The desktop's answer. The old sky stays unless the new one can be shown.
    static void GetSkyboxFile(const QCommand& cmd);

    // ── The model as its own background, in place of the warehouse ──
    static void ClickCustomWarehouse(CWMode target_mode, engine::Ref<engine::SceneObject> button);
    // At once; then a box asks whether it shall stay so.
    static void ClickCustomWarehouseNow(CWMode target_mode,
                                        engine::Ref<engine::SceneObject> in_front_of);

    void PreparePanel() override;
    void OnCreated() override;
    void OnLateFrame() override;
    void OnDestroyed() override;

private:
    void PrepareModel();
    void PrepareSun();
    void PrepareFog();
    void PrepareSurroundings();
    void PrepareQuality();
    void ShowValues();
    void ChangeTime();
    void ChangeFog();

    uint64_t on_reapplied = 0;
};
BOOST_DESCRIBE_STRUCT(SettingsRendering, (PageDlg),
                      (followsToggle, showEdgesToggle, hideRestToggle, turnsWithModelToggle,
                       groupsFrameToggle, textLabelsToggle, useTimeDateToggle, edgeOptionsButton,
                       shadowTimeSlider, shadowDateSlider, fogSlider, fogBrightnessSlider,
                       alphaRestSlider, textScaleSlider, timeHint, dateHint, timeWarning, snail,
                       settingSliders, fpsText, buttonPickSun, skyImageButton,
                       skyboxOrientationButton, buttonCustomWarehouse, passthroughDropdown,
                       passthroughHint, warehouseHint, sunTool, skyTool))
BOOST_DESCRIBE_STRUCT(SettingsRendering::KGetFile, (KBase), (cmd, name, filename))

// Also while the page is closed: takes the sky's picture from the desktop, and lets the open page
// follow when the warehouse comes or goes.
class SurroundingsWatch : public engine::Component {
public:
    void OnCreated() override;
    void OnDestroyed() override;

private:
    uint64_t on_surroundings = 0;
};
BOOST_DESCRIBE_STRUCT(SurroundingsWatch, (engine::Component), ())
