#pragma once
// The rectangle tool: from one corner to the opposite one. Its length runs along the model's axis
// on which it is longer; on a face that stands askew to the axes, along its level line. In two
// steps, the first one draws the base, in any direction, and the next one the width. The other hand
// may lock a side, which keeps its direction and length while the rest is redrawn.

#include "tools/drawing/DrawingTool.h"

class T_Rectangle : public DrawingTool {
public:
    // ── Set in the template ──
    engine::Ref<engine::Material> newLockedEdgeMat; // the locked side and the one across
    engine::Ref<O_Pointer> rectangleTwoSteps;       // before the first of two steps

    void InitializeTool() override;
    bool HandleHover(Controller& ctrl) override;
    void HandleDrag(Controller& follow_ctrl, engine::Ref<Controller> other_ctrl) override;
    void HandleAccept() override;
    bool ContinueDragAfterAccept(Controller& follow_ctrl,
                                 engine::Ref<Controller> other_ctrl) override;
    void SwitchToToolOnController(Controller&) override { in_two_steps = false; }
    std::vector<PopupMenuItem> ToolMenuCommands(Controller& ctrl) override;
    bool CurrentlyRedLocked() override { return rectangle && rectangle->lock; }
    RedLock HoverRedLock(const Vector3d& other_hand, bool click) override;

private:
    using Corners = std::array<Vector3d, 4>; // the first two lie along the length
    struct SideLock {
        Vector3d corner;              // holds the length
        std::optional<Vector3d> icon; // none: it is the base of two steps
        bool moves = false;           // the icon, with the hand
    };
    struct NewRectangle {
        Vector3d start, along; // `along`: the length's direction
        TypedLength length, width;
        std::optional<SideLock> lock;
        std::optional<Corners> corners; // as last drawn
        Vector3d base_end;
        InputPointRef guide; // at the start
        IgnoreSnapsRef ignore_start, ignore_side;
        engine::Ref<O_TextHint> length_label, width_label;

        void RunAlong(const Vector3d& direction);
        void FindDirection(Select& end, const AffineSubspace& lock);
        std::optional<Vector3d> LongerAxis(const Vector3d& end) const;
        std::optional<Vector3d> LevelLineTo(Select& end) const;
        void FitLength(Vector3d& end, const AdjustToken& token) const;
        void FitWidth(Vector3d& end, const AdjustToken& token) const;
        Corners CornersTo(const Vector3d& end) const;
        std::optional<int> SideAt(const Vector3d& hand) const;
    };
    bool DrawsBase() const { return in_two_steps && !rectangle->lock; }
    void DragBase(Controller& follow_ctrl, engine::Ref<Controller> other_ctrl);
    void DragCorner(Controller& follow_ctrl, engine::Ref<Controller> other_ctrl);
    void DrawSides() const;
    RedLock ShownLock() const;

    PerUse<NewRectangle> rectangle{*this};
    bool in_two_steps = false;
};
BOOST_DESCRIBE_STRUCT(T_Rectangle, (ToolBase), (newLockedEdgeMat, rectangleTwoSteps))
