#pragma once
// Moves and turns the model's drawing axes. A hand near their origin takes the origin, one near an
// axis turns them by that axis, and a click anywhere else sets the origin there.
//
// Axes are counted as the engine does: 0 red, 1 blue and upright, 2 green.

#include <array>
#include <string>
#include <vector>

#include "tools/snapping/SnappingTool.h"

class T_Axes : public SnappingTool {
public:
    // ── Set in the template ──
    std::vector<engine::Ref<engine::Material>> axesMaterials; // of the three lines
    std::vector<engine::Ref<O_Pointer>> axesPointers;         // red, green, blue, the origin

    void InitializeTool() override;
    bool HandleHover(Controller& ctrl) override;
    void HandleDrag(Controller& follow_ctrl, engine::Ref<Controller> other_ctrl) override;
    bool AlwaysStopAfterTriggerRelease() override { return change && change->what == NEW_ORIGIN; }
    void HandleAccept() override;
    void HandleCancel() override;
    std::vector<PopupMenuItem> ToolMenuCommands(Controller& ctrl) override;

private:
    static constexpr int NEW_ORIGIN = -1, ORIGIN = -2; // else the axis that is dragged
    using Axes = std::array<Vector3d, 3>;

    struct Change {
        int what = NEW_ORIGIN;
        bool on_negative_side = false; // of the axis, where the hand took it
        InputPointRef guide;           // at the old origin
        Vector3d origin;
        Axes axes;
    };
    static int FindWhat(const Vector3d& from_origin);
    static Axes CurrentAxes();
    static Axes Turned(int axis, Vector3d to);
    void DrawHandles() const;
    Vector3d DrawHandle(int pointer, const Vector3d& place, int forward) const;
    void DrawLine(const Vector3d& origin, const Vector3d& axis, int index) const;
    void ChangeAxes(const Vector3d& origin, const Axes& axes);

    PerUse<Change> change{*this};
};
BOOST_DESCRIBE_STRUCT(T_Axes, (ToolBase), (axesMaterials, axesPointers))
