#include "tools/drawing/T_Offset.h"

#include "engine/scene/Template.h"
#include "link/ExecuteOp.h"
#include "tools/drawing/SelectedShape.h"
#include "wire/KApplyGeometry.h"

using namespace engine;

ENGINE_COMPONENT(T_Offset)

namespace {

constexpr double EPSILON = Selection::EPSILON;
constexpr Quaternion UNTURNED{1, 0, 0, 0};
constexpr const char* NEITHER_FACE_NOR_EDGES = "must select one face, or several edges";

// In any order and direction before, one after the other afterwards; false: they aren't one path.
bool OrderAsPath(std::vector<SymEdge>& edges)
{
    size_t placed = 1;
    bool turned = false;
    while (placed < edges.size()) {
        const Vector3d end = edges[placed - 1].v2;
        const auto next =
            std::find_if(edges.begin() + ptrdiff_t(placed), edges.end(),
                         [&](const SymEdge& e) { return e.v1 == end || e.v2 == end; });
        if (next != edges.end()) {
            if (next->v1 != end)
                *next = next->Reverse();
            std::swap(edges[placed++], *next);
            continue;
        }
        if (turned)
            return false;
        turned = true; // go on from its other end
        std::reverse(edges.begin(), edges.begin() + ptrdiff_t(placed));
        for (size_t i = 0; i < placed; ++i)
            edges[i] = edges[i].Reverse();
    }
    return true;
}

} // namespace

void T_Offset::InitializeTool()
{
    KApplyGeometry::SetIcon("Offset", GetToolPrefab());
}

// ── What is copied ──

T_Offset::Source T_Offset::FindSource(Controller& ctrl)
{
    if (SelectedShape::IsThere())
        return FromSelection(ctrl);
    const Pick closest = FindClosest(ctrl, SnapCodes::ONLY_FACE | SnapCodes::ACCEPT_SUBGROUP);
    AlignmentHapticFeedback(*closest, ctrl, true);
    if (closest->IfFace())
        return {.outline = FromFace(ctrl, closest, closest->GetPoint())};
    if (closest->IfGroup())
        return {.refusal = "can't offset" + closest->GetText(" ")};
    return {.refusal = SelectedShape::Refusal("offset")};
}

T_Offset::Source T_Offset::FromSelection(Controller& ctrl)
{
    if (const std::string refusal = SelectedShape::Refusal("offset"); !refusal.empty())
        return {.refusal = refusal};
    std::shared_ptr<Selection::SelectOnFace> face;
    std::vector<SymEdge> edges;
    for (const Pick& one : Selection::Current().currently_selected) {
        if (auto on_face = std::dynamic_pointer_cast<Selection::SelectOnFace>(one)) {
            if (face)
                return {.refusal = NEITHER_FACE_NOR_EDGES};
            face = on_face;
        } else {
            edges.push_back(dynamic_cast<const Selection::SelectAlongEdge&>(*one).AsEdge());
        }
    }
    if (face) {
        const auto access = Selection::geometry()->TryReadAccess();
        for (const SymEdge& edge : edges)
            if (access && face->face && !face->face->ContainsEdge(edge))
                return {.refusal = NEITHER_FACE_NOR_EDGES};
        return {.outline = FromFace(ctrl, face, GetPos(ctrl))};
    }
    // Ordering a long path takes a while, and the selection seldom changes.
    const IdentityToken version = Selection::Current().currently_selected.Version();
    if (selected_path_version != version) {
        selected_path = FromEdges(std::move(edges));
        selected_path_version = version;
    }
    if (selected_path.outline)
        selected_path.outline->hand = GetPos(ctrl);
    return selected_path;
}

