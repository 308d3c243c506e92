#include "settings/T_PickSunDirection.h"

#include "core/CheckFinite.h"
#include "core/Offered.h"
#include "core/Options.h"
#include "engine/scene/Template.h"
#include "model/DisplayOptions.h"
#include "wire/KApplyGeometry.h"

using namespace engine;

ENGINE_COMPONENT(T_PickSunDirection)
ENGINE_COMPONENT(SharedSun)

void T_PickSunDirection::Setup(Quaternion original_sun_direction)
{
    pointing.Begin({.saved_original_sun_direction = original_sun_direction});
}

void T_PickSunDirection::HandleDrag(Controller& follow_ctrl, Ref<Controller>)
{
    constexpr double LINE_LENGTH = 500; // metres in the model
    const Vector3d hand = GetPos(follow_ctrl);
    const Quaternion rotation = GetRot(follow_ctrl);
    const Vector3 direction = rotation * Vector3(0, 0, 1);
    const bool up = direction.y > 0;
    OverlayEdge(hand, hand + Vector3d(direction) * LINE_LENGTH,
                up ? reverseLineMat : forwardLineMat, {.thickness = THICK_LINE});
    OverlayDrawing::OverlayPointer(hand, rotation, up ? lightIncoming : lightOutgoing);
    pointing->new_model_local_direction = up ? -direction : direction;
    ChangeSunDirection(pointing->new_model_local_direction);
}

void T_PickSunDirection::ChangeSunDirection(Vector3 model_local_direction)
{
    if (!CheckFinite::IsFinite(model_local_direction) || model_local_direction == Vector3(0))
        return;
    Quaternion sun = Look(model_local_direction);
    if (!GetOptionSunTurnsWithModel())
        sun = model().transform->Rotation() * sun;
    DisplayOptions::SetupSunDirectionManual(sun);
    model().SetShadowInfo();
}

void T_PickSunDirection::HandleAccept()
{
    if (auto cloud = Offered<ICloudSide>())
        cloud->UpdateSharedData(
            "sun_direction", KApplyGeometry::Vec3a(Vector3d(pointing->new_model_local_direction)));
}

void T_PickSunDirection::HandleCancel()
{
    if (!pointing)
        return;
    DisplayOptions::SetupSunDirectionManual(pointing->saved_original_sun_direction);
    model().SetShadowInfo();
}

// ── Of others in the session ──

bool T_PickSunDirection::SetSharedSunDirection(const std::vector<double>& parameters)
{
    if (GetCurrentlyUsedTool().As<T_PickSunDirection>())
        return true;
    if (parameters.size() >= 3)
        ChangeSunDirection(Vector3(QCommand::Vec3d(parameters)));
    return false;
}

void SharedSun::OnCreated()
{
    Offer<ISharedSun>(this);
}
void SharedSun::OnDestroyed()
{
    TakeBack<ISharedSun>(this);
}
