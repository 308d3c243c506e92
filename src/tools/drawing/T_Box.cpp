#include "tools/drawing/T_Box.h"

#include "engine/scene/Template.h"
#include "link/ExecuteOp.h"
#include "tools/drawing/T_Extrude.h"
#include "wire/KApplyGeometry.h"

using namespace engine;

ENGINE_COMPONENT(T_Box)

namespace {

constexpr size_t ORDER[] = {0, 2, 1}; // of the sizes, as people read them: the height comes last
constexpr const char* NAMES[] = {"width", "height", "length"};
constexpr size_t FACES[][4] = {{0, 2, 3, 1}, {4, 5, 7, 6}, {0, 1, 5, 4},
                               {1, 3, 7, 5}, {3, 2, 6, 7}, {2, 0, 4, 6}}; // seen from outside

Vector3d Axis(size_t axis)
{
    return ToolBase::model().axes[axis].normalized();
}

// How far a point lies along that axis. In a group that was squashed askew the axes don't stand at
// right angles, and the others must not count.
Vector3d MeasureOf(size_t axis)
{
    const Vector3d along = Axis(axis), across_others = ToolBase::model().axes[axis + 3];
    const double part = Vector3d::Dot(along, across_others);
    return part != 0 ? across_others / part : along;
}

} // namespace

void T_Box::InitializeTool()
{
    KApplyGeometry::SetIcon("Box", GetToolPrefab());
}

bool T_Box::HandleHover(Controller& ctrl)
{
    Pick closest = HoverStart(ctrl, "box", Selection::ADD_COLOR);
    OverlayPointer(closest->GetPoint(), GetRot(ctrl),
                   in_three_steps ? boxThreeSteps : GetToolPrefab());
    if (!PressDown(ctrl))
        return false;
    NewBox found;
    found.start = found.end = closest->GetPoint();
    found.guide = std::make_shared<InputPoint>();
    found.guide->SetPosition(found.start);
    box.Begin(std::move(found));
    UpdateIgnoreSnaps();
    return true;
}

void T_Box::HandleDrag(Controller& follow_ctrl, Ref<Controller> other_ctrl)
{
    Pick closest = FindClosest(follow_ctrl, ANYTHING);
    AddOtherInputPointsLockable(other_ctrl, closest, box->guide);
    if (in_three_steps)
        DragStep(follow_ctrl, closest);
    else
        DragCorner(follow_ctrl, other_ctrl, closest);
}

// ── Along the axes ──

void T_Box::DragCorner(Controller& follow_ctrl, Ref<Controller> other_ctrl, Pick closest)
{
    const AdjustToken token = AutoAdjustStart(
        closest, {.follow_ctrl = &follow_ctrl, .ignore_snaps = box->ignore_snaps}, box->guide);
    CustomHintAndInputPoint(follow_ctrl, closest, "draw box" + closest->GetText(" to "));
    box->end = closest->GetPoint();
    for (bool typed : {true, false}) // what is round must fit to what is typed
        for (size_t axis = 0; axis < 3; ++axis)
            if ((box->sizes[axis].Fixed() != 0) == typed)
                FitSide(box->start, box->end, Axis(axis), box->sizes[axis], token, MeasureOf(axis));
    if (box->end != closest->GetPoint())
        closest->Adjust(box->end);
    AutoAdjustDone(closest, token);
    closest->FlashSnatchIcon(true);
    Draw(box->AlignedCorners());
    DrawSizes(other_ctrl);
}

// Along three edges that follow one another.
void T_Box::DrawSizes(Ref<Controller> other_ctrl)
{
    Vector3d from = box->start;
    bool after_a_free_one = false;
    for (size_t axis : ORDER) {
        const Vector3d to = from + Axis(axis) * (box->end - box->start).Along(MeasureOf(axis));
        box->labels[axis] =
            OverlayDistanceKeypad(other_ctrl, from, to, box->sizes[axis],
                                  {.hide_if_zero = true, .darker = after_a_free_one});
        after_a_free_one |= box->sizes[axis].Fixed() == 0;
        from = to;
    }
}

T_Box::Corners T_Box::NewBox::AlignedCorners() const
{
    const Model& model = ToolBase::model();
    const Vector3d a = model.PositionToReferential(start), b = model.PositionToReferential(end);
    const bool mirrored =
        Vector3d::Dot(Vector3d::Cross(model.axes[0], model.axes[1]), model.axes[2]) < 0;
    Corners corners;
    for (size_t i = 0; i < 8; ++i) {
        const size_t bits = mirrored ? 7 - i : i;
        corners[i] =
            model.ReferentialToPosition({bits & 1 ? std::min(a.x, b.x) : std::max(a.x, b.x),
                                         bits & 2 ? std::max(a.y, b.y) : std::min(a.y, b.y),
                                         bits & 4 ? std::max(a.z, b.z) : std::min(a.z, b.z)});
    }
    return corners;
}

// ── In three steps ──

Subspace T_Box::NewBox::DoneSteps() const
{
    Subspace done = SinglePoint(start).Shared();
    for (size_t i = 0; i + 1 < steps.size(); ++i)
        done = done->UnionPoint(steps[i]);
    return done;
}

