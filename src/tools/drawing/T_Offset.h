#pragma once
// The offset tool: copies the border of a face, or a path of selected edges, at the same distance
// everywhere. While something is selected, that is copied, wherever the hand points.

#include "tools/drawing/DrawingTool.h"

class T_Offset : public DrawingTool {
public:
    // ── Set in the template ──
    engine::Ref<engine::Material> newSegmentMat;
    engine::Ref<engine::Material> lineToEdgeMat; // from the plane to the start, and the distance
    engine::Ref<engine::Material> lineToLineMat; // from the hand to the plane, and on to the arrow

    void InitializeTool() override;
    bool HandleHover(Controller& ctrl) override;
    void HandleDrag(Controller& follow_ctrl, engine::Ref<Controller> other_ctrl) override;
    void HandleAccept() override;
    std::vector<PopupMenuItem> ToolMenuCommands(Controller& ctrl) override;

private:
    struct Outline {
        std::vector<Vector3d> points; // in order; a closed one doesn't repeat the first
        AffineSpace::Plane plane;
        bool closed = false;
        Vector3d hand; // whose nearest piece is pulled

        SymEdge NearestPiece() const;
        std::vector<Vector3d> Offset(double distance) const;
    };
    struct Source {
        std::optional<Outline> outline;
        std::string refusal; // why nothing can be copied; empty: nothing is there
    };
    struct Pull {
        Outline outline;
        Line path; // from the nearest piece, across it
        std::optional<double> distance;
        TypedLength length;
        IgnoreSnapsRef ignore_snaps;
    };
    Source FindSource(Controller& ctrl);
    Source FromSelection(Controller& ctrl);
    static Source FromEdges(std::vector<SymEdge> edges);
    Outline FromFace(Controller& ctrl, const Pick& face, const Vector3d& hand);
    double FindDistance(Controller& follow_ctrl);

    PerUse<Pull> pull{*this};
    // Points only, so that no old model stays:
    Source selected_path;
    IdentityToken selected_path_version; // of the selection
    std::deque<Outline> last_borders;    // by hand
};
BOOST_DESCRIBE_STRUCT(T_Offset, (ToolBase), (newSegmentMat, lineToEdgeMat, lineToLineMat))
