#pragma once
// Reads the head and the hands from the device, whichever it is. The layers above talk to Pelmora
// and to the two Controllers only.

#include <deque>
#include <memory>
#include <optional>
#include <string>
#include <vector>

#include "engine/gpu/Camera.h"
#include "vrui/ComponentColors.h"
#include "vrui/ManualScreenFade.h"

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
