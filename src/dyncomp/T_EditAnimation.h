#pragma once
// Gives a group a simple animation, or changes it: the hand shows the movement. First it chooses:
// a point on one of three rings about the group's origin turns it about that axis, any other point
// moves it along an axis. Then the group follows the hand, and the desktop stores what it was
// shown.
//
// The menu of T_Animation starts it; no icon of the toolbox does. Main thread.

#include "tools/overlays/CircularRuler.h"
#include "tools/snapping/SnappingTool.h"

class T_Animation;

class T_EditAnimation : public SnappingTool {
public:
    using Group = std::shared_ptr<GroupGeometry>;

    // ── Set in the template ──
    engine::Ref<O_Pointer> movePointer, rotatePointer; // the latter looks towards the centre
    engine::Ref<engine::Material> groupAnimMat;        // the outline of what moves
    engine::Ref<engine::MeshHolder> groupAnimMeshPrefab;

    void StartEditingAnimation(T_Animation& t_animation, const Group& animate_ggeom);

    void HandleDrag(Controller& follow_ctrl, engine::Ref<Controller> other_ctrl) override;
    bool ContinueDragAfterAccept(Controller& follow_ctrl,
                                 engine::Ref<Controller> other_ctrl) override;
    void HandleAccept() override;
    void HandleCancel() override;
    void DeactivateLocalSelection() override;
    std::vector<PopupMenuItem> ToolMenuCommands(Controller& ctrl) override;

private:
    static constexpr int MIRRORED = -1;
    struct Edit {
        engine::Ref<T_Animation> t_animation;
        Group ggeom;
        Vector3d center; // the group's origin
        Quaterniond rot; // of the group around it: along its axes the group moves
        std::array<CircularRuler::RulerOrientation, 3> rulers; // by the axis about which they turn
        int tilted = 0;      // bit i: it already lies askew to axis i, and can't turn about it
        InputPointRef start; // follows the hand until the first click

        // ── What the hand has chosen ──
        bool dragging = false;
        int rings = 0; // bit i: it is on the ring of axis i; 0: it moves the group
        int direction = 0;
        bool near_start = true; // the direction may still change

        double angle = 0, start_angle = 0; // degrees
        TypedLength length;
        bool backwards = false;
        bool refused = false; // it can't turn that way

        engine::Ref<engine::SceneObject> copy; // of the group; none: too much, or not yet
        engine::Bounds bounds;                 // in the group's own coordinates

        Vector3d InParent(const Vector3d& way) const { return Quaterniond::Inverse(rot) * way; }
        Vector3d InModel(int axis, double length) const
        {
            return rot * (Vector3d::FromAxis(axis) * length);
        }
        double AngleOf(const Vector3d& point) const; // about the direction, as the hand sees it
    };

    // ── Choosing ──
    void HandleWaitAxis(Controller& follow_ctrl, engine::Ref<Controller> other_ctrl);
    Subspace FindRings(const Vector3d& point); // the planes of those at that point; or none
    void DrawChoice(Controller& ctrl, const Vector3d& point) const;
    void DrawRuler(int axis, bool chosen) const;

    // ── Showing the movement; both give the group's pose in the model ──
    Matrix4x4d Rotate(Controller& follow_ctrl, engine::Ref<Controller> other_ctrl);
    Matrix4x4d Move(Controller& follow_ctrl, engine::Ref<Controller> other_ctrl);
    void FollowAngle(Controller& ctrl, const Vector3d& point);
    void DrawAngle(const Vector3d& point) const;
    void DrawMove(Controller& ctrl, const Vector3d& point, const Vector3d& way) const;
    Matrix4x4d Turned(double degrees) const;
    void DrawPreview(const Matrix4x4d& pose) const;

    void SuggestFixRotation() const;

    PerUse<Edit> edit{*this};
};
BOOST_DESCRIBE_STRUCT(T_EditAnimation, (ToolBase),
                      (movePointer, rotatePointer, groupAnimMat, groupAnimMeshPrefab))
