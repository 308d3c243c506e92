#include "tools/snapping/SnappingServices.h"

#include "core/Offered.h"
#include "tools/framework/ISnapping.h"
#include "tools/framework/IUpperTools.h"
#include "tools/snapping/ISectionPlane.h"
#include "tools/snapping/LaserFinder.h"
#include "tools/snapping/NearbyVertices.h"
#include "tools/snapping/SnapFrame.h"
#include "tools/snapping/SnappingTool.h"
#include "vrui/IModelSight.h"

using namespace engine;

namespace {

class SnappingServices : public ISnapping {
public:
    ~SnappingServices() override { TakeBack<ISnapping>(this); }

    void Setup() override { Selection::Current().Setup(); }
    void ModelBegins() override
    {
        SnapFrame::Now() = {}; // its picks hold on to the model
        Selection::Current().ModelBegins();
    }
    bool IsReady() const override { return Selection::Current().IsReady(); }
    void ResetLock() override { LockableInputPointSetting::Reset(); }
    void ClearInputPoints() override { Selection::Current().ClearInputPoints(); }
    void ForgetCandidates() override { SnappingTool::ForgetInputPointCandidates(); }
    void ForgetHaptics() override { SnappingTool::ForgetHapticFeedback(); }
    void ClearSelection() override { Selection::Current().ClearSelection(); }
    void ClearNearbyVertices() override { NearbyVertices::ClearCache(); }

    // ── A frame ──
    void BeginFrame() override
    {
        SnapFrame::Now() = {};
        SnappingTool::OverlayOpenedGroup();
    }
    void BeginHover(Controller& hand) override
    {
        SnapFrame& frame = SnapFrame::Now();
        frame.EndHover();
        frame.hand = &hand;
        frame.offered_before = frame.offered_points;
    }
    void EndHovers() override
    {
        SnapFrame& frame = SnapFrame::Now();
        frame.EndHover();
        if (frame.offered_points > 0 && frame.resting && !frame.uses_laser)
            SnappingTool::AddOtherInputPointsForHover(*frame.resting, frame.found_by_resting);
    }
    void EndDrag(bool show_other_hand) override
    {
        if (const auto& place = SnapFrame::Now().other_hand; place && show_other_hand)
            OverlayDrawing::OverlayPointer(*place, {1, 0, 0, 0},
                                           Selection::Current().crossPointerPrefab);
    }
    void EndFrame() override
    {
        if (SnappingTool::explicit_guide_point())
            if (auto measuring = Offered<IMeasuringLines>())
                measuring->OverlayGuide();
        if (SnapFrame::Now().may_meet_section_plane)
            if (auto plane = Offered<ISectionPlane>())
                plane->OverlaySectionPlane();
    }
    void IgnoreVertices(std::shared_ptr<const IgnoreVertexTable> moving) override
    {
        SnappingTool::IgnoreVertices(std::move(moving));
    }

    // ── The selection ──
    OverlayList* SelectionOverlays() override { return SnappingTool::GetSelectionOverlays(); }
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
class ModelSight : public IModelSight {
public:
    ~ModelSight() override { TakeBack<IModelSight>(this); }

    float FreeWay(Vector3 from, Vector3 to) const override
    {
        const auto geometry = Selection::geometry();
        if (!geometry)
            return 1;
        const auto access = geometry->TryBVHAccess();
        if (!access)
            return 1;
        const auto root = Selection::GetModel()->transform;
        const Vector3 start = root->PointToLocal(from), way = root->PointToLocal(to) - start;
        const float length = glm::length(way);
        const Ray whole{start, Normalized(way)};
        Ray kept; // by the section plane
        float skipped = 0, range = length, distance = 0;
        LaserFinder::IntersectRayWithSectionPlane(whole, kept, skipped, range);
        range = std::min(range, length - skipped);
        const auto face = LaserFinder::Th_RayTrace(*access, kept, range, true);
        if (!face || !face->IntersectCast(kept, distance))
            return 1;
        return std::clamp((skipped + distance) / length, 0.0f, 1.0f);
    }
};

RunState<SnappingServices> services;
RunState<ModelSight> sight;
RunState<SnapFrame> frame;

} // namespace

SnapFrame& SnapFrame::Now()
{
    return *frame;
}

void OfferSnapping()
{
    Offer<ISnapping>(&*services);
    Offer<IModelSight>(&*sight);
}
