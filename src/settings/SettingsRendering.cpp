#include "settings/SettingsRendering.h"

#include "core/FPSDisplay.h"
#include "core/Offered.h"
#include "core/SceneLoader.h"
#include "link/EditRecords.h"
#include "link/NetworkConn.h"
#include "model/ITextLabels.h"
#include "settings/Remembered.h"
#include "settings/SliderLabel.h"
#include "tools/overlays/StaticGroupFrames.h"
#include "vrui/SettingsDialog.h"

using namespace engine;
using namespace std::chrono;

ENGINE_COMPONENT(SettingsRendering)

namespace {

constexpr float PERCENT_A_STEP = 5; // of the slider for the rest of the model

NetworkConn& Link()
{
    return *SceneLoader::Get<NetworkConn>();
}

void SetHideRest(bool hide)
{
    DisplayOptions::_UnsetFollowsSketchup();
    DisplayOptions::Current().option_hide_rest_of_model = hide;
    DisplayOptions::UpdateOptions();
    Link().HideRestOfModelSettingChanged();
}

void SetUsable(const Ref<SliderWithText>& slider, bool usable)
{
    slider->slider->interactable = usable;
    slider->UpdateSubcomponents();
}

std::string TwoDigits(int64_t number)
{
    return (number < 10 ? "0" : "") + NumberText(double(number));
}

} // namespace

void SettingsRendering::OnCreated()
{
    on_reapplied = Reapplied().Add([] { SettingsDialog::RefreshPage<SettingsRendering>(); });
}
void SettingsRendering::OnDestroyed()
{
    Reapplied().Remove(on_reapplied);
}
void SettingsRendering::OnLateFrame()
{
    if (fpsText->text != FPSDisplay::CurrentFps())
        fpsText->text = FPSDisplay::CurrentFps();
}

void SettingsRendering::PreparePanel()
{
    PrepareModel();
    PrepareSun();
    PrepareFog();
    PrepareSurroundings();
    PrepareQuality();
    ShowValues();
}

// ── The model ──

void SettingsRendering::PrepareModel()
{
    Options& stored = Options::Current();
    followsToggle->Connect(Current().options_follows_sketchup, [](bool on) {
        Current().options_follows_sketchup = on;
        UpdateOptions();
    });
    showEdgesToggle->Connect(GetOptionShowEdges(), [](bool on) {
        _UnsetFollowsSketchup();
        EdgeStyleSwitch(on);
        UpdateOptions();
    });
    const auto dialog = PopupDialogsContainer::GetDialog<SettingsDialog>();
    edgeOptionsButton->interactable =
        dialog && dialog->allPages.at(size_t(SettingsPage::Edges)); // somebody has built it
    edgeOptionsButton->on_click.RemoveAdded();
    edgeOptionsButton->on_click.Add([] {
        SceneLoader::OneShotEvent([] {
            if (auto dialog = PopupDialogsContainer::GetDialog<SettingsDialog>())
                dialog->ActivatePage(SettingsPage::Edges);
        });
    });
    hideRestToggle->Connect(Current().option_hide_rest_of_model, SetHideRest);
    alphaRestSlider->Connect(
        float(GetOptionPseudoOpaqueAlpha()) / PERCENT_A_STEP, [page = Ref(this)](float value) {
            Remember(Options::Current().pseudo_opaque_alpha, "unity_pseudo_opaque_alpha",
                     ToInt(RoundEven(double(value * PERCENT_A_STEP))));
            SceneLoader::Get<Model>()->SetPseudoOpaqueAlpha();
            if (Current().option_hide_rest_of_model)
                SetHideRest(false);
            if (page)
                page->ShowValues();
        });
    groupsFrameToggle->Connect(
        GetOptionGroupsFrame(), Remembered(stored.groups_frame, "unity_groups_frame", [] {
            SceneLoader::Get<Model>()->frameAroundGroups = GetOptionGroupsFrame();
            StaticGroupFrames::UpdateGroupFrames();
        }));
    auto update_labels = [] {
        if (auto labels = Offered<ITextLabels>())
            labels->UpdateTextNotes();
    };
    textLabelsToggle->Connect(
        GetOptionTextLabels(), Remembered(stored.text_labels, "unity_text_labels", [update_labels] {
            update_labels();
            SceneLoader::OneShotEvent([] { SettingsDialog::RefreshPage<SettingsRendering>(); });
        }));
    textScaleSlider->object->SetActive(GetOptionTextLabels());
    textScaleSlider->Connect(GetSliderValueFromTextScale(GetOptionTextScale()),
                             [page = Ref(this), update_labels](float value) {
                                 const float scale = GetTextScaleFromSliderValue(value);
                                 Options::Current().text_scale.Set(scale);
                                 MessageBox::WriteRegistryLazy("unity_text_scale",
                                                               NumberText(double(scale), 6));
                                 update_labels();
                                 if (page)
                                     page->ShowValues();
                             });
}

