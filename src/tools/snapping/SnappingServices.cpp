#include "tools/snapping/SnappingServices.h"

#include "core/Offered.h"
#include "tools/snapping/NearbyVertices.h"
#include "tools/snapping/SnappingTool.h"

using namespace engine;

namespace {

class SnappingServices : public ISnapping {
public:
    ~SnappingServices() override { TakeBack<ISnapping>(this); }

    void Setup() override { Selection::Current().Setup(); }
    void ModelBegins() override { Selection::Current().ModelBegins(); }
    bool IsReady() const override { return Selection::Current().IsReady(); }
    void ResetLock() override { LockableInputPointSetting::Reset(); }
    void ClearInputPoints() override { Selection::Current().ClearInputPoints(); }
    void ForgetCandidates() override { SnappingTool::ForgetInputPointCandidates(); }
    void ClearSelection() override { Selection::Current().ClearSelection(); }
    void ClearNearbyVertices() override { NearbyVertices::ClearCache(); }

    void AddOtherInputPointsForHover(Controller& idle_ctrl,
                                     const std::shared_ptr<IPick>& pick) override
    {
        SnappingTool::AddOtherInputPointsForHover(
            idle_ctrl, std::dynamic_pointer_cast<Selection::Select>(pick));
    }

    void AddOverlayExplicitGuidePoint() override
    {
        if (const auto& guide = SnappingTool::explicit_guide_point())
            OverlayDrawing::OverlayPointer(guide->GetPosition(), {1, 0, 0, 0},
                                           Selection::Current().inputPointFromTapeMeasurePrefab);
    }

    void OverlayOpenedGroup() override { SnappingTool::OverlayOpenedGroup(); }

    void UpdateSelectionDisplay(Color color, bool tool_in_use) override
    {
        SnappingTool::UpdateSelectionDisplay(color);
        if (!tool_in_use)
            SnappingTool::SendSelectionUpdateToSketchup();
    }

    void ChangedTopLevelScalePositionRotation(bool more_changes_coming, bool) override
    {
        SnappingTool::ChangedTopLevelScalePositionRotation(more_changes_coming);
    }
};
RunState<SnappingServices> services;

} // namespace

void OfferSnapping()
{
    Offer<ISnapping>(&*services);
}
