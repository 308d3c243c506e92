/*
 * A tool that hides the cloud's points in a box drawn by hand. HandleHover notes the first corner
 * on a press, HandleDrag moves the second, and HandleAccept passes the box between them to the
 * cloud's configuration. That is looked up afresh each time, because the cloud can go at any
 * moment.
 */
#include "pointcloud/T_PointCloud.h"

#include "core/SceneLoader.h"
#include "model/Model.h"
#include "pointcloud/PointCloudStarter.h"

using namespace engine;

ENGINE_COMPONENT(T_PointCloud)

namespace {
Ref<ComputeBufMeshConfiguration> Config() // none: no cloud shows
{
    return SceneLoader::Get<PointCloudStarter>()->mesh_config();
}

// Of a menu that may still be open when the cloud has gone.
PopupMenuItem::Action Act(void (ComputeBufMeshConfiguration::*change)())
{
    // Tested twice: now, for whether the item has an action, and again when it is chosen.
    return PopupMenuItem::ActionIf(bool(Config()), [change] {
        if (auto config = Config())
            ((*config).*change)();
    });
}
} // namespace

bool T_PointCloud::HandleHover(Controller& controller)
{
    const Vector3d tip = GetPos(controller);
    if (!Config()) {
        OverlayPointer(tip, GetRot(controller), SelectionAssets::Current().cantUseToolPrefab);
        CustomHint(controller, "no point cloud loaded");
        return false;
    }
    OverlayPointer(tip, GetCurrentRot(), GetToolPrefab());
    CustomHint(controller, "hide points from cloud");
    if (!PressDown(controller))
        return false;
    // Both corners start at the tip, so the box has no size until the hand moves.
    corner1 = corner2 = tip;
    return true;
}

void T_PointCloud::HandleDrag(Controller& follow_ctrl, Ref<Controller>)
{
    corner2 = GetPos(follow_ctrl);
    OverlayPointer(corner2, GetCurrentRot(), pcldRemovePointer);
    OverlayBox(GetCurrentBounds(), boundingBoxMaterial, {.edges = false});
}

void T_PointCloud::HandleAccept()
{
    if (auto config = Config())
        config->HidePointsInBounds(GetCurrentBounds());
}

std::vector<PopupMenuItem> T_PointCloud::ToolMenuCommands(Controller&)
{
    const auto config = Config();
    return {{"invert points",
             PopupMenuItem::CheckedIf(config && !config->PointsAreVisibleByDefault()),
             Act(&ComputeBufMeshConfiguration::InvertAllPoints)},
            {"show all points", Act(&ComputeBufMeshConfiguration::ShowAllPoints)}};
}

Quaternion T_PointCloud::GetCurrentRot()
{
    return Look(Vector3(model().ReferentialToVector(Vector3d::forward)),
                Vector3(model().ReferentialToVector(Vector3d::up)));
}

// The centre and three half edges along the referential's axes. The half diagonal is turned into
// those axes, split by component, and each part is turned back. Where the axes agree, corners (0,
// 0, 0) and (4, 2, 6) give centre (2, 1, 3) and half edges of 2, 1 and 3.
NotAlignedBounds T_PointCloud::GetCurrentBounds() const
{
    const Vector3d half = model().VectorToReferential((corner2 - corner1) / 2);
    auto axis = [](double x, double y, double z) {
        return Vector3(model().ReferentialToVector({x, y, z}));
    };
    return {Vector3((corner1 + corner2) / 2), axis(half.x, 0, 0), axis(0, half.y, 0),
            axis(0, 0, half.z)};
}
