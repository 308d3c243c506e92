#pragma once
// Carries geometry as if the hand held it: it goes and turns along. The other hand turns or scales
// it, a single group can be set down flush on what lies near it, or be dropped.

#include "tools/snapping/ISectionPlane.h"
#include "tools/snapping/SnappingTool.h"
#include "tools/transform/FlushFaces.h"
#include "tools/transform/FreeFaller.h"
#include "tools/transform/MovedGeometry.h"
#include "tools/transform/MovedGroups.h"

class T_MoveFreehand : public SnappingTool {
public:
    // ── Set in the template ──
    engine::Ref<O_Pointer> copyIcon; // in place of the tool's own pointer
    engine::Ref<engine::Material> moveMat, copyMat, blackMat;
    engine::Ref<engine::Material> outlineSnappingMat; // where a group lies on a face
    engine::Ref<engine::Material> rotScaleThinMat;    // the way that it was turned
    engine::Ref<engine::MeshHolder> groupsMoveMeshPrefab, groupsCopyMeshPrefab;
    engine::Ref<O_Pointer> rotateIcon, rotateAnimIcon; // at the other hand: it could turn, it turns

    // Preference "unity_freehand_rescale"; unless it is 0 or less, the other hand also scales.
    static bool RescaleAllowed();
    void SetRescaleAllowed(bool allowed);

    void InitializeTool() override;
    bool HandleHover(Controller& ctrl) override;
    void HandleDrag(Controller& follow_ctrl, engine::Ref<Controller> other_ctrl) override;
    void HandleAccept() override;
    bool ContinueDragAfterAccept(Controller& follow_ctrl,
                                 engine::Ref<Controller> other_ctrl) override;
    void HandleCancel() override;
    void MoveScrollWheel(Controller& ctrl, bool up) override;
    void SwitchToToolOnController(Controller& ctrl) override;
    std::string GetStatToolName() const override;
    std::vector<PopupMenuItem> ToolMenuCommands(Controller& ctrl) override;

private:
    enum class EAskForFreefall { No, StraightDown, FollowCtrlMovement };
    enum class RotStep {
        No,
        PressedDownNoMove,
        PressedDownMoving,
        ReleasedMoving,
        PressedToFinish
    };

    struct Carried {
        MovedGeometry moved;
        MovedGroups groups;
        std::shared_ptr<SectionPlanePick> section_plane; // then nothing else moves
        bool keep_selected = false;

        Vector3d held;                    // the point in the hand, at its old place
        engine::Quaternion hand_rotation; // at which nothing is turned
        engine::Quaternion rotation{1, 0, 0, 0};
        float scale = 1;
        engine::Matrix4x4 matrix{1}; // from the old place to the one of now

        RotStep turn = RotStep::No;               // by the other hand
        engine::Vector3 turn_from{0}, turn_to{0}; // from the held point to that hand
        engine::Quaternion turn_start{1, 0, 0, 0};
        float turn_start_scale = 1;

        FlushFaces flush;
        EAskForFreefall ask_for_freefall = EAskForFreefall::No;
        engine::Ref<FreeFaller> faller;

        std::optional<Vector3d> last_copy; // its held point; none: the first one isn't placed yet
        RecordList picks;                  // of the first copy

        bool CouldFreeFall() const { return moved.parts.empty() && moved.groups.size() == 1; }
        Vector3d HeldPoint() const; // where it is now
        bool IsAtLastCopy() const;  // one more there would hide it
    };

    static bool CouldRunFreeFall(); // with what is selected
    bool StartMovement(Controller& ctrl, const Pick& closest);
    void HandOverVertex(Controller& ctrl, const Pick& vertex);
    void ShowWhatIsTaken();
    void UpdateTextOnControllers();
    void SwapMoveCopy(bool to_copy);
    void AskForFreefallNow(Controller& ctrl, bool dynamic);

    void ComputeFreehandMatrix(Controller& ctrl);
    void OfferTurn(Controller& ctrl, Controller& other);
    void TurnByOtherHand(Controller& ctrl, Controller& other);
    void EndTurn(Controller& ctrl);
    void DrawTurn(const engine::Vector3& centre);
    void DrawMoved();
    bool StartFreefalling(Controller& ctrl);
    void WatchFall(Controller& follow_ctrl, engine::Ref<Controller> other_ctrl);
    void Catch(Controller& ctrl);
    engine::Ref<ExecuteOp> ExecuteMove(bool after_fall);
    engine::Ref<O_Pointer> Pointer() const { return copy ? copyIcon : GetToolPrefab(); }

    PerUse<Carried> carried{*this};
    bool copy = false, lock_vertical = false;
};
BOOST_DESCRIBE_STRUCT(T_MoveFreehand, (ToolBase),
                      (copyIcon, moveMat, copyMat, blackMat, outlineSnappingMat, rotScaleThinMat,
                       groupsMoveMeshPrefab, groupsCopyMeshPrefab, rotateIcon, rotateAnimIcon))
