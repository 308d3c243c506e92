#pragma once
// Two hands whose every reading a test sets itself: also those that no headset of today gives, as
// an analog trigger without a button, or a touch without a press.

#include "engine/scene/Template.h"
#include "vrui/Controller.h"
#include "vrui/Pelmora.h"

struct TestHand {
    bool tracked = true;
    PelmoraVRManager::ControllerState raw;
    std::vector<int> pulses;
};

class TestManager : public PelmoraVRManager {
public:
    TestHand hands[2];
    engine::Ref<engine::SceneObject> objects[2];
    std::vector<engine::Color> fades; // of the view

    TestManager()
    {
        auto head = engine::SceneObject::Create("Head");
        head->transform->SetPosition({0, 1.7f, 0});
        head_transform = camerarig_transform = head->transform;
        for (int i : {0, 1})
            objects[i] = engine::SceneObject::Create(i == 0 ? "Left" : "Right");
    }
    std::vector<engine::Ref<engine::Camera>> all_cameras() const override { return {}; }
    void InitializeControllers() override {}
    ControllerModel GetControllerModel(Controller&) const override
    {
        return ControllerModel::VRInk;
    }
    bool GetControllerTransforms(engine::Ref<engine::SceneObject>& left,
                                 engine::Ref<engine::SceneObject>& right) override
    {
        left = objects[0];
        right = objects[1];
        return true;
    }
    bool UpdateControllerState(Controller& controller, ControllerState& state) override
    {
        state = hands[controller.index()].raw;
        return hands[controller.index()].tracked;
    }
    void HapticPulse(Controller& controller, int duration) override
    {
        hands[controller.index()].pulses.push_back(duration);
    }
    void FadeToColor(engine::Color color, float) override { fades.push_back(color); }
    engine::Vector2 GetPlayAreaSize() const override { return engine::Vector2(0); }
    std::optional<std::string> GetStartupErrorMessage() const override { return {}; }
};
