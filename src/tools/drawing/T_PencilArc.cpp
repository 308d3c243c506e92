#include "tools/drawing/T_PencilArc.h"

#include "engine/platform/Numbers.h"
#include "engine/scene/Template.h"
#include "link/EditRecords.h"
#include "link/ExecuteOp.h"
#include "link/NetworkConn.h"
#include "wire/KApplyGeometry.h"

using namespace engine;

ENGINE_COMPONENT(T_PencilArc)

namespace {

constexpr double EPSILON = Selection::EPSILON;

} // namespace

void T_PencilArc::InitializeTool()
{
    KApplyGeometry::SetIcon("Arc", GetToolPrefab());
    KApplyGeometry::SetIcon("Arc (straight)", GetToolPrefab());
}

bool T_PencilArc::HandleHover(Controller& ctrl)
{
    Pick closest = HoverStart(ctrl, "arc", Selection::SELECTED_COLOR);
    OverlayPointer(closest->GetPoint(), GetRot(ctrl), pencilArcStart, GetMirror(ctrl));
    if (!PressDown(ctrl))
        return false;
    NewArc found;
    found.start = found.end = found.middle = closest->GetPoint();
    found.guide = std::make_shared<InputPoint>();
    found.guide->SetPosition(found.start);
    found.middle_guide = std::make_shared<InputPoint>();
    found.ignore_snaps = IgnoreSnaps::AtPoint(found.start);
    if (const auto geometry = Selection::geometry())
        found.at_start.Read(*closest, *geometry->WaitBVHAccess());
    arc.Begin(std::move(found));
    ShowSegments();
    return true;
}

// ── Dragging ──

void T_PencilArc::HandleDrag(Controller& follow_ctrl, Ref<Controller> other_ctrl)
{
    OtherHandStays();
    arc->curve.reset();
    arc->has_bulge = false;
    const bool chord_is_fixed = arc->chord.Fixed() != 0;
    if (chord_is_fixed && !arc->HoldChord()) {
        Cancel();
        return;
    }
    if (!other_ctrl || chord_is_fixed)
        arc->two_hands = TwoHands::No;
    const bool alone = arc->two_hands == TwoHands::No;
    const Ref<Controller> follow(&follow_ctrl), none;
    const Ref<Controller> end_hand = chord_is_fixed ? none : follow;
    const Ref<Controller> bulge_hand = chord_is_fixed ? follow : alone ? none : other_ctrl;
    const Ref<Controller> keypad_hand = alone ? other_ctrl : none;

    if (end_hand)
        DragEnd(*end_hand);
    if (arc->start != arc->end) {
        arc->middle = arc->ChordMiddle();
        if (bulge_hand)
            DragMiddle(*bulge_hand);
        if (end_hand)
            CustomHintAndInputPoint(*end_hand, arc->end_pick,
                                    "arc end" + arc->end_pick->GetText(" at "));
        if (Vector3d::Distance(arc->middle, arc->ChordMiddle()) < EPSILON) {
            arc->line = {arc->start, arc->end};
            arc->tangent_at_start = arc->tangent_at_end = false;
            OverlayEdgeForAlignment(arc->end, arc->start, THICK_LINE);
        } else {
            DrawCurve(end_hand, *bulge_hand);
            OverlayDistanceKeypad(keypad_hand, arc->ChordMiddle(), arc->middle, arc->bulge);
        }
    }
    if (alone)
        AddOtherInputPoints(other_ctrl, end_hand ? "two-handed shape" : "");
    const auto label = OverlayDistanceKeypad(keypad_hand, arc->start, arc->end, arc->chord);
    if (end_hand)
        WatchSecondTrigger(other_ctrl, label);
}

bool T_PencilArc::NewArc::HoldChord()
{
    const Vector3d along = end - start;
    const double length = along.magnitude();
    if (std::abs(chord.Fixed() - length) <= EPSILON)
        return true;
    if (length < EPSILON)
        return false;
    end = start + along * (chord.Fixed() / length);
    at_end = {}; // it has left what the hand was at
    return true;
}

void T_PencilArc::DragEnd(Controller& hand)
{
    arc->end_pick = FindClosest(hand, ANYTHING);
    AutoAdjust(arc->end_pick,
               {.align_isocele = true,
                .fixed_distance_origin = arc->start,
                .allow_lock_current_line = true,
                .follow_ctrl = &hand,
                .ignore_snaps = arc->ignore_snaps},
               arc->guide);
    arc->end = arc->end_pick->GetPoint();
    arc->end_pick->FlashSnatchIcon(false);
    OverlayPointer(arc->end, GetRot(hand), pencilArcEnd, GetMirror(hand));
    if (const auto geometry = Selection::geometry())
        if (auto access = geometry->TryBVHAccess()) // else as in the last frame
            arc->at_end.Read(*arc->end_pick, *access);
}

