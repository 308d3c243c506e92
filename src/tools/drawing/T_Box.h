#pragma once
// The box tool: from one corner to the opposite one, along the model's axes. In three steps, it may
// stand in any direction: a first edge, the base across it, then the height.

#include "tools/drawing/DrawingTool.h"

class T_Box : public DrawingTool {
public:
    // ── Set in the template ──
    engine::Ref<engine::Material> newEdgeMat;
    engine::Ref<O_Pointer> boxThreeSteps; // before the first of three steps

    void InitializeTool() override;
    bool HandleHover(Controller& ctrl) override;
    void HandleDrag(Controller& follow_ctrl, engine::Ref<Controller> other_ctrl) override;
    void HandleAccept() override;
    bool ContinueDragAfterAccept(Controller& follow_ctrl,
                                 engine::Ref<Controller> other_ctrl) override;
    void SwitchToToolOnController(Controller&) override { in_three_steps = false; }
    std::vector<PopupMenuItem> ToolMenuCommands(Controller& ctrl) override;

private:
    // In the order of the bits: 1 along the first edge, 2 along the second, 4 along the third.
    using Corners = std::array<Vector3d, 8>;
    struct NewBox {
        Vector3d start, end;              // opposite corners, without steps
        std::vector<Vector3d> steps;      // the corners since the start; the last one moves
        std::array<TypedLength, 3> sizes; // along the model's axes
        std::array<engine::Ref<O_TextHint>, 3> labels;
        InputPointRef guide; // at the start
        IgnoreSnapsRef ignore_snaps;

        Subspace DoneSteps() const; // the first edge's line, then the base's plane
        Corners AlignedCorners() const;
        Corners SteppedCorners() const;
    };
    void DragCorner(Controller& follow_ctrl, engine::Ref<Controller> other_ctrl, Pick closest);
    void DragStep(Controller& follow_ctrl, Pick closest);
    AdjustToken AlignStep(Controller& follow_ctrl, Pick& closest);
    void DrawSizes(engine::Ref<Controller> other_ctrl);
    void Draw(const Corners& corners) const;
    void UpdateIgnoreSnaps();

    PerUse<NewBox> box{*this};
    bool in_three_steps = false;
};
BOOST_DESCRIBE_STRUCT(T_Box, (ToolBase), (newEdgeMat, boxThreeSteps))
