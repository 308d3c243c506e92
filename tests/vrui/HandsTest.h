#pragma once
// Two hands whose every reading a test sets itself: also those that no headset of today gives, as
// an analog trigger without a button, or a touch without a press.

#include "core/RunTest.h"
#include "engine/frame/Frame.h"
#include "engine/physics/Physics.h"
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
    engine::Vector2 GetPlayAreaSize() const override { return engine::Vector2(0); }
    std::optional<std::string> GetStartupErrorMessage() const override { return {}; }
};

class HandsTest : public RunTest {
protected:
    HandsTest()
    {
        auto made = std::make_unique<TestManager>();
        manager = made.get();
        Pelmora::_UseManager(std::move(made));
        left().tracked = false;
        Step(); // a first tracked frame has no presses
    }
    ~HandsTest() override
    {
        for (auto& object :
             {manager->objects[0], manager->objects[1], manager->head_transform->object})
            engine::DestroyNow(object);
    }

    TestHand& left() { return manager->hands[0]; }
    TestHand& right() { return manager->hands[1]; }
    Controller& Hand(int index) { return *Controller::GetController(index); }
    void MoveTo(engine::Vector3 place, int index = 1)
    {
        manager->objects[index]->transform->SetPosition(place);
    }
    void Step(double seconds = 1.0 / 64)
    {
        engine::Frame::Step(seconds);
        Pelmora::_OnNewPosesApplied();
    }

    TestManager* manager;
};

// A component that writes down what it hears.
struct Listener : engine::Component {
    std::vector<std::string> heard;
    std::vector<engine::Vector3> places;

    void Hear(ControllerEvent& event, std::string name)
    {
        event.Add([this, name](Controller& hand) {
            heard.push_back(name);
            places.push_back(hand.position());
        });
    }
    std::string Take()
    {
        std::string all;
        for (auto& one : heard)
            all += (all.empty() ? "" : " ") + one;
        heard.clear();
        return all;
    }
};
BOOST_DESCRIBE_STRUCT(Listener, (engine::Component), ())