float SettingsRendering::GetSliderValueFromTextScale(float scale)
{
    return std::isfinite(scale) && scale >= 1e-8f ? 8 * std::log10(scale) : 0;
}
float SettingsRendering::GetTextScaleFromSliderValue(float value)
{
    return std::pow(10.0f, value / 8);
}

// Two digits of the scale, without a zero behind the point.
std::string SettingsRendering::TextScaleLabel(float scale)
{
    const int exponent = int(std::floor(std::log10(double(scale)) - 0.99563515));
    const int mantissa = ToInt(RoundEven(double(scale) * std::pow(10.0, -exponent)));
    std::string digits = NumberText(double(mantissa));
    if (exponent >= 0)
        return digits + std::string(size_t(exponent), '0') + "x)";
    if (digits.size() > 1 && digits[1] == '0')
        digits.resize(1);
    if (exponent == -1)
        return digits.substr(0, 1) + (digits.size() > 1 ? "." + digits.substr(1) : "") + "x)";
    return "0." + std::string(size_t(-2 - exponent), '0') + digits + "x)";
}

void SettingsRendering::ShowValues()
{
    constexpr float WITHOUT_EFFECT = 0.4f; // opacity
    static constexpr const char* MONTHS[] = {"jan", "feb", "mar", "apr", "may", "jun",
                                             "jul", "aug", "sep", "oct", "nov", "dec"};
    const bool hides_rest = Current().option_hide_rest_of_model;
    ShowValue(alphaRestSlider,
              hides_rest ? "- )" : NumberText(double(GetOptionPseudoOpaqueAlpha())) + "%)");
    alphaRestSlider->labelText->color.a = hides_rest ? WITHOUT_EFFECT : 1;
    ShowValue(textScaleSlider, TextScaleLabel(GetOptionTextScale()));
    std::string time = "n/a", date = "n/a";
    if (const auto clocks = Current().option_shadow_time) {
        const auto day = floor<days>(*clocks);
        const auto minutes_of_day = duration_cast<minutes>(*clocks - day).count();
        const year_month_day calendar(day);
        time = TwoDigits(minutes_of_day / 60) + ":" + TwoDigits(minutes_of_day % 60);
        date = MONTHS[unsigned(calendar.month()) - 1] + std::string(".") +
               TwoDigits(unsigned(calendar.day()));
    }
    ShowValue(shadowTimeSlider, time + ")");
    ShowValue(shadowDateSlider, date + ")");
    for (const auto& slider : {fogSlider, fogBrightnessSlider})
        ShowValue(slider, NumberText(RoundEven(double(slider->value()) * 100)) + "%)");
}

// ── Sun ──

void SettingsRendering::PrepareSun()
{
    const bool no_date = !Link().IsConnectedForEdits() && !Current().ground_position;
    useTimeDateToggle->Connect(Current().option_use_time_date, [no_date](bool on) {
        if (!no_date)
            _UnsetFollowsSketchup();
        SetupSunDirectionManual({});
        Current().option_use_time_date = on;
        UpdateOptions();
    });
    buttonPickSun->object->SetActive(!Current().option_use_time_date);
    turnsWithModelToggle->Connect(
        GetOptionSunTurnsWithModel(),
        Remembered(Options::Current().sun_turns_with_model, "unity_sun_turns_with_model", [] {
            UpdateOptions();
            if (SkyboxPicker::CustomSkybox()) // turns along, and is stored accordingly
                SceneLoader::OneShotEvent(SkyboxPicker::SaveInRegistry);
        }));

    const auto clocks = Current().option_shadow_time;
    const bool usable = clocks && !no_date;
    float time = 0, date = 0;
    if (clocks) {
        const auto day = floor<days>(*clocks);
        time = float((*clocks - day).count());
        date = float((day - sys_days(year_month_day(day).year() / January / 1)).count());
    }
    for (auto [slider, value] : {std::pair(shadowTimeSlider, time), {shadowDateSlider, date}}) {
        slider->object->SetActive(Current().option_use_time_date);
        slider->Connect(value, [page = Ref(this)](float) {
            if (page)
                page->ChangeTime();
        });
        SetUsable(slider, usable);
    }
    for (const auto& hint : {timeHint, dateHint})
        hint->override_hint =
            usable
                ? ""
                : "Position of the sun outside the warehouse.\nCannot change based on date/time: "
                  "this model\nwas uploaded from SketchUp with an old\nversion of Quorvane, so "
                  "it is missing\nthe necessary information";
    timeWarning->SetActive(Current().option_use_time_date && !usable);
}