T_Offset::Source T_Offset::FromEdges(std::vector<SymEdge> edges)
{
    std::vector<Vector3d> ends;
    for (const auto& [a, b] : edges)
        ends.insert(ends.end(), {a, b});
    const Subspace common = AffineSubspace::UnionOfPoints(ends);
    if (common->Dimension() == 3)
        return {.refusal = "selected edges are not coplanar"};
    const auto plane = common->IfPlane();
    if (!plane)
        return {.refusal = NEITHER_FACE_NOR_EDGES};
    if (!OrderAsPath(edges))
        return {.refusal = "selected edges must form a path"};
    Outline path{.points = {edges.front().v1}, .plane = *plane};
    for (const SymEdge& edge : edges)
        path.points.push_back(edge.v2);
    path.closed = path.points.back() == path.points.front();
    if (path.closed)
        path.points.pop_back();
    return {.outline = std::move(path)};
}

// Its outer border. While the model is busy: the one that this hand saw last.
T_Offset::Outline T_Offset::FromFace(Controller& ctrl, const Pick& pick, const Vector3d& hand)
{
    Outline& border = ctrl.GetAdditionalData(last_borders);
    const auto& face = std::static_pointer_cast<Selection::SelectOnFace>(pick)->face;
    if (auto access = Selection::geometry()->TryReadAccess(); access && face) {
        border.points.assign(face->loop.begin(), face->loop.end());
        border.plane = face->plane;
        border.closed = true;
    }
    border.hand = hand;
    CustomHintSticky(ctrl, pick, "offset");
    FlashFlat(ctrl, pick, Selection::ADD_COLOR);
    return border;
}

// ── The outline ──

SymEdge T_Offset::Outline::NearestPiece() const
{
    SymEdge nearest;
    double best = std::numeric_limits<double>::infinity();
    for (size_t i = closed ? 0 : 1; i < points.size(); ++i) {
        const SymEdge piece{i == 0 ? points.back() : points[i - 1], points[i]};
        const double distance2 = hand.DistanceToSegment2(piece.v1, piece.v2);
        if (piece.v1 != piece.v2 && distance2 < best) {
            best = distance2;
            nearest = piece;
        }
    }
    return nearest;
}

// Each piece moves by the distance, to the right when it is above 0; the corners are mitred.
std::vector<Vector3d> T_Offset::Outline::Offset(double distance) const
{
    std::vector<Vector3d> moved;
    for (size_t i = 0; i < points.size(); ++i) {
        const Vector3d& corner = points[i];
        const Vector3d& before = i > 0 ? points[i - 1] : closed ? points.back() : corner;
        const Vector3d& after = i + 1 < points.size() ? points[i + 1]
                                : closed              ? points.front()
                                                      : corner;
        Vector3d from_before = Vector3d::Cross(corner - before, plane.normal);
        Vector3d to_after = Vector3d::Cross(after - corner, plane.normal);
        if (from_before == Vector3d::zero)
            from_before = to_after;
        if (to_after == Vector3d::zero)
            to_after = from_before;
        if (to_after == Vector3d::zero) { // three times the same point
            moved.push_back(corner);
            continue;
        }
        from_before = from_before.normalized();
        Vector3d shift = from_before + to_after.normalized();
        const double along_normal = Vector3d::Dot(shift, from_before);
        if (along_normal > 1e-5) // else it turns straight back
            shift *= distance / along_normal;
        moved.push_back(corner + shift);
    }
    return moved;
}

// ── Hovering and dragging ──