void T_Box::DragStep(Controller& follow_ctrl, Pick closest)
{
    constexpr const char* HINTS[] = {"draw first edge", "draw base", "draw box"};
    std::vector<Vector3d>& steps = box->steps;
    if (steps.empty())
        steps.push_back(closest->GetPoint());
    const AdjustToken token = AlignStep(follow_ctrl, closest);
    CustomHintAndInputPoint(follow_ctrl, closest,
                            HINTS[steps.size() - 1] + closest->GetText(" to "));
    const Vector3d point = closest->GetPoint();
    steps.back() = point;
    if (steps.size() > 1) // only what leads away from the steps before
        steps.back() += steps[steps.size() - 2] - box->DoneSteps()->ProjectPointInside(point);
    AutoAdjustDone(closest, token);
    closest->FlashSnatchIcon(true);
    if (steps.size() > 1)
        Draw(box->SteppedCorners());
}

SnappingTool::AdjustToken T_Box::AlignStep(Controller& follow_ctrl, Pick& closest)
{
    AdjustOpt how{.follow_ctrl = &follow_ctrl, .ignore_snaps = box->ignore_snaps};
    const std::vector<Vector3d>& steps = box->steps;
    if (steps.size() == 1) {
        how.force_ip_overlay = how.thick_ip_overlay = true;
        how.fixed_distance_origin = box->start;
        how.fixed_distance = box->sizes[0].Fixed();
        return AutoAdjustStart(closest, how, box->guide);
    }
    const Subspace across = box->DoneSteps()->Orthogonal(steps[steps.size() - 2]);
    try {
        return AutoAdjustStart(closest, how, box->guide, across);
    } catch (const EmptyIntersection&) { // what it lines up with lies elsewhere
        return AutoAdjustStart(closest, how, box->guide);
    }
}

T_Box::Corners T_Box::NewBox::SteppedCorners() const
{
    const Vector3d first = steps.at(0) - start, second = steps.at(1) - steps[0];
    const Vector3d third = steps.size() > 2 ? steps[2] - steps[1] : Vector3d::zero;
    const bool turned_inside = Vector3d::Dot(Vector3d::Cross(first, second), third) >= 0;
    Corners corners;
    for (size_t i = 0; i < 8; ++i) {
        corners[i] = start;
        if (i & 1)
            corners[i] += first;
        if (i & 2)
            corners[i] += second;
        if (bool(i & 4) != turned_inside)
            corners[i] += third;
    }
    return corners;
}

void T_Box::UpdateIgnoreSnaps()
{
    box->ignore_snaps = in_three_steps ? IgnoreSnaps::InSubspace(box->DoneSteps())
                                       : IgnoreSnaps::AlongModelPlanes(box->start);
}

// ── The end ──

void T_Box::Draw(const Corners& corners) const
{
    auto half = [&](size_t from, size_t to) { return Vector3((corners[to] - corners[from]) / 2); };
    const Vector3 center((corners[0] + corners[7]) / 2);
    OverlayBoxEdges(NotAlignedBounds(center, half(0, 1), half(0, 2), half(0, 4)), newEdgeMat,
                    {.thickness = THICK_LINE});
}

void T_Box::HandleAccept()
{
    if (in_three_steps && box->steps.size() < 3)
        return;
    const Corners corners = in_three_steps ? box->SteppedCorners() : box->AlignedCorners();
    Draw(corners); // blinks
    const NativeTransform nat = ExecuteOp::GetNativeGroupTransform();
    RecordList edit;
    for (const auto& [a, b, c, d] : FACES)
        edit.push_back(NewFace(nat, {corners[a], corners[b], corners[c], corners[d]}));
    edit.push_back(KApplyGeometry::Named("Box"));
    ExecuteOp::ExecuteOperations(nat, std::move(edit));
}

// A step that ends where it began is repeated.
bool T_Box::ContinueDragAfterAccept(Controller&, Ref<Controller>)
{
    std::vector<Vector3d>& steps = box->steps;
    if (!in_three_steps || steps.empty() || steps.size() > 2)
        return false;
    const Vector3d last = steps.back();
    if (last != box->start && (steps.size() == 1 || last != steps[0]))
        steps.push_back(last);
    UpdateIgnoreSnaps();
    return true;
}

std::vector<PopupMenuItem> T_Box::ToolMenuCommands(Controller& ctrl)
{
    std::vector<PopupMenuItem> items;
    for (size_t axis : ORDER) {
        const std::string name = NAMES[axis];
        if (box && box->labels[axis])
            box->labels[axis]->ChangeText(name); // which number is which
        items.push_back(DistanceMenuItem("set " + name + "...", ctrl,
                                         box && !in_three_steps ? &box->sizes[axis] : nullptr));
    }
    items.push_back(PopupMenuItem::separator());
    auto switch_mode = ForTool(*this, [](T_Box& tool) {
        tool.in_three_steps = !tool.in_three_steps;
        if (!tool.box)
            return;
        tool.box->steps.clear();
        tool.box->labels = {};
        tool.UpdateIgnoreSnaps();
    });
    items.emplace_back("3-steps rotated box", PopupMenuItem::CheckedIf(in_three_steps), switch_mode,
                       "To draw a box that is not\naligned on the three axes");
    return items;
}
