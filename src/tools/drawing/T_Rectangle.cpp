#include "tools/drawing/T_Rectangle.h"

#include "engine/scene/Template.h"
#include "link/ExecuteOp.h"
#include "wire/KApplyGeometry.h"

using namespace engine;

ENGINE_COMPONENT(T_Rectangle)

namespace {

constexpr double EPSILON = Selection::EPSILON;

// Any direction across the given one.
Vector3d Across(const Vector3d& along)
{
    const Vector3d horizontal(along.y, -along.x, 0);
    return (horizontal.sqrMagnitude() < 0.5 ? Vector3d(along.z, 0, -along.x) : horizontal)
        .normalized();
}

} // namespace

void T_Rectangle::InitializeTool()
{
    KApplyGeometry::SetIcon("Rectangle", GetToolPrefab());
}

bool T_Rectangle::HandleHover(Controller& ctrl)
{
    Pick closest = HoverStart(ctrl, "rectangle", Selection::ADD_COLOR);
    OverlayPointer(closest->GetPoint(), GetRot(ctrl),
                   in_two_steps ? rectangleTwoSteps : GetToolPrefab());
    if (!PressDown(ctrl))
        return false;
    NewRectangle found;
    found.start = found.base_end = closest->GetPoint();
    found.guide = std::make_shared<InputPoint>();
    found.guide->SetPosition(found.start);
    found.ignore_start = IgnoreSnaps::AtPoint(found.start);
    found.RunAlong(model().axes[0].normalized());
    rectangle.Begin(std::move(found));
    return true;
}

void T_Rectangle::HandleDrag(Controller& follow_ctrl, Ref<Controller> other_ctrl)
{
    if (DrawsBase())
        DragBase(follow_ctrl, other_ctrl);
    else
        DragCorner(follow_ctrl, other_ctrl);
}

void T_Rectangle::DragBase(Controller& follow_ctrl, Ref<Controller> other_ctrl)
{
    rectangle->corners.reset();
    Pick closest = FindClosest(follow_ctrl, ANYTHING);
    AddOtherInputPointsLockable(other_ctrl, closest, rectangle->guide);
    AutoAdjust(closest,
               {.force_ip_overlay = true,
                .thick_ip_overlay = true,
                .fixed_distance_origin = rectangle->start,
                .fixed_distance = rectangle->length.Fixed(),
                .follow_ctrl = &follow_ctrl,
                .ignore_snaps = rectangle->ignore_start},
               rectangle->guide);
    CustomHintAndInputPoint(follow_ctrl, closest, "draw base" + closest->GetText(" to "));
    closest->FlashSnatchIcon(true);
    rectangle->base_end = closest->GetPoint();
    rectangle->length_label =
        OverlayDistanceKeypad(other_ctrl, rectangle->start, rectangle->base_end, rectangle->length);
}

void T_Rectangle::DragCorner(Controller& follow_ctrl, Ref<Controller> other_ctrl)
{
    Pick closest = FindClosest(follow_ctrl, ANYTHING);
    AddOtherInputPointsLockable(other_ctrl, closest, rectangle->guide);
    Subspace lock; // asked now, since it reads as open while the guides are found
    LockableInputPointSetting::CurrentlyLocked(lock);
    const AdjustToken token = AutoAdjustStart(
        closest, {.follow_ctrl = &follow_ctrl, .ignore_snaps = rectangle->ignore_side},
        rectangle->guide);
    CustomHintAndInputPoint(follow_ctrl, closest, "draw rectangle" + closest->GetText(" to "));

    Vector3d end = closest->GetPoint();
    if (rectangle->length.Fixed() == 0)
        rectangle->FindDirection(*closest, *lock);
    rectangle->FitLength(end, token);
    rectangle->FitWidth(end, token);
    if (end != closest->GetPoint())
        closest->Adjust(end);
    AutoAdjustDone(closest, token);
    const Subspace plane = Line(rectangle->start, rectangle->along).UnionPoint(end);
    if (plane->Dimension() == 2)
        LockableInputPointSetting::TryAdd(rectangle->guide, plane);
    closest->FlashSnatchIcon(true);

    rectangle->corners = rectangle->CornersTo(end);
    DrawSides();
    const Corners& corners = *rectangle->corners;
    const bool locked = rectangle->lock.has_value();
    rectangle->length_label = OverlayDistanceKeypad(locked ? Ref<Controller>() : other_ctrl,
                                                    corners[0], corners[1], rectangle->length);
    rectangle->width_label =
        OverlayDistanceKeypad(other_ctrl, corners[1], corners[2], rectangle->width,
                              {.darker = rectangle->length.Fixed() == 0});
}