// The bulge stands on the plane in the middle between both ends.
void T_PencilArc::DragMiddle(Controller& hand)
{
    const Vector3d from = arc->ChordMiddle(), chord = (arc->end - arc->start).normalized();
    arc->middle_guide->SetPositionWithForcedPlaneDirection(from, chord);
    Pick closest = FindClosest(hand, ANYTHING);
    const AdjustToken token = AutoAdjustStart(closest,
                                              {.fixed_distance_origin = from,
                                               .fixed_distance_origin_not_for_remotes = true,
                                               .follow_ctrl = &hand},
                                              arc->middle_guide);
    AutoAdjustDone(closest, token);
    CustomHintAndInputPoint(hand, closest, "bulge" + closest->GetText(" to "));
    closest->FlashSnatchIcon(false);
    const Vector3d point = closest->GetPoint();
    OverlayPointer(point, GetRot(hand), pencilArcMiddle, GetMirror(hand));

    arc->has_bulge = true;
    arc->bulge_point = point;
    arc->middle = AffineSpace::Plane::FromPointAndNormal(from, chord).ProjectPointInside(point);
    arc->has_bulge_line =
        token.ip_overlay_drawn && Vector3d::Distance(arc->middle, point) <= EPSILON;
    const double bulge = Vector3d::Distance(arc->middle, from);
    if (arc->bulge.Fixed() != 0 && bulge > EPSILON)
        arc->middle = from + (arc->middle - from) * (arc->bulge.Fixed() / bulge);
}

void T_PencilArc::DrawCurve(Ref<Controller> end_hand, Controller& bulge_hand)
{
    const Vector3d from = arc->ChordMiddle();
    const double bulge = Vector3d::Distance(arc->middle, from);
    const double half_chord = Vector3d::Distance(arc->start, from);
    Curve curve;
    curve.towards_chord = (from - arc->middle) / bulge;
    curve.center = from + curve.towards_chord * ((half_chord * half_chord / bulge - bulge) / 2);
    SnapToTangents(curve, end_hand, bulge_hand);
    const double beyond_chord = (curve.center - from).Along(curve.towards_chord);
    curve.half_angle = std::atan2(half_chord, beyond_chord);
    curve.radius = std::hypot(half_chord, beyond_chord);

    const Vector3d to_start = (arc->start - from) / half_chord;
    arc->line = {arc->start};
    for (int i = 1; i < nsides; ++i) {
        const double angle = curve.half_angle * (2.0 * i - nsides) / nsides;
        arc->line.push_back(curve.center - curve.towards_chord * (std::cos(angle) * curve.radius) -
                            to_start * (std::sin(angle) * curve.radius));
    }
    arc->line.push_back(arc->end);
    const bool is_tangent = arc->tangent_at_start || arc->tangent_at_end;
    OverlayLoop(arc->line, is_tangent ? newArcTangentMat : newArcMat,
                {.thickness = THICK_LINE, .closed = false});
    arc->curve = curve;
    if (is_tangent)
        return;
    OverlayEdge(arc->bulge_point, arc->middle, middleLineMat);
    if (!arc->has_bulge_line)
        OverlayEdge(from, arc->middle, Selection::GetMaterial(Selection::COLOR_FOR_ALIGNMENT[0]));
}

// ── Tangents ──

void T_PencilArc::Touched::Read(Select& pick, const Geometry::BVHAccess&)
{
    *this = {};
    const Geometries there = pick.GetAbstractGeometries(true);
    const Vector3d point = pick.GetPoint();
    for (const auto& geometry : there ? *there : AbstractGeometryList()) {
        for (const SymEdge& edge : geometry->EnumEdges())
            if (edge.v1 != edge.v2 && point.IsBetweenPoints(edge.v1, edge.v2, EPSILON))
                edges.push_back(edge);
        if (auto face = std::dynamic_pointer_cast<FaceGeometry>(geometry)) {
            faces.push_back(face);
            normals.push_back(face->GetLocalPlane().normal);
        }
    }
}

// Both ends may hold the centre, the end only as far as the start has left it free.
void T_PencilArc::SnapToTangents(Curve& curve, Ref<Controller> end_hand, Controller& bulge_hand)
{
    Subspace centers = Line(arc->ChordMiddle(), curve.towards_chord).Shared();
    const bool at_start = IsTangent(arc->at_start, arc->start, curve, centers);
    const bool at_end = IsTangent(arc->at_end, arc->end, curve, centers);
    if (at_start || at_end)
        curve.center = centers->ProjectPointInside(curve.center);
    if (at_start && !arc->tangent_at_start)
        SendHapticPulse(bulge_hand, false);
    if (at_end && !arc->tangent_at_end)
        SendHapticPulse(end_hand ? *end_hand : bulge_hand, false);
    arc->tangent_at_start = at_start;
    arc->tangent_at_end = at_end;
}

