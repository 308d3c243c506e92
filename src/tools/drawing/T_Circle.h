#pragma once
// Circles and polygons, from the centre to a point of their outline. They lie on the face at the
// centre, or across one of the model's axes; the hand may change to another of these planes. The
// toolbox has two of these tools.

#include "tools/drawing/DrawingTool.h"

class T_Circle : public DrawingTool {
public:
    static constexpr int NSIDES_MIN = 3, NSIDES_MAX = 120;

    // ── Set in the template ──
    engine::Ref<engine::Material> newEdgeMat; // the point on the outline
    std::string hintName, operationName;      // the shape's word; the undo step
    bool smoothed = false;                    // a circle
    int nsides = 24;

    void InitializeTool() override;
    bool HandleHover(Controller& ctrl) override;
    void HandleDrag(Controller& follow_ctrl, engine::Ref<Controller> other_ctrl) override;
    void HandleAccept() override;
    void MoveScrollWheel(Controller& ctrl, bool up) override { SetSides(nsides + (up ? 1 : -1)); }
    std::string GetStatToolName() const override;
    std::vector<PopupMenuItem> ToolMenuCommands(Controller& ctrl) override;

private:
    using PlaneRef = std::shared_ptr<const AffineSpace::Plane>;
    struct NewCircle {
        Vector3d center;
        std::vector<PlaneRef> planes; // in which it may lie
        PlaneRef plane;
        TypedLength radius;
        Vector3d to_corner;            // the first one, from the centre
        std::vector<Vector3d> corners; // as last drawn; none: it has no size
        InputPointRef guide;           // at the centre
        IgnoreSnapsRef ignore_snaps;
    };
    void Begin(const Pick& center);
    Vector3d PointOnOutline(Controller& follow_ctrl, Pick& closest);
    void FindCorners(const Vector3d& radius);
    void DrawDiameter(const Vector3d& radius) const;
    // How much nearer the middle of a side is than a corner.
    double SideFraction() const;
    bool IsCircumscribed() const { return !smoothed && setting_circumscribed; }
    void SetSides(int number);
    void ShowSides();

    PerUse<NewCircle> circle{*this};
    bool setting_circumscribed = false;
};
BOOST_DESCRIBE_STRUCT(T_Circle, (ToolBase), (newEdgeMat, hintName, operationName, smoothed, nsides))
