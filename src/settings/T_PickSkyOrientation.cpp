#include "settings/T_PickSkyOrientation.h"

#include "core/SceneLoader.h"
#include "engine/scene/Template.h"
#include "model/Model.h"

using namespace engine;

ENGINE_COMPONENT(T_PickSkyOrientation)

SkyboxPicker::Orientation T_PickSkyOrientation::GetSkyboxPosition(Vector3 forward)
{
    const Vector3 angles = EulerDegrees(Look(forward));
    return {angles.y, angles.x < 180 ? -angles.x : 360 - angles.x};
}

// On the floor of the world: squares near the person, and lines to the horizon.
void T_PickSkyOrientation::DrawGround() const
{
    constexpr float SQUARE = 3, HORIZON = 5000; // metres
    constexpr int SQUARES = 5;                  // to each side
    const Transform& root = *model().transform;
    auto lines = ManyLines(groundLineMat);
    auto add = [&](float x1, float z1, float x2, float z2) {
        lines->Add(root.PointToLocal({x1, 0, z1}), root.PointToLocal({x2, 0, z2}));
    };
    for (int i = -SQUARES; i <= SQUARES; ++i) {
        const float side = float(i) * SQUARE, end = i == 0 ? HORIZON : SQUARES * SQUARE;
        add(-end, side, end, side);
        add(side, -end, side, end);
    }
    for (float side : {-HORIZON, HORIZON}) {
        add(-HORIZON, side, HORIZON, side);
        add(side, -HORIZON, side, HORIZON);
    }
}

void T_PickSkyOrientation::HandleDrag(Controller& follow_ctrl, Ref<Controller>)
{
    constexpr double RAY_LENGTH = 5000; // metres in the model
    DrawGround();
    const Vector3d hand = GetPos(follow_ctrl);
    const Vector3 direction = GetRot(follow_ctrl) * Vector3(0, 0, 1);
    const bool held = StillPressingDown(follow_ctrl);
    OverlayEdge(hand, hand + Vector3d(direction) * RAY_LENGTH, held ? dragLineMat : hoverLineMat,
                {.thickness = THICK_LINE});
    if (!held) {
        CustomHint(follow_ctrl, {.touchpad_hint = "done"});
        if (std::exchange(grab, {}))
            SceneLoader::OneShotEvent(SkyboxPicker::SaveInRegistry);
        return;
    }
    const auto at = GetSkyboxPosition(model().transform->VectorToWorld(direction));
    if (!grab) {
        grab = Grab{SkyboxPicker::GetCustomSkyboxOrientation(false), at};
        return;
    }
    const auto& [sky, click] = *grab;
    SkyboxPicker::SetCustomSkyboxOrientation(sky.yaw + at.yaw - click.yaw,
                                             sky.pitch + at.pitch - click.pitch);
}

void T_PickSkyOrientation::HandleCancel()
{
    if (grab)
        SkyboxPicker::SetCustomSkyboxOrientation(grab->initial_position.yaw,
                                                 grab->initial_position.pitch);
    grab.reset();
    if (const auto bring_back = std::exchange(reenable, {}))
        bring_back();
}
