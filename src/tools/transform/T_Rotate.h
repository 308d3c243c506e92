#pragma once
// Turns things, or copies them in a ring. The first press takes what is selected or pointed at, and
// the centre; the hand then points out where the turn begins, and at last turns from there on a
// protractor. Up to a hundred copies follow each other by that angle, or divide it.

#include "tools/overlays/CircularRuler.h"
#include "tools/snapping/ISectionPlane.h"
#include "tools/snapping/SnappingTool.h"
#include "tools/transform/Copies.h"

class T_Rotate : public SnappingTool {
public:
    // ── Set in the template ──
    engine::Ref<engine::Material> moveMat, copyMat, blackMat; // what turns, copies, outlines
    engine::Ref<engine::Material> newEdgeMat;                 // where a typed angle leads
    engine::Ref<engine::MeshHolder> groupsMoveMeshPrefab, groupsCopyMeshPrefab;
    engine::Ref<O_Pointer> copyIcon; // in place of the tool's own pointer
    // Where the turn begins: the hand is away from the centre, or still there.
    engine::Ref<O_Pointer> rotate2Prefab, rotate2CopyPrefab, rotate2DisabledPrefab;

    void InitializeTool() override;
    bool HandleHover(Controller& ctrl) override;
    void HandleDrag(Controller& follow_ctrl, engine::Ref<Controller> other_ctrl) override;
    void HandleAccept() override;
    bool ContinueDragAfterAccept(Controller& follow_ctrl,
                                 engine::Ref<Controller> other_ctrl) override;
    void HandleCancel() override;
    void MoveScrollWheel(Controller& ctrl, bool up) override;
    void SwitchToToolOnController(Controller& ctrl) override;
    bool DragClickBothControllers() override;
    std::string GetStatToolName() const override;
    std::vector<PopupMenuItem> ToolMenuCommands(Controller& ctrl) override;

private:
    struct Rotation {
        Pick start; // at the centre
        Vector3d center;
        engine::Vector3 hand; // in the world, when it pressed
        InputPointRef guide;
        IgnoreSnapsRef ignore_snaps;
        bool keep_selected = false;
        std::shared_ptr<SectionPlanePick> section_plane; // then nothing else turns
        MovedGeometry moved;
        MovedGroups groups;
        Copies copies;

        Vector3d beginning;             // from the centre to where the turn begins; zero: not known
        bool beginning_is_good = false; // a choice in the menu says so

        std::vector<CircularRuler::PlaneRef> planes; // to turn in; none: nothing turns yet
        CircularRuler::PlaneRef plane;
        bool plane_locked = false;
        TypedLength angle;    // degrees
        double last_turn = 0; // degrees, of all steps together
        double last_tick = 0; // the hand has felt it

        bool Turns() const { return !planes.empty(); }
        bool CanCopy() const { return !section_plane; }
    };
    struct Reading {      // of the protractor
        double angle = 0; // degrees
        Vector3d point;   // where it is read
        bool in_steps = false;
    };

    bool StartRotation(const Controller& ctrl, const Pick& closest, bool selected, bool as_copy);
    void PointOutBeginning(Controller& ctrl);
    bool IsStillAtCenter(const Controller& ctrl, const Select& closest) const;
    std::vector<CircularRuler::PlaneRef> FindPlanes() const;
    bool BeginTurning();
    void Turn(Controller& ctrl, engine::Ref<Controller> other_ctrl);
    bool FindPlane(Select& closest, Controller& ctrl);
    Reading ReadAngle(const CircularRuler::RulerOrientation& ruler, Pick& closest,
                      const Vector3d& pointed, double steps_within, Controller& ctrl) const;
    double ReadTypedAngle(const CircularRuler::RulerOrientation& ruler, const Vector3d& pointed,
                          double radius) const;
    void ChangeNCopies(int copies);
    void ShowWhatTurns();
    void UpdateTextOnControllers();
    void DrawPointed(const Pick& closest, const Reading& reading, double radius) const;

    PerUse<Rotation> rotation{*this};
    bool default_will_be_copy = false; // the next one starts as the last one ended
};
BOOST_DESCRIBE_STRUCT(T_Rotate, (ToolBase),
                      (moveMat, copyMat, blackMat, newEdgeMat, groupsMoveMeshPrefab,
                       groupsCopyMeshPrefab, copyIcon, rotate2Prefab, rotate2CopyPrefab,
                       rotate2DisabledPrefab))