bool T_Offset::HandleHover(Controller& ctrl)
{
    const Selection& selection = Selection::Current();
    const Source source = FindSource(ctrl);
    if (!source.refusal.empty()) {
        CustomHint(ctrl, source.refusal);
        OverlayPointer(GetPos(ctrl), GetRot(ctrl), selection.cantUseToolPrefab);
        return false;
    }
    const auto piece = source.outline ? source.outline->NearestPiece() : SymEdge();
    const Vector3d along = piece.v2 - piece.v1;
    Vector3d start;
    if (along != Vector3d::zero)
        start = piece.v1 + Vector3d::Project(source.outline->hand - piece.v1, along);
    if (along == Vector3d::zero || !start.IsBetweenPoints(piece.v1, piece.v2, EPSILON)) {
        OverlayPointer(GetPos(ctrl), GetRot(ctrl));
        return false;
    }
    const auto& [points, plane, closed, hand] = *source.outline;
    const Vector3d in_plane = plane.ProjectPointInside(hand);
    OverlayPointer(hand, GetRotConstrained(ctrl, plane));
    OverlayEdge(hand, in_plane, lineToLineMat);
    OverlayEdge(in_plane, start, lineToEdgeMat);
    OverlayPointer(start, UNTURNED, selection.verySmallSpherePrefab, lineToEdgeMat);
    if (!PressDown(ctrl))
        return false;
    const Line path(start, Vector3d::Cross(along, plane.normal).normalized());
    pull.Begin({.outline = *source.outline,
                .path = path,
                .ignore_snaps = IgnoreSnaps::InSubspace(
                    AffineSpace::Plane::FromPointAndNormal(start, path.axis).Shared())});
    return true;
}

void T_Offset::HandleDrag(Controller& follow_ctrl, Ref<Controller> other_ctrl)
{
    AddOtherInputPoints(other_ctrl);
    pull->distance = FindDistance(follow_ctrl);
    const Vector3d from = pull->path.from_point, to = from + pull->path.axis * *pull->distance;
    OverlayEdge(from, to, lineToEdgeMat);
    OverlayDistanceKeypad(other_ctrl, from, to, pull->length);
    OverlayLoop(pull->outline.Offset(*pull->distance), newSegmentMat,
                {.thickness = THICK_LINE, .closed = pull->outline.closed});
}

double T_Offset::FindDistance(Controller& follow_ctrl)
{
    const Line& path = pull->path;
    auto along_path = [&](const Vector3d& point) {
        return (point - path.from_point).Along(path.axis);
    };
    Pick closest = FindClosest(follow_ctrl, ANYTHING);
    AdjustToken token = AutoAdjustStart(
        closest,
        {.max_inputpoints = 1, .follow_ctrl = &follow_ctrl, .ignore_snaps = pull->ignore_snaps});
    double distance = along_path(closest->GetPoint());
    const double typed = pull->length.Fixed();
    if (typed == 0 && token.subspace->Contains(path) && TryRoundDistanceToCmScale(distance)) {
        closest->Adjust(path.from_point + path.axis * distance);
        token.subspace = SinglePoint(closest->GetPoint()).Shared();
    }
    AutoAdjustDone(closest, token);
    CustomHintAndInputPoint(follow_ctrl, closest, "");
    const Vector3d point = closest->GetPoint();
    if (typed != 0)
        return along_path(point) < 0 ? -typed : typed;

    const Vector3d in_plane = pull->outline.plane.ProjectPointInside(point);
    const Vector3d on_path = path.ProjectPointInside(in_plane);
    OverlayPointer(path.from_point, UNTURNED, Selection::Current().verySmallSpherePrefab,
                   lineToEdgeMat);
    closest->FlashSnatchIcon(true);
    OverlayEdge(point, in_plane, lineToLineMat);
    OverlayEdge(in_plane, on_path, lineToLineMat);
    return along_path(on_path);
}

// ── The end ──

void T_Offset::HandleAccept()
{
    if (!pull->distance)
        return;
    std::vector<Vector3d> line = pull->outline.Offset(*pull->distance);
    if (pull->outline.closed)
        line.insert(line.begin(), line.back());          // the closing piece comes first
    OverlayLoop(line, newSegmentMat, {.closed = false}); // blinks
    const NativeTransform nat = ExecuteOp::GetNativeGroupTransform();
    RecordList edit = NewEdges(nat, line);
    edit.push_back(KApplyGeometry::Named("Offset"));
    ExecuteOp::ExecuteOperations(nat, std::move(edit));
}

std::vector<PopupMenuItem> T_Offset::ToolMenuCommands(Controller& ctrl)
{
    return {DistanceMenuItem("set distance...", ctrl, pull ? &pull->length : nullptr)};
}
