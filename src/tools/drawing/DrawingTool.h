#pragma once
// What the tools that draw new edges and faces do alike: their hover, round or typed sides, and the
// records of their edges.
//
//     Pick closest = HoverStart(ctrl, "rectangle", Selection::ADD_COLOR);
//     OverlayPointer(closest->GetPoint(), GetRot(ctrl));
//     if (!PressDown(ctrl))
//         return false;
//
// Main thread.

#include <span>

#include "geometry/NativeTransform.h"
#include "tools/snapping/SnappingTool.h"

class DrawingTool : public SnappingTool {
public:
protected:
    // What a new shape's points may snap to.
    static constexpr int ANYTHING = SnapCodes::ACCEPT_REFERENTIAL | SnapCodes::ACCEPT_ANYGROUP;

    // All of the hover but the pointer: `what` begins the hint. The point where a press begins.
    Pick HoverStart(Controller& ctrl, const std::string& what, std::optional<engine::Color> flash);
    // Gives the side from `start` to `end` along that unit direction its typed length or, as far as
    // what `end` has snapped to allows it, a round one. `end` moves along the direction only.
    // `measure`: as far as a point lies along it, if other sides don't stand at right angles.
    static void FitSide(const Vector3d& start, Vector3d& end, const Vector3d& along,
                        const TypedLength& length, const AdjustToken& token,
                        std::optional<Vector3d> measure = {});
    // One record for each piece of the line.
    static RecordList NewEdges(const NativeTransform& nat, std::span<const Vector3d> line,
                               bool closed = false);
    // The record of a face whose corners run round its front, as one sees it in the model.
    static Record NewFace(const NativeTransform& nat, std::vector<Vector3d> corners);
    // For the sides of a rectangle and for those across: the colour of the axis at right angles to
    // both, since a rectangle is known by its plane.
    static std::pair<engine::Ref<engine::Material>, engine::Ref<engine::Material>>
    EdgeMaterials(const Vector3d& side, const Vector3d& other);
};
