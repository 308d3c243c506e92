#include "dyncomp/T_EditAnimation.h"

#include "dyncomp/T_Animation.h"
#include "engine/platform/Numbers.h"
#include "engine/scene/Template.h"
#include "link/EditRecords.h"
#include "link/ExecuteOp.h"
#include "link/IUserSide.h"
#include "link/NetworkConn.h"
#include "wire/KApplyGeometry.h"

using namespace engine;

ENGINE_COMPONENT(T_EditAnimation)

namespace {

constexpr int ANYTHING = SnapCodes::ACCEPT_REFERENTIAL | SnapCodes::ACCEPT_ANYGROUP;
constexpr float RING = 0.12f, RING_INSIDE = 0.096f; // radii in metres of the room
constexpr double ROUND_ANGLE = 15;                  // degrees, inside of the ring
constexpr double NO_CHANGE = 1e-5;                  // inches or degrees
constexpr int PULSE = 400;                          // microseconds

Selection& Scale()
{
    return Selection::Current();
}
Color AxisColor(int axis, bool bright = true)
{
    const int bit = 1 << axis;
    return Selection::COLOR_FOR_ALIGNMENT.at(size_t(bright ? bit : bit ^ 7));
}
OverlayDrawing::Mat AxisMaterial(int axis, bool bright = true)
{
    return Selection::GetMaterial(AxisColor(axis, bright));
}

// Bit i: the group's own placement doesn't keep axis i. The desktop turns such groups about one of
// their axes alone.
int TiltedAxes(const GroupGeometry& ggeom)
{
    constexpr double EPSILON = 1e-5;
    const Matrix4x4d placement = Animator::OwnPlacement(ggeom);
    if (placement.NegativeDet() || ggeom.matrix().NegativeDet())
        return -1; // and none at all if it is mirrored
    int tilted = 0;
    for (int axis = 0; axis < 3; ++axis) {
        const Vector3d unit = Vector3d::FromAxis(axis), placed = placement.MultiplyVector(unit);
        if (Vector3d::Cross(unit, placed).sqrMagnitude() > EPSILON ||
            Vector3d::Dot(unit, placed) < EPSILON)
            tilted |= 1 << axis;
    }
    return tilted;
}

} // namespace

double T_EditAnimation::Edit::AngleOf(const Vector3d& point) const
{
    const Vector3d lever = InParent(point - center);
    return glm::degrees(std::atan2(lever[(direction + 2) % 3], lever[(direction + 1) % 3]));
}

void T_EditAnimation::StartEditingAnimation(T_Animation& t_animation, const Group& animate_ggeom)
{
    t_animation.plays.DeactivateAnimations(false, false);
    auto access = Selection::geometry()->WaitReadAccess();
    Edit begun{.t_animation = &t_animation, .ggeom = animate_ggeom};
    begun.center = Vector3d(animate_ggeom->matrix().ExtractPosition());
    if (auto around = animate_ggeom->Parent())
        begun.rot = Quaterniond(
            (around->matrix() * around->gdef->cdef->ContentFrame().transform).ExtractRotation());
    for (int axis = 0; axis < 3; ++axis)
        begun.rulers[size_t(axis)].SetOrientation(begun.InModel(axis, 1),
                                                  begun.InModel((axis + 2) % 3, 1));
    begun.tilted = TiltedAxes(*animate_ggeom);
    begun.start = std::make_shared<InputPoint>();
    begun.bounds = access->ComputeBounds(*animate_ggeom->gdef->cdef);
    edit.Begin(std::move(begun));
}

void T_EditAnimation::HandleDrag(Controller& follow_ctrl, Ref<Controller> other_ctrl)
{
    if (!edit->dragging)
        HandleWaitAxis(follow_ctrl, other_ctrl);
    else
        DrawPreview(edit->rings ? Rotate(follow_ctrl, other_ctrl) : Move(follow_ctrl, other_ctrl));
}

// ── Choosing ──

void T_EditAnimation::HandleWaitAxis(Controller& follow_ctrl, Ref<Controller> other_ctrl)
{
    Pick closest = FindClosest(follow_ctrl, ANYTHING);
    AddOtherInputPoints(other_ctrl);
    if (const Subspace on_rings = FindRings(closest->GetPoint())) {
        closest = Select::GiveUpSelection(on_rings->ProjectPointInside(closest->GetPoint()));
        AlignmentHapticFeedback(on_rings, follow_ctrl, true);
    } else {
        AutoAdjust(closest, {.hovering = true, .follow_ctrl = &follow_ctrl});
    }
    edit->start->SetPosition(closest->GetPoint());
    edit->t_animation->plays.ActivateAnimationForEdit(follow_ctrl, edit->ggeom);
    DrawChoice(follow_ctrl, closest->GetPoint());
}