void T_Rectangle::DrawSides() const
{
    const Corners& corners = *rectangle->corners;
    auto [along, across] = EdgeMaterials(corners[1] - corners[0], corners[3] - corners[0]);
    if (rectangle->lock)
        along = newLockedEdgeMat;
    for (size_t side = 0; side < 4; ++side)
        OverlayEdge(corners[side], corners[(side + 1) % 4], side % 2 ? across : along,
                    {.thickness = THICK_LINE});
}

// ── The shape ──

void T_Rectangle::NewRectangle::RunAlong(const Vector3d& direction)
{
    along = direction;
    ignore_side = IgnoreSnaps::InSubspace(Line(start, along).Shared());
}

void T_Rectangle::NewRectangle::FindDirection(Select& end, const AffineSubspace& lock)
{
    auto found = LongerAxis(end.GetPoint());
    if (!found)
        found = LevelLineTo(end);
    if (!found || *found == along)
        return;
    const bool leaves_locked_plane =
        lock.Contains(Line(start, along)) && !lock.Contains(Line(start, *found));
    if (!leaves_locked_plane)
        RunAlong(*found);
}

// None unless both points lie in a plane of two axes. To change from one direction in it to
// another, a side must be longer by more than a hand trembles.
std::optional<Vector3d> T_Rectangle::NewRectangle::LongerAxis(const Vector3d& end) const
{
    std::array<Vector3d, 3> axes;
    std::array<double, 3> extent;
    for (size_t axis = 0; axis < 3; ++axis) {
        axes[axis] = model().axes[axis].normalized();
        extent[axis] = std::abs((end - start).Along(axes[axis]));
    }
    constexpr size_t PLANES[][3] = {{0, 1, 2}, {1, 0, 2}, {2, 0, 1}}; // flat, and its two axes
    for (const auto& [flat, a, b] : PLANES) {
        if (extent[flat] >= EPSILON)
            continue;
        const double longer = extent[a] - extent[b];
        const bool leaves_plane = std::abs(along.Along(axes[flat])) > EPSILON;
        if (leaves_plane || std::abs(longer) > Selection::Current().DistanceEdgeMin())
            return axes[longer > 0 ? a : b];
        return along;
    }
    return std::nullopt;
}

// Of the face on which both points lie; none: there is no such face, or the geometry is busy.
std::optional<Vector3d> T_Rectangle::NewRectangle::LevelLineTo(Select& end) const
{
    const auto geometry = Selection::geometry();
    const Geometries there = end.GetAbstractGeometries(true);
    if (!geometry || !there)
        return std::nullopt;
    const auto access = geometry->TryBVHAccess();
    for (const auto& one : access ? *there : AbstractGeometryList()) {
        const auto* face = dynamic_cast<const FaceGeometry*>(one.get());
        if (!face || !face->GetLocalPlane().Contains(start))
            continue;
        const Vector3d level = Vector3d::Cross(model().axes[1], face->GetLocalPlane().normal);
        if (level.magnitude() > EPSILON)
            return level.normalized();
    }
    return std::nullopt;
}

void T_Rectangle::NewRectangle::FitLength(Vector3d& end, const AdjustToken& token) const
{
    if (lock)
        end.SetAlong(along, lock->corner.Along(along));
    else
        FitSide(start, end, along, length, token);
}

void T_Rectangle::NewRectangle::FitWidth(Vector3d& end, const AdjustToken& token) const
{
    Vector3d to_side = end - start;
    to_side.SetAlong(along, 0);
    if (width.Fixed() != 0) {
        if (to_side.magnitude() > EPSILON)
            FitSide(start, end, to_side.normalized(), width, token);
        return;
    }
    const Vector3d across = Across(along), other = Vector3d::Cross(along, across);
    if (std::abs(to_side.Along(other)) < EPSILON)
        FitSide(start, end, across, width, token);
    else if (std::abs(to_side.Along(across)) < EPSILON)
        FitSide(start, end, other, width, token);
}

T_Rectangle::Corners T_Rectangle::NewRectangle::CornersTo(const Vector3d& end) const
{
    Corners corners{start, start, end, end};
    corners[1].SetAlong(along, end.Along(along));
    corners[3].SetAlong(along, start.Along(along));
    return corners;
}

