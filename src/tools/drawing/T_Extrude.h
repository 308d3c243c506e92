#pragma once
// The extrude tool: sweeps the selection, or the face or edge under the hand, along a straight line
// that the hand draws. When the hand comes to an edge that leads away from the shape, the sweep
// follows that edge, and then each further one that the hand reaches.

#include "tools/drawing/DrawingTool.h"
#include "tools/drawing/PathStarts.h"
#include "tools/drawing/Sweep.h"

class T_Extrude : public DrawingTool, public Sweep {
public:
    // ── Set in the template ──
    engine::Ref<engine::Material> copyMat, blackMat; // new faces, and their edges
    engine::Ref<engine::Material> extrudePathMat;
    std::vector<engine::Ref<engine::Texture>> endCapSprites; // by CapMode

    void InitializeTool() override;
    bool HandleHover(Controller& ctrl) override;
    void HandleDrag(Controller& follow_ctrl, engine::Ref<Controller> other_ctrl) override;
    void HandleAccept() override;
    void HandleCancel() override;
    std::vector<PopupMenuItem> ToolMenuCommands(Controller& ctrl) override;

private:
    struct Extrusion {
        std::shared_ptr<const PathStarts::Shape> shape;
        std::vector<SymEdge> start_edges;
        std::vector<Vector3d> normals; // round which each of them runs, as a face's edges do
        std::optional<PathStarts::Search> compute_red_edges;
        std::vector<Target> follow_path;
        bool path_along_edges = false;              // else a straight line, of one piece
        std::optional<AffineSpace::Plane> end_face; // that the hand was last near
        TypedLength length;                         // of the straight line
        InputPointRef guide;                        // at its start
        IgnoreSnapsRef ignore_snaps;

        PathStarts::Found PathStartsSoFar() const; // none: still searching
    };
    bool StartExtrude(const Pick& closest);

    void DragStraight(Controller& follow_ctrl, engine::Ref<Controller> other_ctrl, Pick closest);
    std::optional<AffineSpace::Plane> FindEndFace(const Controller& follow_ctrl, Select& closest);
    bool ExtendCapToShape(AffineSpace::Plane& cap) const;
    bool DrawPathStarts() const;

    bool TryEnablePathMode(Controller& follow_ctrl, Select& closest);
    void DragAlongEdges(Controller& follow_ctrl, Pick closest);
    bool TryContinuePath(Select& closest);
    static Target GetLastTarget(const SymEdge& edge, const Vector3d& free_point);
    static std::vector<SymEdge> EdgesAt(Select& closest); // none while the geometry is busy

    std::vector<ExtrudedEdge> NewFaces() const;
    void DrawOverlayFaces(std::optional<Vector3d> closing_with_center) const;

    PerUse<Extrusion> extrusion{*this};
};
BOOST_DESCRIBE_STRUCT(T_Extrude, (ToolBase), (copyMat, blackMat, extrudePathMat, endCapSprites))
