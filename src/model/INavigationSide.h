#pragma once
// Moving about in the model, as the model and the desktop link see it. The room of navigation
// implements and offers this (core/Offered.h). Main thread.

#include <functional>
#include <optional>
#include <utility>

#include "model/Model.h"

class INavigationSide {
public:
    virtual ~INavigationSide() = default;

    // Where the person will stand, while they choose it: in the model.
    virtual std::optional<std::pair<engine::Vector3, engine::Quaternion>>
    TeleportDestination() const = 0;

    // What has moved the person since the last clear. A remembered place is restored after -1 only.
    enum class Teleports { NotYet = 0, Some = 1, None = -1 };
    virtual void ClearAllTeleports() = 0; // NotYet
    virtual Teleports TeleportsSinceLastClear() const = 0;
    virtual void SetTeleportsSinceLastClear(Teleports marker) = 0;

    virtual void TeleportTo(const Model::Scene& scene) = 0;
    // Turns black within that time, then shows the model outside.
    virtual void TeleportOutOfWarehouse(float fadeout_time) = 0;
    virtual void
    TeleportOutOfWarehouseNow() = 0; // if the room shows, and nothing else is under way
    // The model's root goes there; then other people of a session are called along, if they are to.
    virtual void TeleportRegular(engine::Vector3 position, float yaw, float scale) = 0;
    virtual void TeleportBackToWarehouse() = 0; // at once, without fading
    // Leads to where the model is now, also when a copy of it has taken its place.
    virtual std::function<void()> WayBack() const = 0;

    // Onto the side that the head faces, or upright again; what is at `center` stays there.
    virtual void TiltOrUntiltModel(engine::Vector3 center) = 0;
    virtual bool ModelIsStraightUp() const = 0;
    virtual bool AnyGripButtonPressed() const = 0; // a hand holds the model
};