bool T_PencilArc::IsTangent(const Touched& touched, const Vector3d& point, const Curve& curve,
                            Subspace& centers) const
{
    const Vector3d to_center = curve.center - point;
    const Vector3d normal = // of the arc's plane
        Vector3d::Cross(curve.towards_chord, (arc->end - arc->start).normalized());
    // Where the centre has to lie for that: on a line through the point, or on a plane.
    auto hold = [&](const AffineSubspace& across) {
        Subspace center = Line(arc->ChordMiddle(), curve.towards_chord).Shared();
        if (!AffineSubspace::TryIntersect(center, across) || center->Dimension() != 0 ||
            !centers->Contains(*center))
            return false;
        centers = center;
        return true;
    };
    auto nearest = [&](const auto& things, auto direction) {
        double best = Selection::Current().DistanceVertexMin();
        std::optional<size_t> found;
        for (size_t i = 0; i < things.size(); ++i) {
            const Vector3d towards = direction(things[i]);
            if (towards == Vector3d::zero)
                continue;
            const double off = (to_center - Vector3d::Project(to_center, towards)).magnitude();
            if (off < best) {
                best = off;
                found = i;
            }
        }
        return found;
    };

    const auto edge = nearest(touched.edges, [&](const SymEdge& one) {
        const Vector3d along = one.v2 - one.v1;
        const bool in_plane = std::abs(along.Along(normal)) <= EPSILON;
        return in_plane ? Vector3d::Cross(along, normal) : Vector3d::zero;
    });
    if (edge) {
        const auto& [a, b] = touched.edges[*edge];
        if (hold(AffineSpace::Plane::FromPointAndNormal(point, (b - a).normalized()))) {
            OverlayEdge(a, b, tangentEdgeMat, {.thickness = THICKER_LINE});
            return true;
        }
    }
    const auto face = nearest(touched.normals, [](const Vector3d& one) { return one; });
    if (!face || !hold(Line(point, touched.normals[*face])))
        return false;
    if (auto access = Selection::geometry()->TryReadAccess()) {
        const FaceGeometry& tangent = *touched.faces[*face];
        OverlayFace(*tangent.fdef, tangentFaceMat, {.transform = tangent.group_geom->matrix()});
    }
    return true;
}

// ── Two hands ──

void T_PencilArc::WatchSecondTrigger(Ref<Controller> other_ctrl, Ref<O_TextHint> label)
{
    if (!other_ctrl)
        return;
    const bool at_label = label && label->other_ctrl_hovers_here;
    if (arc->two_hands == TwoHands::No && !at_label && PressDown(*other_ctrl))
        arc->two_hands = TwoHands::Starting;
    else if (arc->two_hands == TwoHands::Starting && !other_ctrl->triggerPressed())
        arc->two_hands = TwoHands::Yes;
}

// ── The end ──

void T_PencilArc::HandleAccept()
{
    if (arc->start == arc->end || !arc->has_bulge)
        return;
    OverlayLoop(arc->line, newArcMat, {.closed = false}); // blinks
    const NativeTransform nat = ExecuteOp::GetNativeGroupTransform();
    RecordList edit;
    if (!arc->curve || SceneLoader::Get<NetworkConn>()->OpenGroupsNatively()) {
        edit = NewEdges(nat, arc->line);
    } else {
        const Curve& curve = *arc->curve;
        const Vector3d normal = Vector3d::Cross(curve.towards_chord, arc->end - arc->start);
        auto record = NewRecord<KArc>();
        record->center = KApplyGeometry::Vec3a(curve.center);
        record->xaxis = KApplyGeometry::Vec3a(-curve.towards_chord);
        record->normal = KApplyGeometry::Vec3a(-normal.normalized());
        record->radius = KApplyGeometry::Scale(curve.radius);
        record->start_angle = -curve.half_angle;
        record->end_angle = curve.half_angle;
        record->numsegs = nsides;
        edit.push_back(record);
    }
    edit.push_back(KApplyGeometry::Named(arc->curve ? "Arc" : "Arc (straight)"));
    ExecuteOp::ExecuteOperations(nat, std::move(edit));
}

// With one hand, the bulge comes after the end.
bool T_PencilArc::ContinueDragAfterAccept(Controller&, Ref<Controller>)
{
    const double chord = Vector3d::Distance(arc->start, arc->end);
    if (arc->has_bulge || arc->chord.Fixed() != 0 || chord < EPSILON)
        return false;
    arc->chord.Fix(chord);
    ShowSegments();
    return true;
}

// ── Segments ──

void T_PencilArc::SetSegments(int number)
{
    nsides = std::clamp(number, NSIDES_MIN, NSIDES_MAX);
    if (arc)
        ShowSegments();
}

void T_PencilArc::ShowSegments()
{
    SetTextOnControllersWithWheel("<size=180>" + NumberText(double(nsides)) + "</size>\nsegs");
}

std::vector<PopupMenuItem> T_PencilArc::ToolMenuCommands(Controller& ctrl)
{
    std::vector<PopupMenuItem> items;
    AddDigitsMenu(items, "number of segments",
                  {{2, 3, 4, 5, 6, 7, 8, 9},
                   {10, 12, 15, 16, 18, 20, 24, 25},
                   {27, 30, 32, 36, 40, 45, 48, 50}},
                  nsides, ForTool(*this, &T_PencilArc::SetSegments));
    items.push_back(PopupMenuItem::separator());
    items.push_back(DistanceMenuItem("set length...", ctrl, arc ? &arc->chord : nullptr));
    items.push_back(
        DistanceMenuItem("set bulge...", ctrl, arc && arc->curve ? &arc->bulge : nullptr));
    return items;
}