Subspace T_EditAnimation::FindRings(const Vector3d& point)
{
    const double near = Scale().DistanceFaceMin();
    const Vector3d from_center = point - edit->center;
    const double distance = from_center.magnitude();
    edit->rings = 0;
    if (distance >= near + Scale().ScaleDistance(RING) ||
        distance <= Scale().ScaleDistance(RING_INSIDE) - 0.3 * near)
        return nullptr;
    Subspace where = WholeSpace::singleton();
    const Vector3d in_parent = edit->InParent(from_center);
    for (int axis = 0; axis < 3; ++axis)
        if (std::abs(in_parent[axis]) < near &&
            AffineSubspace::TryIntersect(where, AffineSpace::Plane::FromPointAndNormal(
                                                    edit->center, edit->InModel(axis, 1)))) {
            edit->rings |= 1 << axis;
            edit->direction = axis;
        }
    if (where->Dimension() == 1 || where->Dimension() == 2)
        return where;
    edit->rings = 0;
    return nullptr;
}

void T_EditAnimation::DrawChoice(Controller& ctrl, const Vector3d& point) const
{
    const bool turns = edit->rings != 0;
    CustomHint(ctrl, turns ? "rotate" : "move");
    OverlayPointer(point, turns ? Look(Vector3(edit->center - point)) : GetRot(ctrl),
                   turns ? rotatePointer : movePointer);
    for (int axis = 0; axis < 3; ++axis) {
        DrawRuler(axis, edit->rings & 1 << axis);
        if (turns)
            continue;
        const Vector3d arm =
            edit->InModel(axis, Scale().DistanceFaceMin() + Scale().ScaleDistance(RING));
        OverlayEdge(point - arm, point + arm, AxisMaterial(axis));
    }
}

void T_EditAnimation::DrawRuler(int axis, bool chosen) const
{
    constexpr float AROUND = 1.02f;               // times its radius
    constexpr Color PALE{0.92f, 0.92f, 0.92f, 1}; // so that dark rings show before dark models
    constexpr int STEPS = 48;
    const auto& ruler = edit->rulers[size_t(axis)];
    const double radius = CircularRuler::OverlayRuler(edit->center, ruler, RING, chosen ? 0 : 1,
                                                      AxisColor(axis, chosen));
    CircularRuler::OverlayRuler(edit->center, ruler, AROUND * RING, 1, PALE);
    std::array<Vector3d, STEPS> ring; // lines of one pixel are too thin to aim at
    for (int i = 0; i < STEPS; ++i) {
        const double angle = 2 * M_PI * i / STEPS;
        ring[size_t(i)] =
            edit->center +
            (ruler.start * std::cos(angle) + ruler.Upwards() * std::sin(angle)) * radius;
    }
    OverlayLoop(ring, AxisMaterial(axis, chosen),
                {.thickness = chosen ? THICK_LINE : HALFTHICK_LINE});
}

bool T_EditAnimation::ContinueDragAfterAccept(Controller&, Ref<Controller>)
{
    constexpr int MOST = 200000; // faces and edges that are copied
    if (edit->dragging)
        return false;
    edit->dragging = true;
    edit->copy = TransferTemporarilyAllContent({edit->ggeom}, groupAnimMeshPrefab,
                                               {.total_size_limit = MOST});
    return true;
}

// ── Turning ──

Matrix4x4d T_EditAnimation::Rotate(Controller& follow_ctrl, Ref<Controller> other_ctrl)
{
    Pick closest = FindClosest(follow_ctrl, ANYTHING);
    AddOtherInputPoints(other_ctrl);
    AutoAdjust(closest, {.follow_ctrl = &follow_ctrl});
    const Vector3d point = closest->GetPoint(), start = edit->start->GetPosition();
    if (edit->near_start) {
        const Vector3d lever = edit->InParent(point - edit->center);
        double nearest = std::numeric_limits<double>::infinity();
        for (int axis = 0; axis < 3; ++axis)
            if (edit->rings & 1 << axis && std::abs(lever[axis]) < nearest) {
                nearest = std::abs(lever[axis]);
                edit->direction = axis;
            }
        edit->start_angle = edit->AngleOf(start);
    }
    edit->near_start = Vector3d::Distance(point, start) < Scale().DistanceVertexMin();
    edit->refused = false;
    if (edit->near_start && std::abs(edit->angle) < 90) {
        edit->angle = 0;
        for (int axis = 0; axis < 3; ++axis)
            if (edit->rings & 1 << axis)
                DrawRuler(axis, true);
        CustomHint(follow_ctrl, "rotate");
    } else if (edit->tilted & 1 << edit->direction) {
        edit->refused = true;
        OverlayPointer(GetPos(follow_ctrl), GetRot(follow_ctrl), Scale().cantUseToolPrefab);
        CustomHint(follow_ctrl, "can't rotate");
    } else {
        FollowAngle(follow_ctrl, point);
        DrawRuler(edit->direction, true);
        DrawAngle(point);
        CustomHint(follow_ctrl, "rotate");
        return Turned(edit->angle);
    }
    return Matrix4x4d::identity;
}