// ── The locked side ──

std::optional<int> T_Rectangle::NewRectangle::SideAt(const Vector3d& hand) const
{
    const double near = Selection::Current().DistanceVertexMin();
    std::optional<int> found;
    for (int side = 0; corners && side < 4; ++side) {
        if (!hand.IsBetweenPoints((*corners)[size_t(side)], (*corners)[size_t(side + 1) % 4], near))
            continue;
        if (found)
            return std::nullopt; // at a corner
        found = side;
    }
    return found;
}

SnappingTool::RedLock T_Rectangle::ShownLock() const
{
    const SideLock& lock = *rectangle->lock;
    if (!lock.icon)
        return {};
    Vector3d icon = *lock.icon;
    if (lock.moves && rectangle->corners) {
        icon = (*rectangle->corners)[2];
        icon.SetAlong(rectangle->along, lock.icon->Along(rectangle->along));
    }
    return {LockResult::Locked, icon, "lock side"};
}

SnappingTool::RedLock T_Rectangle::HoverRedLock(const Vector3d& other_hand, bool click)
{
    if (rectangle->lock) {
        if (!click)
            return ShownLock();
        rectangle->lock.reset();
        rectangle->length.Fix(0);
        rectangle->width.Fix(0);
        click = false;
    }
    const auto side = rectangle->SideAt(other_hand);
    if (!side)
        return {};
    const Corners& corners = *rectangle->corners;
    const Vector3d from = corners[size_t(*side)], to = corners[size_t(*side + 1) % 4];
    const double length = Vector3d::Distance(from, to);
    if (length < EPSILON)
        return {};
    const Line line(from, (to - from) / length);
    const Vector3d icon = line.ProjectPointInside(other_hand);
    if (!click)
        return {LockResult::Unlocked, icon, "lock side"};
    rectangle->lock = SideLock{
        .corner = corners[*side % 2 ? 3 : 1], .icon = icon, .moves = *side == 1 || *side == 2};
    if (*side % 2) // it was the width: a typed one must not hold the other side, too
        std::swap(rectangle->length, rectangle->width);
    rectangle->length.Fix(length);
    rectangle->RunAlong(line.axis);
    return {LockResult::Locked, icon, "lock side"};
}

// ── The end ──

void T_Rectangle::HandleAccept()
{
    if (DrawsBase() || !rectangle->corners)
        return;
    const Corners& corners = *rectangle->corners;
    const Vector3d normal = Vector3d::Cross(corners[1] - corners[0], corners[3] - corners[0]);
    OverlayConvexPolygon(corners, normal, Selection::GetMaterial(Selection::ADD_COLOR)); // blinks
    const NativeTransform nat = ExecuteOp::GetNativeGroupTransform();
    RecordList edit = NewEdges(nat, corners, true);
    edit.push_back(KApplyGeometry::Named("Rectangle"));
    ExecuteOp::ExecuteOperations(nat, std::move(edit));
}

// After the base comes the width; a base without length is drawn again.
bool T_Rectangle::ContinueDragAfterAccept(Controller&, Ref<Controller>)
{
    if (!DrawsBase())
        return false;
    const Vector3d base = rectangle->base_end - rectangle->start;
    if (const double length = base.magnitude(); length > EPSILON) {
        rectangle->RunAlong(base / length);
        rectangle->lock = SideLock{.corner = rectangle->base_end};
        rectangle->length.Fix(length);
    }
    return true;
}

std::vector<PopupMenuItem> T_Rectangle::ToolMenuCommands(Controller& ctrl)
{
    if (rectangle) { // which number is which
        if (rectangle->length_label)
            rectangle->length_label->ChangeText("length");
        if (rectangle->width_label)
            rectangle->width_label->ChangeText("width");
    }
    const bool free_length = rectangle && !rectangle->lock;
    auto switch_mode =
        ForTool(*this, [](T_Rectangle& tool) { tool.in_two_steps = !tool.in_two_steps; });
    return {LockMenuItem(true),
            DistanceMenuItem("set length...", ctrl, free_length ? &rectangle->length : nullptr),
            DistanceMenuItem("set width...", ctrl, rectangle ? &rectangle->width : nullptr),
            PopupMenuItem::separator(),
            PopupMenuItem("2-steps rotated rectangle", PopupMenuItem::CheckedIf(in_two_steps),
                          switch_mode, "To draw a rectangle that is\nnot aligned on any axis")};
}
