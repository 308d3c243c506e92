#pragma once
// The program's own hands and head, under a headset that does what the test says. The main scene
// holds what this room brings along; frames are stepped by hand.

#include "core/Offered.h"
#include "core/RunTest.h"
#include "core/StartupSteps.h"
#include "engine/frame/Frame.h"
#include "engine/scene/Template.h"
#include "engine/xr/ScriptedDevice.h"
#include "model/Model.h"
#include "vrui/Controller.h"
#include "vrui/Pelmora.h"

class RigTest : public RunTest, private IStartupSteps {
protected:
    RigTest();
    ~RigTest() override;

    enum { LEFT = 0, RIGHT = 1 };
    Controller& Hand(int index) { return *Controller::GetController(index); }
    // The controller that touches things with its tip at that point.
    void PutTip(int hand, engine::Vector3 tip, engine::Vector3 degrees = engine::Vector3(0));
    void SetTrigger(int hand, bool pressed);
    void Frames(int count = 1, double seconds = 1 / 72.0);
    // What a person would see, as a PNG file; for looking at, not for comparing.
    void Picture(const std::string& file, engine::Vector3 from, engine::Vector3 degrees,
                 float field_of_view = 50);
    // Errors and exceptions logged since the last call.
    std::vector<std::string> TakeErrors();

    engine::ScriptedDevice* device;
    engine::Ref<engine::SceneObject> rig;

private:
    engine::Ref<engine::Transform> HeadTransform() override { return Pelmora::GetHeadTransform(); }
    engine::Ref<engine::SceneObject> InitializeWarehouse() override
    {
        return SceneLoader::FindObjectByName("Static Geometry");
    }
    void RegisterPrefabs(engine::Ref<engine::Object>, const std::string&) override {}
    void RegisterDone() override {}
    engine::Ref<engine::Transform> ModelRoot() override
    {
        return SceneLoader::Get<Model>()->transform;
    }
    void ShowOnlyInWarehouse(engine::Ref<engine::SceneObject>) override {}
    void InitializeTools() override {}
    void EnterWarehouse() override {}

    uint64_t listening;
    std::shared_ptr<std::vector<std::string>> errors = std::make_shared<std::vector<std::string>>();
};