// It goes on beyond half a turn, by up to one turn more.
void T_EditAnimation::FollowAngle(Controller& ctrl, const Vector3d& point)
{
    double angle = edit->AngleOf(point) - edit->start_angle;
    angle -= angle > 180 ? 360 : angle < -180 ? -360 : 0;
    angle += 360 * std::clamp(RoundEven((edit->angle - angle) / 360), -1.0, 1.0);
    if (Vector3d::Distance(point, edit->center) < Scale().ScaleDistance(RING)) {
        angle = ROUND_ANGLE * RoundEven(angle / ROUND_ANGLE);
        if (angle != edit->angle)
            ctrl.HapticPulse(PULSE);
    }
    edit->angle = angle;
}

Matrix4x4d T_EditAnimation::Turned(double degrees) const
{
    const Quaterniond turn = Quaterniond::AngleAxis(degrees, edit->InModel(edit->direction, 1));
    return Matrix4x4d::GetTranslationRotationMatrix(edit->center - turn * edit->center, turn);
}

void T_EditAnimation::DrawAngle(const Vector3d& point) const
{
    constexpr double STEP = 12; // degrees
    const Vector3d &center = edit->center, start = edit->start->GetPosition();
    auto pie = ManyLines(AxisMaterial(edit->direction), THICK_LINE);
    pie->Add(center, start);
    Vector3d last = start;
    const int steps = int(std::abs(edit->angle) / STEP) + 3;
    for (int step = 1; step <= steps; ++step) {
        const Vector3d next = Turned(edit->angle * step / steps).MultiplyPoint(start);
        pie->Add(last, next);
        last = next;
    }
    pie->Add(last, center);
    const Vector3d axis = edit->InModel(edit->direction, 1);
    const Vector3d level = point - axis * Vector3d::Dot(point - center, axis);
    const Mat grey = Selection::GetMaterial({0.5f, 0.5f, 0.5f, 1});
    OverlayEdge(point, level, grey);
    OverlayEdge(level, center, grey);
}

// ── Moving ──

Matrix4x4d T_EditAnimation::Move(Controller& follow_ctrl, Ref<Controller> other_ctrl)
{
    const double typed = edit->length.Fixed();
    Pick closest = FindClosest(follow_ctrl, ANYTHING | (typed > 0 ? SnapCodes::IGN_VERTEX : 0));
    AddOtherInputPoints(other_ctrl);
    AdjustToken token = AutoAdjustStart(closest, {.follow_ctrl = &follow_ctrl}, edit->start);
    const Vector3d start = edit->start->GetPosition();
    const Vector3d way = edit->InParent(closest->GetPoint() - start);
    if (edit->near_start) {
        const Vector3d size(std::abs(way.x), std::abs(way.y), std::abs(way.z));
        edit->direction = size.x > size.y && size.x > size.z ? 0 : size.y > size.z ? 1 : 2;
    }
    edit->near_start = way.magnitude() < Scale().DistanceVertexMin();

    double length = way[edit->direction];
    if (std::abs(length) > AffineSubspace::EPSILON && typed > 0) {
        length = length < 0 ? -typed : typed;
    } else if (std::abs(length) > AffineSubspace::EPSILON) {
        const Vector3d axis = model().axes[size_t(edit->direction)].normalized();
        const Line line(start, axis);
        double along = Vector3d::Dot(axis, closest->GetPoint() - start);
        if (token.subspace->Contains(line) &&
            line.AbsoluteDistanceToPoint(closest->GetPoint()) < Scale().DistanceEdgeMin() &&
            TryRoundDistanceToCmScale(along)) {
            closest = Select::GiveUpSelection(start + axis * along);
            token.subspace = SinglePoint(closest->GetPoint()).Shared();
            length = edit->InParent(axis * along)[edit->direction];
        }
    }
    AutoAdjustDone(closest, token);
    edit->backwards = length < 0;
    const Vector3d moved = edit->InModel(edit->direction, length);
    OverlayDistanceKeypad(other_ctrl, start, start + moved, edit->length);
    CustomHint(follow_ctrl, "move");
    DrawMove(follow_ctrl, closest->GetPoint(), moved);
    return Matrix4x4d::GetTranslationMatrix(moved);
}

