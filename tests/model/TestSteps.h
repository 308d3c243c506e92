#pragma once
// A main scene without the rooms above.

#include "core/SceneLoader.h"
#include "core/StartupSteps.h"
#include "engine/gpu/Camera.h"
#include "model/Model.h"

// A sun, and a head that stands where the model begins.
inline void BuildTestScene(std::vector<std::string> resource_paths, float head_height)
{
    using namespace engine;
    SceneObject::Create("SceneLoader")->Add<SceneLoader>()->resourcePaths =
        std::move(resource_paths);
    SceneObject::Create("Static Geometry");
    SceneObject::Create("Directional Light", SceneObject::Create("Static Lighting")->transform)
        ->Add<Light>();
    auto head = SceneObject::Create("Head");
    head->tag = "MainCamera";
    head->Add<Camera>();
    head->transform->SetPosition({0, head_height, 0});
}

// The camera is the head; nothing is registered, put into the warehouse or made.
struct TestSteps : IStartupSteps {
    engine::Ref<engine::Transform> HeadTransform() override
    {
        return engine::Camera::Main()->transform;
    }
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
};
