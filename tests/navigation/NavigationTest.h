#pragma once
// The scene of the tools, with all that moves the person through the model.

#include "navigation/Navigation.h"
#include "navigation/ScalerRotater.h"
#include "navigation/T_Teleport.h"
#include "navigation/Teleporting.h"
#include "tools/snapping/SnapTest.h"

class NavigationTest : public SnapTest {
protected:
    void SetUp() override
    {
        SnapTest::SetUp();
        // Behind the toolbox, which these look up when they start.
        const engine::ResourceFolder& folder = engine::GetFolder("navigation");
        for (auto& made : folder.templates)
            for (auto& component : engine::Instantiate(made)->GetAll<engine::Component>())
                SceneLoader::Register(component);
        for (auto& asset : folder.assets) {
            SceneLoader::Register(asset);
            if (auto starts = asset.As<IResourceWithStart>())
                starts->Start();
        }
        Frames(1);
    }
    void AddTools(engine::SceneObject& icon) override
    {
        icon.Add<T_Teleport>()->teleportRingPrefab =
            engine::Resource<O_Pointer>("Navigation/Teleport Ring");
    }
    void TearDown() override { EXPECT_EQ(log.Exceptions().size(), planned_failures); }
    engine::Vector3 RootAt() { return Root().transform->Position(); }
    void Grip(bool pressed, int index) { manager->hands[index].raw.grip_pressed = pressed; }
    bool GripsWork() { return SceneLoader::Get<ScalerRotater>()->object->Active(); }

    size_t planned_failures = 0;
};