void T_EditAnimation::DrawMove(Controller& ctrl, const Vector3d& point, const Vector3d& way) const
{
    const Vector3d start = edit->start->GetPosition(), end = start + way;
    const int axis = edit->direction;
    if (way.magnitude() <= AffineSubspace::EPSILON) {
        OverlayPointer(point, GetRot(ctrl), movePointer);
        return;
    }
    const auto across = AffineSpace::Plane::FromPointAndNormal(point, way.normalized());
    OverlayPointer(point, GetRotConstrained(ctrl, across), movePointer);
    OverlayPointer(end, Quaternion(1, 0, 0, 0), Scale().verySmallSpherePrefab, AxisMaterial(axis));
    OverlayEdge(start, end, AxisMaterial(axis), {.thickness = THICK_LINE});
    OverlayEdge(point, end, AxisMaterial(axis, false));
}

void T_EditAnimation::DrawPreview(const Matrix4x4d& pose) const
{
    OverlayBoxEdges(NotAlignedBounds(edit->bounds, pose * edit->ggeom->matrix()), groupAnimMat,
                    {.thickness = HALFTHICK_LINE});
    if (!edit->copy)
        return;
    edit->copy->transform->SetLocalPosition(pose.ExtractPosition());
    edit->copy->transform->SetLocalRotation(pose.ExtractRotation());
}

std::vector<PopupMenuItem> T_EditAnimation::ToolMenuCommands(Controller& ctrl)
{
    const bool moves = edit && edit->dragging && edit->rings == 0;
    return {DistanceMenuItem("set distance...", ctrl, moves ? &edit->length : nullptr)};
}

// ── The end ──

void T_EditAnimation::HandleCancel()
{
    if (edit)
        Destroy(edit->copy);
}

// After an update the group may be gone, and another one in its place.
void T_EditAnimation::DeactivateLocalSelection()
{
    if (!edit || !CurrentlyUsingThisTool())
        return;
    const auto geometry = edit->ggeom->geometry.lock();
    const auto around = edit->ggeom->Parent();
    bool there = false;
    if (geometry && around) {
        auto access = geometry->WaitReadAccess();
        there = std::find(around->children.begin(), around->children.end(), edit->ggeom) !=
                around->children.end();
    }
    if (!there)
        Cancel();
}

void T_EditAnimation::HandleAccept()
{
    if (!edit->dragging)
        return;
    HandleCancel();
    if (edit->refused) {
        SuggestFixRotation();
        return;
    }
    const NativeTransform nat = ExecuteOp::GetNativeGroupTransform();
    constexpr std::array DESKTOP_AXIS{0, 2, 1}; // its Z is up
    auto record = NewRecord<KSetAnimation>();
    record->group_id = edit->ggeom->gdef->group_id;
    record->mask = KSetAnimation::M_SET_AMOUNT;
    record->varindex = DESKTOP_AXIS.at(size_t(edit->direction));
    if (edit->rings) {
        record->varindex += 3;
        record->amount = -edit->angle;
    } else {
        const double length = edit->backwards ? -edit->length.Current() : edit->length.Current();
        Vector3d way = edit->InModel(edit->direction, length);
        NativeTransform around_it; // not that of the opened group, if it lies deeper
        if (auto around = edit->ggeom->Parent()) {
            way = around->inverse_original().MultiplyVector(way);
            if (const auto native = around->gdef->cdef->native_transform)
                around_it = *native;
        }
        record->amount = around_it.Vector3aAlongAxis(way, edit->direction);
    }
    if (std::abs(record->amount) < NO_CHANGE)
        return;
    const auto t_animation = edit->t_animation;
    t_animation->plays.PlayAfterUpdate(
        record->group_id,
        ExecuteOp::ExecuteOperations(nat, {record, KApplyGeometry::Named("Edit Animation")}));
}

void T_EditAnimation::SuggestFixRotation() const
{
    MessageBoxRequest box;
    box.title = "Cannot rotate";
    if (edit->tilted != MIRRORED)
        box.text = "This component instance is already rotated along other axes. SketchUp only "
                   "supports dynamic components that rotate around one axis.";
    else if (auto around = edit->ggeom->Parent(); around && around->matrix().NegativeDet())
        box.text = "This component instance is inside a group that is itself mirrored. Quorvane "
                   "cannot make rotating dynamic components in this situation.";
    else
        box.text = "This component instance is mirrored (one of its axes is flipped). SketchUp "
                   "only supports non-mirrored transforms on dynamic components.";
    NetworkConn::ShowMessageBox(box);
}
