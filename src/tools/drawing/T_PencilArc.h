#pragma once
// The arc tool: the start, the end, then the bulge. One hand gives them one after the other; or the
// other hand sets the bulge while the first still moves the end. An arc snaps to what it touches
// at its ends, so that it goes on smoothly.

#include "tools/drawing/DrawingTool.h"

class T_PencilArc : public DrawingTool {
public:
    static constexpr int NSIDES_MIN = 2, NSIDES_MAX = 60;

    // ── Set in the template ──
    engine::Ref<engine::Material> newArcMat, newArcTangentMat; // the arc; one that is tangent
    engine::Ref<engine::Material> tangentEdgeMat, tangentFaceMat, middleLineMat;
    engine::Ref<O_Pointer> pencilArcStart, pencilArcEnd, pencilArcMiddle;
    int nsides = 12;

    void InitializeTool() override;
    bool HandleHover(Controller& ctrl) override;
    void HandleDrag(Controller& follow_ctrl, engine::Ref<Controller> other_ctrl) override;
    void HandleAccept() override;
    bool ContinueDragAfterAccept(Controller& follow_ctrl,
                                 engine::Ref<Controller> other_ctrl) override;
    void MoveScrollWheel(Controller& ctrl, bool up) override
    {
        SetSegments(nsides + (up ? 1 : -1));
    }
    bool DragClickBothControllers() override { return arc && arc->two_hands == TwoHands::Yes; }
    std::vector<PopupMenuItem> ToolMenuCommands(Controller& ctrl) override;

private:
    enum class TwoHands { No, Starting, Yes }; // Starting: the second trigger is still held

    // What passes through an end of the arc, and may be tangent to it.
    struct Touched {
        std::vector<SymEdge> edges;
        std::vector<std::shared_ptr<FaceGeometry>> faces;
        std::vector<Vector3d> normals; // of the faces
        void Read(Select& pick, const Geometry::BVHAccess& access);
    };
    struct Curve {
        Vector3d center, towards_chord; // a unit vector, from the bulge
        double radius = 0, half_angle = 0;
    };
    struct NewArc {
        Vector3d start, end, middle;
        TypedLength chord, bulge;
        std::vector<Vector3d> line;  // as last drawn
        std::optional<Curve> curve;  // none: it is straight
        bool has_bulge = false;      // a hand shows it
        Vector3d bulge_point;        // what that hand is at
        bool has_bulge_line = false; // from the chord; the alignment has drawn it
        bool tangent_at_start = false, tangent_at_end = false;
        TwoHands two_hands = TwoHands::No;
        Pick end_pick;
        Touched at_start, at_end;
        InputPointRef guide, middle_guide;
        IgnoreSnapsRef ignore_snaps;

        Vector3d ChordMiddle() const { return (start + end) / 2; }
        bool HoldChord(); // to the typed length; false: it has no direction yet
    };
    void DragEnd(Controller& hand);
    void DragMiddle(Controller& hand);
    void DrawCurve(engine::Ref<Controller> end_hand, Controller& bulge_hand);
    void SnapToTangents(Curve& curve, engine::Ref<Controller> end_hand, Controller& bulge_hand);
    bool IsTangent(const Touched& touched, const Vector3d& point, const Curve& curve,
                   Subspace& centers) const;
    void WatchSecondTrigger(engine::Ref<Controller> other_ctrl, engine::Ref<O_TextHint> label);
    void SetSegments(int number);
    void ShowSegments();

    PerUse<NewArc> arc{*this};
};
BOOST_DESCRIBE_STRUCT(T_PencilArc, (ToolBase),
                      (newArcMat, newArcTangentMat, tangentEdgeMat, tangentFaceMat, middleLineMat,
                       pencilArcStart, pencilArcEnd, pencilArcMiddle, nsides))
