#pragma once
// Moves, turns and skews the texture on one side of a face, by three pins at corners of one tile.
// The paint bucket's menu starts it; a press away from all pins ends it and sends one edit.
//
// It has no icon in the toolbox, so the bucket keeps it.

#include "render/SourceUV.h"
#include "tools/snapping/SnappingTool.h"

class T_EditUV : public SnappingTool {
public:
    using Mat = engine::Ref<engine::Material>;
    enum class Handle { Origin, Rotate, Shear, Initial, NotActive }; // Initial: follows the laser

    // ── Set in the template ──
    Mat applyMat, editUVMat, editingUVMat; // the laser, the border of the tile, the face when sent
    Mat blackMaterial;                     // the border of the face
    Mat templateOpaqueMat, templateTransparentMat; // of the previews; they get the texture
    engine::Ref<O_Pointer> pinOrigin, pinRotate, pinShear, nullPtrPrefab;

    // False: that side has no texture that could be moved.
    bool StartPickingUVs(Controller& ctrl, const engine::Ray& ray,
                         const std::shared_ptr<FaceDefinition>& face, bool on_front);

    bool EnableMenuButton() override { return false; }
    bool DragClickBothControllers() override { return true; }
    bool AlwaysStopAfterTriggerRelease() override { return true; }
    void HandleDrag(Controller& follow_ctrl, engine::Ref<Controller> other_ctrl) override;
    bool ContinueDragAfterAccept(Controller& follow_ctrl,
                                 engine::Ref<Controller> other_ctrl) override;

private:
    struct Tile { // the corner of one repeat, and its two sides
        Vector3d p0, p01, p02;
        bool operator==(const Tile&) const = default;
        bool HasArea() const;
        Vector3d Corner(Handle pin) const;
    };
    struct Positioning {
        std::shared_ptr<FaceDefinition> face;
        int face_id = 0; // as it was at the start: an update may take it away
        bool on_front = true, laser_hits = true;
        std::shared_ptr<Materials::SourceUV> source;
        engine::Owned<engine::Material> opaque, transparent;
        Tile tile, laid, grabbed; // now; as it was; when the pin was taken
        Handle handle = Handle::Initial;
        engine::Ref<Controller> hand; // that holds a pin, or is at one
        Vector3d pin_from_hand;
    };
    bool FollowLaser(Positioning& at, const engine::Ray& ray) const;
    void FindPin(Positioning& at, const std::vector<engine::Ref<Controller>>& hands) const;
    void MovePin(Positioning& at) const;
    void Draw(const Positioning& at) const;
    void Send(const Positioning& at) const;

    PerUse<Positioning> use{*this};
};
BOOST_DESCRIBE_STRUCT(T_EditUV, (ToolBase),
                      (applyMat, editUVMat, editingUVMat, blackMaterial, templateOpaqueMat,
                       templateTransparentMat, pinOrigin, pinRotate, pinShear, nullPtrPrefab))
