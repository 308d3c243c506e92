#pragma once
// What the rooms below ask of navigation, and the desktop's "teleport".

#include "engine/scene/Template.h"
#include "model/INavigationSide.h"

class NavigationSide : public engine::Component, public INavigationSide {
public:
    void OnCreated() override; // offers itself (core/Offered.h)
    void OnDestroyed() override;

    std::optional<std::pair<engine::Vector3, engine::Quaternion>>
    TeleportDestination() const override;
    void ClearAllTeleports() override;
    Teleports TeleportsSinceLastClear() const override;
    void SetTeleportsSinceLastClear(Teleports marker) override;
    void TeleportTo(const Model::Scene& scene) override;
    void TeleportOutOfWarehouse(float fadeout_time) override;
    void TeleportOutOfWarehouseNow() override;
    void TeleportRegular(engine::Vector3 position, float yaw, float scale) override;
    void TeleportBackToWarehouse() override;
    std::function<void()> WayBack() const override;
    void TiltOrUntiltModel(engine::Vector3 center) override;
    bool ModelIsStraightUp() const override;
    bool AnyGripButtonPressed() const override;
};
BOOST_DESCRIBE_STRUCT(NavigationSide, (engine::Component), ())
