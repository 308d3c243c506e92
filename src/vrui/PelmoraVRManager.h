#pragma once
// Reads the head and the hands from the device, whichever it is. The layers above talk to Pelmora
// and to the two Controllers only.

#include <array>
#include <deque>
#include <memory>
#include <optional>
#include <string>
#include <vector>

#include "core/Timed.h"
#include "engine/gpu/Camera.h"

class Controller;
enum class ControllerModel {
    NotReady = 0,
    HTCVive = 1,
    OculusTouch = 2,
    VRInk = 3,
    Knuckles = 4,
    PicoNeo3 = 8,
    NoVRFound = 98,
    Other = 99
};

// The colours of one controller model's parts. The model's material reads them as "_Components" and
// carries the shader tag "ControllerComponents" = "1".
class ComponentColors {
public:
    static constexpr int SLOTS = 16;
    void SetComponentColor(int slot, engine::Color linear); // the alpha isn't kept
    void ApplyTo(engine::Ref<engine::Transform> controller);

private:
    std::vector<engine::Vector4> cols_gamma_corrected; // empty until a colour is set
    bool modified = false;
    engine::Ref<engine::Renderer> rend;
};

// A coloured quad over the whole view.
class ManualScreenFade {
public:
    ManualScreenFade();
    ~ManualScreenFade();
    void FadeToColor(const std::vector<engine::Ref<engine::Camera>>& cameras, engine::Color color,
                     float time);

private:
    void FadingPreCull(engine::Camera& camera);
    engine::Ref<engine::Transform>
        screen_fade_transform; // inactive: only the command buffer draws it
    engine::Owned<engine::Material> screen_fade_material;
    engine::Owned<engine::CommandBuffer> screen_fade_cmdbuf;
    engine::Color shown{0, 0, 0, 0}, screen_fade_src_color{0, 0, 0, 0},
        screen_fade_target_color{0, 0, 0, 0};
    Timed::Time screen_fade_start_time;
    float screen_fade_delay = 0;
    std::vector<engine::Ref<engine::Camera>> screen_fade_cameras; // empty: no fade
    std::optional<uint64_t> listening;
    int last_frame_count = -1;
};

class PelmoraVRManager {
public:
    struct ControllerState { // this frame's raw reading
        float trigger_variable_pressure = 0;
        bool touchpad_touched = false;
        engine::Vector2 touchpad_or_joystick_position{0};
        std::optional<bool> trigger_pressed; // none: the device has no such button
        bool grip_pressed = false, touchpad_pressed = false, menu_pressed = false;
        bool stylus_pressed = false;
    };

    virtual ~PelmoraVRManager() = default;
    virtual std::vector<engine::Ref<engine::Camera>> all_cameras() const = 0;
    virtual engine::Color default_controller_color() const { return {0, 0, 0, 1}; }
    virtual void InitializeControllers() = 0;
    virtual ControllerModel GetControllerModel(Controller& controller) const = 0;
    virtual bool CanCustomizeControllerModel() const { return false; }
    virtual bool GetControllerTransforms(engine::Ref<engine::SceneObject>& left,
                                         engine::Ref<engine::SceneObject>& right) = 0;
    // False: the device is missing or not tracked.
    virtual bool UpdateControllerState(Controller& controller, ControllerState& state) = 0;
    virtual void HapticPulse(Controller& controller, int duration_micro_sec) = 0;
    virtual engine::Vector2 GetPlayAreaSize() const = 0; // half the width and depth; 0: not known
    virtual std::optional<std::string> GetStartupErrorMessage() const = 0;
    virtual void TrySetDefaultCtrlModelActive(Controller& controller, bool active) {}
    virtual void FadeToColor(engine::Color color, float time);

    ControllerState& NewControllerState(Controller& controller);
    // Layers 29 and 30 belong to the off-screen cameras of dialogs.
    void FixCameraCullingMask();
    void UpdateControllerComponentColors();
    void SetComponentColor(Controller& controller, int component, engine::Color color);

    engine::Ref<engine::Transform> head_transform, camerarig_transform;

private:
    std::deque<ControllerState> ctrl_states;
    std::deque<ComponentColors> component_colors;
    std::unique_ptr<ManualScreenFade> manual_screen_fade;
};

// A headset, real or scripted.
class Pelmora_UnityXRManager : public PelmoraVRManager {
public:
    Pelmora_UnityXRManager();
    ~Pelmora_UnityXRManager() override;
    std::vector<engine::Ref<engine::Camera>> all_cameras() const override;
    engine::Color default_controller_color() const override { return {0.35f, 0.35f, 0.35f, 1}; }
    void InitializeControllers() override;
    ControllerModel GetControllerModel(Controller& controller) const override;
    bool GetControllerTransforms(engine::Ref<engine::SceneObject>& left,
                                 engine::Ref<engine::SceneObject>& right) override;
    bool UpdateControllerState(Controller& controller, ControllerState& state) override;
    void HapticPulse(Controller& controller, int duration_micro_sec) override;
    engine::Vector2 GetPlayAreaSize() const override;
    std::optional<std::string> GetStartupErrorMessage() const override { return std::nullopt; }

private:
    engine::Ref<engine::SceneObject> xrrig;
    std::optional<uint64_t> before_render;
};

// A window without a headset: the view is moved by keyboard and mouse.
class Pelmora_MissingManager : public PelmoraVRManager {
public:
    Pelmora_MissingManager();
    std::vector<engine::Ref<engine::Camera>> all_cameras() const override { return {}; }
    void InitializeControllers() override {}
    ControllerModel GetControllerModel(Controller&) const override
    {
        return ControllerModel::NoVRFound;
    }
    bool GetControllerTransforms(engine::Ref<engine::SceneObject>& left,
                                 engine::Ref<engine::SceneObject>& right) override;
    bool UpdateControllerState(Controller& controller, ControllerState& state) override;
    void HapticPulse(Controller&, int) override {}
    engine::Vector2 GetPlayAreaSize() const override { return engine::Vector2(0); }
    std::optional<std::string> GetStartupErrorMessage() const override;
    void FadeToColor(engine::Color, float) override {}
};
