#pragma once
// Moves and copies. A hand takes a corner, an edge, a face, a group or the whole selection and
// carries it along; the wheel makes copies of it, up to a hundred, and the other hand turns or
// scales it meanwhile.

#include "tools/snapping/ISectionPlane.h"
#include "tools/snapping/SnappingTool.h"
#include "tools/transform/Copies.h"
#include "tools/transform/GroupCorners.h"
#include "tools/transform/OtherHandTurn.h"

class T_Move : public SnappingTool {
public:
    // ── Set in the template ──
    engine::Ref<engine::Material> moveMat, copyMat, blackMat; // what moves, copies, outlines
    engine::Ref<engine::MeshHolder> groupsMoveMeshPrefab, groupsCopyMeshPrefab;
    engine::Ref<O_Pointer> copyIcon; // in place of the tool's own pointer
    engine::Ref<engine::Material> rotScaleHintMat, rotScaleThinMat, rotScaleThickMat;
    engine::Ref<O_Pointer> rotateIcon, scaleIcon;

    // For a tool that can't move a corner itself. True: start using this one with that hand.
    bool StartMovementOfSingleVertex(const Pick& vertex);

    void InitializeTool() override;
    bool HandleHover(Controller& ctrl) override;
    void HandleDrag(Controller& follow_ctrl, engine::Ref<Controller> other_ctrl) override;
    void HandleAccept() override;
    void HandleCancel() override;
    void MoveScrollWheel(Controller& ctrl, bool up) override;
    void SwitchToToolOnController(Controller& ctrl) override;
    bool DragClickBothControllers() override;
    std::string GetStatToolName() const override;
    std::vector<PopupMenuItem> ToolMenuCommands(Controller& ctrl) override;

private:
    struct Movement {
        Vector3d from; // where the hand took it
        InputPointRef guide;
        IgnoreSnapsRef ignore_snaps;
        bool keep_selected = false, can_copy = false;
        std::shared_ptr<SectionPlanePick> section_plane; // then nothing else moves

        MovedGeometry moved, copied; // both found at the press; one of them shows
        MovedGroups groups;          // the same for both
        Subspace flat;               // in which faces stay flat that move in part; none: anywhere
        std::optional<GroupCorners> corners; // of a group that moves alone

        Copies copies;
        TypedLength length;
        OtherHandTurn turn;
        bool over_label = false; // the other hand is at the distance
        int held_corners = 0;

        const MovedGeometry& Shown() const { return copies ? copied : moved; }
        Subspace Restriction() const { return copies ? nullptr : flat; }
        bool CanTurn() const { return can_copy && !Restriction() && std::abs(copies.number) <= 1; }
    };

    static bool CanEverCopy(const Select& closest, bool selected);
    bool StartMovement(const Pick& closest, bool selected, bool as_copy);
    void ShowWhatIsTaken();
    void ChangeNCopies(int copies);
    void UpdateTextOnControllers(bool cannot_copy);

    Pick FindOther(engine::Ref<Controller> other_ctrl, Pick& closest);
    void Snap(Pick& closest, Controller& follow_ctrl);
    void DrawCopies(const Vector3d& pointed);
    void DrawFaces(const MovedBrushes& brushes, const Matrix4x4d& place) const;
    void DrawOutlines(const MovedBrushes& brushes, const Matrix4x4d& place,
                      const Vector3d& pointed) const;
    void DrawHeldCorners() const;
    std::string DistanceText(double distance) const;

    PerUse<Movement> movement{*this};
    bool default_will_be_copy = false; // the next one starts as the last one ended
};
BOOST_DESCRIBE_STRUCT(T_Move, (ToolBase),
                      (moveMat, copyMat, blackMat, groupsMoveMeshPrefab, groupsCopyMeshPrefab,
                       copyIcon, rotScaleHintMat, rotScaleThinMat, rotScaleThickMat, rotateIcon,
                       scaleIcon))
