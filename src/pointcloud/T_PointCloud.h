#pragma once
// Clears points of the cloud away: the hand draws a box from corner to corner, and what lies inside
// no longer shows. The menu turns it round, or shows everything again. The desktop's cloud stays as
// it is, so there is nothing to undo.

#include "tools/snapping/SnappingTool.h"

class ComputeBufMeshConfiguration;

class T_PointCloud : public SnappingTool {
public:
    // ── Set in the template ──
    engine::Ref<O_Pointer> pcldRemovePointer; // while a box is drawn
    engine::Ref<engine::Material> boundingBoxMaterial;

    bool HandleHover(Controller& controller) override;
    void HandleDrag(Controller& follow_ctrl, engine::Ref<Controller> other_ctrl) override;
    void HandleAccept() override;
    std::vector<PopupMenuItem> ToolMenuCommands(Controller& ctrl) override;

private:
    static engine::Quaternion GetCurrentRot(); // along the model's axes
    NotAlignedBounds GetCurrentBounds() const;

    Vector3d corner1, corner2; // in the model, which is where the cloud's points are, too
};
BOOST_DESCRIBE_STRUCT(T_PointCloud, (ToolBase), (pcldRemovePointer, boundingBoxMaterial))
