// The guide, a point or a line: placing it, and how it looks.

#include "notes/T_TapeMeasure.h"

using namespace engine;

namespace {

constexpr int ANYWHERE = SnapCodes::ACCEPT_ANYGROUP | SnapCodes::ACCEPT_REFERENTIAL;
constexpr Quaternion UNTURNED{1, 0, 0, 0};

bool Same(const Vector3d& a, const Vector3d& b)
{
    return (a - b).sqrMagnitude() < 1e-10;
}

class GuidePlacing : public T_TapeMeasure::IHandler {
public:
    bool Hover(T_TapeMeasure& tm, Controller& ctrl) override
    {
        Pick closest = SnappingTool::FindClosest(ctrl, ANYWHERE);
        SnappingTool::AutoAdjust(closest,
                                 {.hovering = true, .max_inputpoints = 5, .follow_ctrl = &ctrl});
        target = closest->GetPoint();
        tm.DrawPointer(ctrl);
        closest->FlashSnatchIcon(true);
        const auto& guide = SnappingTool::explicit_guide_point();
        removing = guide && Same(guide->GetPosition(), target) ? guide : nullptr;
        SnappingTool::CustomHintAndInputPoint(ctrl, closest,
                                              removing ? "place guide line (double-click to remove)"
                                                       : "place guide line");
        if (!ToolBase::PressDown(ctrl))
            return false;
        initial = std::make_shared<InputPoint>();
        initial->SetPosition(target);
        length = {};
        return true;
    }

    void Drag(T_TapeMeasure& tm, Controller& follow_ctrl, Ref<Controller> other_ctrl) override
    {
        const Vector3d from = initial->GetPosition();
        Pick closest = SnappingTool::FindClosest(follow_ctrl, ANYWHERE);
        tm.AddOtherInputPointsLockable(other_ctrl, closest, initial);
        SnappingTool::AutoAdjust(closest,
                                 {.fixed_distance_origin = from,
                                  .allow_lock_current_line = true,
                                  .fixed_distance = length.Fixed(),
                                  .follow_ctrl = &follow_ctrl},
                                 initial);
        target = closest->GetPoint();
        const bool is_point = Same(target, from);
        if (!is_point)
            removing = nullptr;
        ToolBase::OverlayPointer(target, UNTURNED,
                                 removing ? tm.removingGuidePoint : tm.movingGuidePoint);
        if (!is_point) {
            ToolBase::OverlayEdgeForAlignment(target, from, 0, true);
            ToolBase::OverlayDistanceKeypad(
                other_ctrl, from, target, length,
                {.text = [](double d) { return ToolBase::Distance2Text(d, true, true); }});
        }
        SnappingTool::CustomHintAndInputPoint(follow_ctrl, closest, Hint(*closest, is_point));
    }

    void Accept(T_TapeMeasure&) override
    {
        InputPointRef& guide = SnappingTool::explicit_guide_point();
        guide = removing ? nullptr : std::make_shared<InputPoint>();
        if (removing)
            return;
        const Vector3d from = initial->GetPosition();
        if (Same(target, from))
            guide->SetPosition(target);
        else
            guide->SetPositionWithForcedLineDirection(target, (from - target).normalized());
    }

private:
    using Pick = SnappingTool::Pick;

    std::string Hint(const Picks::Select& closest, bool is_point) const
    {
        if (removing)
            return removing->HasForcedLineDirection() ? "remove guide line" : "remove guide point";
        return is_point ? "place guide point" + closest.GetText(" on ")
                        : "draw guide line" + closest.GetText(" to ");
    }

    InputPointRef removing; // the guide at which the press began; the other hand may be first
    InputPointRef initial;
    Vector3d target;
    TypedLength length;
};

} // namespace

std::unique_ptr<T_TapeMeasure::IHandler> NewGuidePlacing()
{
    return std::make_unique<GuidePlacing>();
}

void T_TapeMeasure::AddOverlayExplicitGuidePoint() const
{
    constexpr double IN_ROOM = 10, IN_MODEL = 100; // metres each way
    const InputPointRef& guide = explicit_guide_point();
    const Vector3d& at = guide->GetPosition();
    OverlayPointer(at, UNTURNED, Selection::Current().inputPointFromTapeMeasurePrefab);
    Vector3d direction;
    if (!guide->HasForcedLineDirection(direction))
        return;
    const Vector3d half =
        direction * std::min(Selection::Current().ScaleDistance(IN_ROOM), IN_MODEL);
    for (const Vector3d& end : {at + half, at - half})
        OverlayEdge(at, end, Selection::GetThickDashedLineMaterial(guideLineColor),
                    {.use_uv = true});
}
