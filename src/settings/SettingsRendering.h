#pragma once
// The settings page on how the model looks: what of it shows, its sun and fog, and how much the
// picture may cost. Main thread.

#include "model/DisplayOptions.h"
#include "vrui/DialogWidgets.h"
#include "vrui/PageDlg.h"

class SettingsRendering : public PageDlg, public DisplayOptions {
public:
    // ── Set in the template ──
    engine::Ref<engine::Toggle> followsToggle, showEdgesToggle, hideRestToggle,
        turnsWithModelToggle, groupsFrameToggle, textLabelsToggle, useTimeDateToggle;
    engine::Ref<engine::Button> edgeOptionsButton;
    engine::Ref<SliderWithText> shadowTimeSlider, shadowDateSlider, fogSlider, fogBrightnessSlider,
        alphaRestSlider, textScaleSlider;
    engine::Ref<HintInPopupDialog> timeHint;             // why the sun has no date
    engine::Ref<engine::SceneObject> timeWarning, snail; // the snail: this slows the picture down
    // Quality, shadows, ambient light, contrast, ambient occlusion, flickering planes.
    std::vector<engine::Ref<SliderWithText>> settingSliders;
    engine::Ref<engine::Text> fpsText;

    // The slider's steps are even to the eye: 8 of them are a factor of ten.
    static float GetSliderValueFromTextScale(float scale);
    static float GetTextScaleFromSliderValue(float value);
    static std::string TextScaleLabel(float scale); // "1.5x)"

    void PreparePanel() override;
    void OnCreated() override;
    void OnLateFrame() override;
    void OnDestroyed() override;

private:
    void PrepareModel();
    void PrepareSun();
    void PrepareFog();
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
                       alphaRestSlider, textScaleSlider, timeHint, timeWarning, snail,
                       settingSliders, fpsText))