void SettingsRendering::ChangeTime()
{
    auto& clocks = Current().option_shadow_time;
    if (!clocks)
        return;
    const year this_year = year_month_day(floor<days>(*clocks)).year();
    sys_seconds wanted = sys_days(this_year / January / 1) +
                         seconds(int64_t(shadowTimeSlider->value())) +
                         days(int(shadowDateSlider->value()));
    while (year_month_day(floor<days>(wanted)).year() > this_year)
        wanted -= days(1); // the slider has room for a leap year
    clocks = wanted;
    ShowValues();
    if (!Link().IsConnectedForEdits() || Link().IsStandaloneEditing()) {
        SceneLoader::OneShotEvent([] { UpdateSunPositionFromGroundPosition(); });
        return;
    }
    auto record = NewRecord<KShadowTime>();
    record->time_t = wanted.time_since_epoch().count();
    Link().ExecuteOperations({record}, true); // the desktop answers with its sun
}

// ── Fog ──

void SettingsRendering::PrepareFog()
{
    const auto& fog = Current().option_fog;
    auto change = [page = Ref(this)](float) {
        if (page)
            page->ChangeFog();
    };
    fogSlider->Connect(fog ? fog->density : 0, change);
    const bool has_brightness = fog && fog->density != 0;
    fogBrightnessSlider->Connect(has_brightness ? fog->color.g : fogBrightnessSlider->value(),
                                 change);
    SetUsable(fogBrightnessSlider, has_brightness);
}

void SettingsRendering::ChangeFog()
{
    constexpr float NONE = 0.001f;
    _UnsetFollowsSketchup();
    followsToggle->SetSilently(false);
    const float density = fogSlider->value();
    const float grey = std::clamp(fogBrightnessSlider->value(), 0.0f, 1.0f);
    Current().option_fog.reset();
    if (density >= NONE)
        Current().option_fog = Model::FogInfo{{grey, grey, grey, 1}, 0, 0, density};
    SetUsable(fogBrightnessSlider, density >= NONE);
    ShowValues();
    SceneLoader::Get<Model>()->SetFogInfo();
}

// ── Quality ──

void SettingsRendering::PrepareQuality()
{
    Options& stored = Options::Current();
    Setting* const settings[] = {&stored.quality,  &stored.shadows,           &stored.ambient_light,
                                 &stored.contrast, &stored.ambient_occlusion, &stored.zfightfix};
    for (size_t i = 0; i < std::size(settings); ++i) {
        Setting& setting = *settings[i];
        auto& slider = settingSliders.at(i);
        const float range = slider->slider->max;
        auto place = [&](int value) {
            return range * std::clamp(float(value) / float(setting.max_value), 0.0f, 1.0f);
        };
        const bool is_quality = &setting == &stored.quality;
        auto text = [&setting, is_quality] {
            if (is_quality)
                return std::string(HighQualitySetting() ? "high" : "low");
            return NumberText(double(setting.Value())) + "%";
        };
        auto show = [slider, text] { ShowValue(slider, text() + ")"); };
        slider->defaultValue = place(setting.default_value);
        slider->Connect(
            place(setting.Value()),
            [&setting, range, show, page = Ref(this)](float value) {
                const float part = std::clamp(value / range, 0.0f, 1.0f);
                setting.SetValue(ToInt(RoundEven(double(part * float(setting.max_value)))));
                show();
                if (page)
                    page->snail->SetActive(AmbientOcclusionPercentageSetting() > 0);
                AdjustDisplayQuality();
            },
            [text](float) { return text(); });
        SetUsable(slider, &setting != &stored.zfightfix);
        if (&setting != &stored.zfightfix)
            show();
    }
    snail->SetActive(AmbientOcclusionPercentageSetting() > 0);
}
