#include "tools/drawing/T_Pencil.h"

#include "engine/scene/Template.h"
#include "link/ExecuteOp.h"
#include "link/InboundCommands.h"

using namespace engine;

ENGINE_COMPONENT(T_Pencil)

namespace {

constexpr int ANYTHING = SnapCodes::ACCEPT_REFERENTIAL | SnapCodes::ACCEPT_ANYGROUP;
constexpr float SAME_SPOT = 0.02f; // metres in the room, as for a double click

} // namespace

bool& T_Pencil::got_msg_found_faces()
{
    static RunState<bool> found;
    return *found;
}

void T_Pencil::InitializeTool()
{
    apply_line = KApplyGeometry::Prebuild("Line", GetToolPrefab());
    InboundCommands::Fill("found_faces", [](const Inbound&) { got_msg_found_faces() = true; });
}

void T_Pencil::Forget()
{
    initial_selection = target_selection = nullptr;
    initial_input_point = nullptr;
}

bool T_Pencil::HandleHover(Controller& ctrl)
{
    Pick closest = FindClosest(ctrl, ANYTHING);
    AdjustOpt options;
    options.hovering = true;
    options.follow_ctrl = &ctrl;
    AutoAdjust(closest, options);
    CustomHintAndInputPoint(ctrl, closest, "line" + closest->GetText(" from "));
    FlashFlat(ctrl, closest, Selection::SELECTED_COLOR);
    closest->FlashSnatchIcon(true);
    OverlayPointer(closest->GetPoint(), GetRot(ctrl), GetMirror(ctrl));
    if (!PressDown(ctrl))
        return false;
    StartPencil(closest, ctrl.position());
    return true;
}

void T_Pencil::StartPencil(Pick closest, Vector3 hand)
{
    const Vector3d start = closest->GetPoint();
    initial_selection = std::move(closest);
    target_selection = nullptr;
    initial_input_point = std::make_shared<InputPoint>();
    initial_input_point->SetPosition(start);
    ignore_snaps = IgnoreSnaps::AtPoint(start);
    initial_hand = hand;
    fixed_distance = current_distance = 0;
    continue_drawing = false;
}

ToolBase::NumberRecognized T_Pencil::NumberListener()
{
    return [tool = Ref<T_Pencil>(this)](char op, double value) {
        if (tool)
            tool->OnNumbersRecognized(op, value);
    };
}

void T_Pencil::OnNumbersRecognized(char op, double value)
{
    const double typed = ApplyNumber(op, current_distance, value);
    if (std::isfinite(typed))
        fixed_distance = typed;
}

// A hand trembles, and the start may have snapped away from it. So the same spot in the room is the
// start, not only the very same point.
bool T_Pencil::IsBackAtStart(const Controller& ctrl, const Select& closest) const
{
    const Vector3d start = initial_selection->GetPoint();
    if (closest.GetPoint() == start)
        return true;
    if (fixed_distance != 0 || !dynamic_cast<const Selection::SelectVoid*>(&closest))
        return false;
    const Vector3 start_in_room = Selection::GetModel()->transform->PointToWorld(Vector3(start));
    return glm::distance(ctrl.position(), initial_hand) < SAME_SPOT ||
           glm::distance(ctrl.position(), start_in_room) < SAME_SPOT;
}

void T_Pencil::HandleDrag(Controller& follow_ctrl, Ref<Controller> other_ctrl)
{
    if (continue_drawing && got_msg_found_faces()) {
        Cancel();
        return;
    }
    const Vector3d start = initial_selection->GetPoint();
    Pick closest = FindClosest(follow_ctrl, ANYTHING);
    AddOtherInputPointsLockable(other_ctrl, closest, initial_input_point);
    AdjustOpt options;
    options.force_ip_overlay = options.thick_ip_overlay = true;
    options.fixed_distance_origin = start;
    options.allow_lock_current_line = true;
    options.fixed_distance = fixed_distance;
    options.follow_ctrl = &follow_ctrl;
    options.ignore_snaps = ignore_snaps;
    AutoAdjust(closest, options, initial_input_point);

    const Vector3d end = closest->GetPoint();
    const bool moved = !IsBackAtStart(follow_ctrl, *closest);
    CustomHintAndInputPoint(follow_ctrl, closest,
                            moved ? (continue_drawing ? "continue drawing" : "draw line") +
                                        closest->GetText(" to ")
                                  : "stop drawing",
                            initial_input_point);
    OverlayPointer(end, GetRot(follow_ctrl), pencilActivePrefab, GetMirror(follow_ctrl));
    if (!moved) {
        target_selection = nullptr;
        return;
    }
    target_selection = closest;
    closest->FlashSnatchIcon(false);
    current_distance =
        OverlayDistanceKeypad(other_ctrl, start, end, fixed_distance != 0, NumberListener());
}

void T_Pencil::HandleAccept()
{
    if (!target_selection)
        return;
    const Vector3d start = initial_selection->GetPoint(), end = target_selection->GetPoint();
    OverlayEdge(start, end, Selection::GetMaterial(Selection::SELECTED_COLOR), THIN_LINE);
    const NativeTransform nat = ExecuteOp::GetNativeGroupTransform();
    auto edge = NewRecord<KAddEdge>();
    edge->v1 = nat.Point3a(start);
    edge->v2 = nat.Point3a(end);
    edge->signal = 1;
    ExecuteOp::ExecuteOperations(nat, {edge, apply_line});
}

bool T_Pencil::ContinueDragAfterAccept(Controller& follow_ctrl, Ref<Controller>)
{
    if (!target_selection) {
        Forget();
        return false;
    }
    for (const auto& from_start : initial_selection->FindEdges())
        for (const auto& to_end : target_selection->FindEdges())
            if (from_start->SameAs(*to_end)) { // there is an edge already
                Forget();
                return false;
            }
    StartPencil(Selection::SelectArtificialVertex(target_selection->GetPoint()),
                follow_ctrl.position());
    continue_drawing = true;
    got_msg_found_faces() = false;
    return true;
}

std::vector<PopupMenuItem> T_Pencil::ToolMenuCommands(Controller& ctrl)
{
    return {LockMenuItem(true),
            DistanceMenuItem("set length...", ctrl, current_distance, NumberListener())};
}
