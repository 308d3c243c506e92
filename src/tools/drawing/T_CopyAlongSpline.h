#pragma once
// Copies a group along a path, or lays a tube along it. Selected edges are the path; without any,
// clicks put it together from whole chains of edges. Then a click on a group begins the copies, and
// one anywhere else a tube that reaches as far as the hand.

#include <deque>

#include "tools/drawing/CopiesAlongPath.h"
#include "tools/drawing/DrawingTool.h"
#include "tools/drawing/HoveredPath.h"
#include "tools/drawing/Tube.h"

class T_CopyAlongSpline : public DrawingTool {
public:
    using RotationMode = CopiesAlongPath::RotationMode;

    // ── Set in the template ──
    int maximumNumberOfCopies = 100;
    engine::Ref<engine::Material> greenEdgesMat;   // copies and tubes
    engine::Ref<engine::Material> futureRadiusMat; // the spacing, the radius
    engine::Ref<engine::Material> greenMat;        // before the press
    engine::Ref<O_Pointer> circlePointer;          // across the tube

    static RotationMode GetRotationMode();
    static void SetRotationMode(int mode);

    void InitializeTool() override;
    bool HandleHover(Controller& ctrl) override;
    void HandleDrag(Controller& follow_ctrl, engine::Ref<Controller> other_ctrl) override;
    void HandleAccept() override;
    void HandleCancel() override { ForgetPath(); }
    void HandleClickToolBoxButton() override { ForgetPath(); }
    void DeactivateLocalSelection() override { ForgetPath(); }
    bool AlwaysStopAfterTriggerRelease() override { return bool(edge_click); }
    std::vector<PopupMenuItem> ToolMenuCommands(Controller& ctrl) override;

private:
    using Edges = HoveredPath::Edges;

    // ── The path ──
    void FollowSelection();
    void SetPath(EdgePath::Edges edges);
    void ForgetPath();
    void ShowPath(const EdgePath::Edges& except = {}) const;
    std::vector<Vector3d> ChoosePath(const Vector3d& from);
    bool HoverOverEdge(Controller& ctrl, const Pick& closest, const SymEdge& edge);

    // ── Copies ──
    struct Copies {
        CopiesAlongPath along;
        double least_spacing = 0;
        // Of the group, as it was at the press:
        int group_id = 0;
        NotAlignedBounds box;
        bool moves_to_start = false;    // takes the place of the first copy
        std::vector<Matrix4x4d> places; // from the group to each copy
    };
    bool HoverOverGroup(Controller& ctrl, const Pick& closest, const Selection::SelectGroup& group);
    bool StartCopies(const Selection::SelectGroup& group);
    void DragCopies(const Controller& follow_ctrl);
    void AcceptCopies() const;
    void DrawCopies() const;

    // ── A tube ──
    struct NewTube {
        Tube tube;
        SymEdge nearest_edge; // from which the radius is measured
        InputPointRef guide;
        TypedLength radius;
    };
    bool HoverForTube(Controller& ctrl, const Pick& closest, const SymEdge& nearest_edge);
    bool StartTube(const Vector3d& point, const SymEdge& nearest_edge);
    void DragTube(Controller& follow_ctrl, engine::Ref<Controller> other_ctrl);
    void AcceptTube() const;
    void DrawTube() const;

    Edges path = std::make_shared<EdgePath::Edges>();
    bool path_is_selection = false;
    IdentityToken selection_version; // that the path knows of
    std::deque<HoveredPath> hovered; // by hand
    int tube_n_sides = 24;

    struct EdgeClick {};
    PerUse<EdgeClick> edge_click{*this};
    PerUse<Copies> copies{*this};
    PerUse<NewTube> tube{*this};
};
BOOST_DESCRIBE_STRUCT(T_CopyAlongSpline, (ToolBase),
                      (maximumNumberOfCopies, greenEdgesMat, futureRadiusMat, greenMat,
                       circlePointer))
