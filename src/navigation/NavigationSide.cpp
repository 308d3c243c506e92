#include "navigation/NavigationSide.h"

#include "core/Offered.h"
#include "core/SceneLoader.h"
#include "link/InboundCommands.h"
#include "navigation/Navigation.h"
#include "navigation/ScalerRotater.h"
#include "navigation/Teleporter.h"
#include "navigation/Teleporting.h"

using namespace engine;

ENGINE_COMPONENT(NavigationSide)

void NavigationSide::OnCreated()
{
    Offer<INavigationSide>(this);
    InboundCommands::Fill("teleport",
                          [](const Inbound& in) { Navigation::TeleportCommand(in.record.v); });
}

void NavigationSide::OnDestroyed()
{
    TakeBack<INavigationSide>(this);
}

std::optional<std::pair<Vector3, Quaternion>> NavigationSide::TeleportDestination() const
{
    const auto place = SceneLoader::Get<Teleporter>()->GetDestinationPosRot();
    return place ? std::optional(std::pair(place->position, place->rotation)) : std::nullopt;
}

void NavigationSide::ClearAllTeleports()
{
    TeleportingBase::ClearAllTeleports();
}
INavigationSide::Teleports NavigationSide::TeleportsSinceLastClear() const
{
    return TeleportingBase::got_any_teleports_since_last_clear();
}
void NavigationSide::SetTeleportsSinceLastClear(Teleports marker)
{
    TeleportingBase::got_any_teleports_since_last_clear() = marker;
}

void NavigationSide::TeleportTo(const Model::Scene& scene)
{
    Navigation::TeleportCommand(scene);
}

void NavigationSide::TeleportOutOfWarehouse(float fadeout_time)
{
    auto out = std::make_shared<TeleportingOutOfWarehouse>();
    out->fadeout_time = fadeout_time;
    out->Start();
}
void NavigationSide::TeleportOutOfWarehouseNow()
{
    Navigation::TeleportOutOfWarehouseNow();
}

void NavigationSide::TeleportRegular(Vector3 position, float yaw, float scale)
{
    auto there = std::make_shared<TeleportingRegular>();
    there->destination_position = position;
    there->destination_position_is_global_model_position = true;
    there->look_angle_degrees = yaw;
    there->destination_scale = scale;
    there->disable_rally_to_me_auto_now = true;
    there->Start();
}

void NavigationSide::TeleportBackToWarehouse()
{
    auto back = std::make_shared<TeleportingBackToWarehouse>();
    back->fadeout_time = 0;
    back->telep_back = false;
    back->Start();
}

std::function<void()> NavigationSide::WayBack() const
{
    auto back = std::make_shared<TeleportingBack>(*SceneLoader::Get<Model>());
    if (back->saved_tableau == TableauChanger::Warehouse)
        back->fadeout_time = 0; // the room stays
    return [back] { back->Start(); };
}

void NavigationSide::TiltOrUntiltModel(Vector3 center)
{
    ScalerRotater::TiltOrUntiltModel(center);
}
bool NavigationSide::ModelIsStraightUp() const
{
    return ScalerRotater::ModelIsStraightUp();
}
bool NavigationSide::AnyGripButtonPressed() const
{
    return SceneLoader::Get<ScalerRotater>()->AnyGripButtonPressed();
}
