#include "tools/drawing/T_Pencil.h"

#include "engine/scene/Template.h"
#include "link/EditRecords.h"
#include "link/ExecuteOp.h"
#include "link/InboundCommands.h"
#include "tools/selecting/T_Select.h"
#include "wire/KApplyGeometry.h"

using namespace engine;

ENGINE_COMPONENT(T_Pencil)

namespace {

constexpr float SAME_SPOT = 0.02f; // metres in the room, as for a double click

} // namespace

bool& T_Pencil::got_msg_found_faces()
{
    static RunState<bool> found;
    return *found;
}

void T_Pencil::InitializeTool()
{
    KApplyGeometry::SetIcon("Line", GetToolPrefab());
    InboundCommands::Fill("found_faces", [](const Inbound&) { got_msg_found_faces() = true; });
}

bool T_Pencil::HandleHover(Controller& ctrl)
{
    Pick closest = HoverStart(ctrl, "line", Selection::SELECTED_COLOR);
    OverlayPointer(closest->GetPoint(), GetRot(ctrl), GetMirror(ctrl));
    if (!PressDown(ctrl))
        return false;
    Begin({.start = closest, .hand = GetPos(ctrl)});
    return true;
}

void T_Pencil::Begin(NewLine found)
{
    const Vector3d start = found.start->GetPoint();
    found.guide = std::make_shared<InputPoint>();
    found.guide->SetPosition(start);
    found.ignore_snaps = IgnoreSnaps::AtPoint(start);
    line.Begin(std::move(found));
}

void T_Pencil::HandleDrag(Controller& follow_ctrl, Ref<Controller> other_ctrl)
{
    if (line->continues && got_msg_found_faces()) {
        Cancel();
        return;
    }
    const Vector3d start = line->start->GetPoint();
    Pick closest = FindClosest(follow_ctrl, ANYTHING);
    AddOtherInputPointsLockable(other_ctrl, closest, line->guide);
    AutoAdjust(closest,
               {.force_ip_overlay = true,
                .thick_ip_overlay = true,
                .fixed_distance_origin = start,
                .allow_lock_current_line = true,
                .fixed_distance = line->length.Fixed(),
                .follow_ctrl = &follow_ctrl,
                .ignore_snaps = line->ignore_snaps},
               line->guide);

    const Vector3d end = closest->GetPoint();
    OverlayPointer(end, GetRot(follow_ctrl), pencilActivePrefab, GetMirror(follow_ctrl));
    if (IsBackAtStart(follow_ctrl, *closest)) {
        CustomHintAndInputPoint(follow_ctrl, closest, "stop drawing");
        line->end = nullptr;
        return;
    }
    CustomHintAndInputPoint(follow_ctrl, closest,
                            (line->continues ? "continue drawing" : "draw line") +
                                closest->GetText(" to "));
    closest->FlashSnatchIcon(false);
    OverlayDistanceKeypad(other_ctrl, start, end, line->length);
    line->end = closest;
}

// A hand trembles, and the start may have snapped away from it. So whatever is that near in the
// room is the start, not only the very same point; unless another point holds the hand.
bool T_Pencil::IsBackAtStart(const Controller& ctrl, const Select& closest) const
{
    const Vector3d start = line->start->GetPoint();
    if (closest.GetPoint() == start)
        return true;
    if (line->length.Fixed() != 0 || closest.GetSubspace()->Dimension() == 0)
        return false;
    auto is_near = [&](const Vector3d& point) { // also after a teleport in between
        return glm::distance(ctrl.position(), model().transform->PointToWorld(Vector3(point))) <
               SAME_SPOT;
    };
    return is_near(line->hand) || is_near(start);
}

void T_Pencil::HandleAccept()
{
    if (!line->end)
        return;
    const Vector3d start = line->start->GetPoint(), end = line->end->GetPoint();
    OverlayEdge(start, end, Selection::GetMaterial(Selection::SELECTED_COLOR)); // blinks
    const NativeTransform nat = ExecuteOp::GetNativeGroupTransform();
    auto edge = NewRecord<KAddEdge>();
    edge->v1 = nat.Point3a(start);
    edge->v2 = nat.Point3a(end);
    edge->signal = 1;
    ExecuteOp::ExecuteOperations(nat, {edge, KApplyGeometry::Named("Line")});
}

bool T_Pencil::ContinueDragAfterAccept(Controller& follow_ctrl, Ref<Controller>)
{
    if (!line->end || RunsAlongAnEdge())
        return false;
    Begin({.start = Selection::SelectArtificialVertex(line->end->GetPoint()),
           .hand = GetPos(follow_ctrl),
           .continues = true});
    got_msg_found_faces() = false;
    return true;
}

bool T_Pencil::RunsAlongAnEdge() const
{
    const auto geometry = Selection::geometry();
    if (!geometry)
        return false;
    auto access = geometry->WaitReadAccess();
    const auto to_end = line->end->FindEdges(*access);
    for (const auto& from_start : line->start->FindEdges(*access))
        for (const auto& edge : to_end)
            if (from_start->SameAs(*edge))
                return true;
    return false;
}

std::vector<PopupMenuItem> T_Pencil::ToolMenuCommands(Controller& ctrl)
{
    auto lines = T_Select::GetSelectedEdgeOptions(true);
    lines.push_back(LockMenuItem(true));
    lines.push_back(DistanceMenuItem("set length...", ctrl, line ? &line->length : nullptr));
    return lines;
}
