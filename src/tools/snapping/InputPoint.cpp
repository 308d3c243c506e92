/*
 * Lines up a new point with one touched earlier. AddAlignment takes the subspace in which the new
 * point may lie and intersects it with a line through the touched point or, if no line fits, with
 * a plane through it; the remote test then narrows that result by the direction of the picked edge
 * or face. Each step works on a copy and writes to the caller's subspace on success alone, so a
 * failed test leaves it as it was. IgnoreSnaps can veto the line and plane results. SetPosition
 * must come first, because alignment dereferences position_subspace unchecked.
 */
#include "tools/snapping/InputPoint.h"

#include "tools/snapping/Selection.h"

using engine::Color;

namespace {

constexpr double LATER_MUST_WIN_BY = 0.96f; // of two lines, the first one unless clearly farther
constexpr double EPSILON2 = InputPoint::EPSILON * InputPoint::EPSILON;

// The first three entries serve as directions of lines, the last three as normals of planes.
// Callers that need unit length normalize them.
const std::array<Vector3d, 6>& Axes()
{
    return Selection::GetModel()->axes;
}

// The cross product has the length of both vectors times the sine of their angle, so opposite
// directions count as parallel, and so does a zero vector. For unit vectors the limit is an angle
// of about 1e-5 radians.
bool ParallelToAny(const Vector3d& dir, std::span<const Vector3d> axes)
{
    return std::any_of(axes.begin(), axes.end(), [&](const Vector3d& axis) {
        return Vector3d::Cross(dir, axis).sqrMagnitude() < EPSILON2;
    });
}

} // namespace

// ── Places that a tool keeps its points out of ──

IgnoreSnapsRef IgnoreSnaps::InSubspaces(std::vector<Subspace> subspaces)
{
    return std::make_shared<const IgnoreSnaps>(std::move(subspaces));
}
IgnoreSnapsRef IgnoreSnaps::InSubspace(Subspace subspace)
{
    return InSubspaces({std::move(subspace)});
}
IgnoreSnapsRef IgnoreSnaps::AtPoint(const Vector3d& pt)
{
    return InSubspace(SinglePoint(pt).Shared());
}
IgnoreSnapsRef IgnoreSnaps::AlongModelAxes(const Vector3d& pt)
{
    std::vector<Subspace> lines;
    for (size_t i = 0; i < 3; ++i)
        lines.push_back(Line(pt, Axes()[i].normalized()).Shared());
    return InSubspaces(std::move(lines));
}
IgnoreSnapsRef IgnoreSnaps::AlongModelPlanes(const Vector3d& pt)
{
    std::vector<Subspace> planes;
    for (size_t i = 3; i < 6; ++i)
        planes.push_back(
            AffineSpace::Plane::FromPointAndNormal(pt, Axes()[i].normalized()).Shared());
    return InSubspaces(std::move(planes));
}

bool IgnoreSnaps::Snap(const Vector3d& point) const
{
    return std::any_of(subspaces.begin(), subspaces.end(),
                       [&](const Subspace& one) { return one->Contains(point); });
}
// Two points that lie in two different subspaces of the list don't count: a segment is refused
// when one subspace holds both of its ends.
bool IgnoreSnaps::Snap(const Vector3d& point1, const Vector3d& point2) const
{
    return std::any_of(subspaces.begin(), subspaces.end(), [&](const Subspace& one) {
        return one->Contains(point1) && one->Contains(point2);
    });
}
// A line that merely crosses a forbidden plane is still allowed; it has to lie in it entirely.
bool IgnoreSnaps::Snap(const AffineSubspace& subspace) const
{
    return std::any_of(subspaces.begin(), subspaces.end(),
                       [&](const Subspace& one) { return one->Contains(subspace); });
}

// ── The point ──

void InputPoint::SetPosition(const Vector3d& new_position, Subspace subspace, Geometries geometries,
                             Picks::Pick single_selection)
{
    position = new_position;
    // Never left null: without a subspace the point stands for itself, with dimension 0. The
    // forced direction and the extent are not touched here.
    position_subspace = subspace ? std::move(subspace) : SinglePoint(position).Shared();
    fegeoms = std::move(geometries);
    selected = std::move(single_selection);
}

void InputPoint::SetPosition(const Picks::Pick& single_selection, Subspace subspace)
{
    SetPosition(single_selection->GetPoint(), std::move(subspace),
                single_selection->GetAbstractGeometries(true), single_selection);
}

void InputPoint::SetPositionWithForcedLineDirection(const Vector3d& new_position,
                                                    const Vector3d& direction)
{
    // The short form also drops the pick and the geometries, so the imposed direction joins the
    // model's axes and nothing else.
    SetPosition(new_position);
    forced_direction = direction;
    extent = Extent::Line;
}

void InputPoint::SetPositionWithForcedPlaneDirection(const Vector3d& new_position,
                                                     const Vector3d& normal)
{
    SetPosition(new_position);
    forced_direction = normal;
    extent = Extent::Plane;
}

// ── Directions ──

std::vector<InputPoint::Direction> InputPoint::GetLineDirections() const
{
    // The model's axes go first and so win near ties against edges and normals.
    std::vector<Direction> directions;
    for (size_t i = 0; i < 3; ++i)
        directions.push_back({Axes()[i], nullptr});

    // One lock, on the geometry of the first entry's group, covers the whole loop below. The
    // geometry may be gone by now, which leaves the axes and the forced directions.
    const auto geometry =
        fegeoms && !fegeoms->empty() ? fegeoms->front()->group_geom->geometry.lock() : nullptr;
    if (geometry) {
        if (auto access = geometry->TryReadAccess())
            for (const auto& one : *fegeoms) {
                if (one->Definition().entity_id == 0)
                    continue; // the model has changed since
                // A face gives the direction of each of its edges that passes through the point,
                // then its normal. At a corner where two edges meet, that makes three directions.
                if (auto face = std::dynamic_pointer_cast<const FaceGeometry>(one)) {
                    for (const SymEdge& edge : face->EnumEdges())
                        if (position.IsBetweenPoints(edge.v1, edge.v2, EPSILON))
                            directions.push_back({edge.v2 - edge.v1, nullptr});
                    // Only a normal carries its face along, so that AlignWithLine can flash the
                    // face when this direction wins.
                    directions.push_back({face->GetLocalPlane().normal, face});
                } else if (auto edge = std::dynamic_pointer_cast<const EdgeGeometry>(one)) {
                    const SymEdge ends = edge->AsEdge();
                    directions.push_back({ends.v2 - ends.v1, nullptr});
                }
            }
    }

    if (extent == Extent::Line)
        directions.push_back({forced_direction, nullptr});
    // The lines in which the imposed plane meets the model's planes: normals (1,0,0) and (0,1,0)
    // give (0,0,1). Where the two planes are parallel the product is zero, and AlignWithLine skips
    // it.
    if (extent == Extent::Plane)
        for (size_t i = 3; i < 6; ++i)
            directions.push_back({Vector3d::Cross(Axes()[i], forced_direction), nullptr});
    return directions;
}

std::vector<InputPoint::Direction> InputPoint::GetPlaneDirections() const
{
    std::vector<Direction> normals;
    if (extent == Extent::Plane)
        normals.push_back({forced_direction, nullptr});
    // As with lines, the order decides near ties, and an imposed plane comes before these.
    for (size_t i : {3, 5, 4})
        normals.push_back({Axes()[i], nullptr});
    return normals;
}

// ── Alignment ──

InputPoint::EInputPointGuide InputPoint::AddAlignment(const Vector3d& v, Subspace& aasubspace,
                                                      const IgnoreSnapsRef& ignore_snaps,
                                                      const std::optional<Vector3d>& v_origin) const
{
    // A plane is tried only when no line fits, since a line leaves less freedom.
    const bool aligned =
        AlignWithLine(v, aasubspace, ignore_snaps) || AlignWithPlane(v, aasubspace, ignore_snaps);
    // Runs after the ordinary alignment because it narrows that result further. The flags combine:
    // 1 | 2 is Both.
    return EInputPointGuide((aligned ? Regular : None) | TryRemoteAlign(v, v_origin, aasubspace));
}

bool InputPoint::AlignWithLine(const Vector3d& v, Subspace& aasubspace,
                               const IgnoreSnapsRef& ignore_snaps) const
{
    const double away = position_subspace->AbsoluteDistanceToPoint(v);
    const double vertex_radius = Selection::Current().DistanceVertexMin();
    const double line_radius = Selection::Current().DistanceEdgeMin();
    double best = vertex_radius;
    Subspace found;
    std::shared_ptr<const FaceGeometry> found_face;
    for (const auto& [dir, face] : GetLineDirections()) {
        const double length = dir.magnitude();
        if (length < EPSILON)
            continue;
        const double off = Vector3d::ProjectOnPlane(v - position, dir).magnitude();
        // The second limit grows with distance: 2 m away, 4% allows 0.08 m. The check against
        // `best` below still demands that the result pass within the vertex radius of `v`.
        if (!(off < line_radius || off < ALIGN_FRACTION * away))
            continue;
        const Line line(position, dir / length);
        // If the point stands for an edge's line, only directions along that line survive. A
        // single point lies on every line drawn through it.
        if (!line.Contains(*position_subspace))
            continue;
        // A copy, so each direction is tried on the caller's subspace and not on what an earlier
        // one left.
        Subspace common = aasubspace;
        if (!AffineSubspace::TryIntersect(common, line))
            continue;
        const double distance = common->AbsoluteDistanceToPoint(v);
        if (distance > best || IgnoreSnaps::Snap(ignore_snaps, *common))
            continue;
        found = common;
        found_face = face;
        best = distance * LATER_MUST_WIN_BY;
    }
    if (!found)
        return false;
    // Close to the point itself, the result is the point instead of the line. `found` contains it
    // only if the caller's subspace does, so that restriction still holds. If the point is
    // ignored, the line remains.
    if (position_subspace->Dimension() == 0 && away < vertex_radius && found->Contains(position) &&
        !IgnoreSnaps::Snap(ignore_snaps, position)) {
        aasubspace = position_subspace;
        return true;
    }
    aasubspace = found;
    if (!found_face)
        return true;
    // Display only: the alignment stands even if the geometry is gone or busy and nothing can be
    // flashed.
    if (const auto geometry = found_face->group_geom->geometry.lock())
        if (auto access = geometry->TryReadAccess())
            Selection::SelectOnFace::FlashOrthogonalFace(
                *found_face->fdef, Selection::REMOTE_ALIGN_COLOR, found_face->group_geom->matrix());
    return true;
}

// Works like AlignWithLine, with the face radius for the distance from the plane, but never
// collapses to the point itself.
bool InputPoint::AlignWithPlane(const Vector3d& v, Subspace& aasubspace,
                                const IgnoreSnapsRef& ignore_snaps) const
{
    const double away = position_subspace->AbsoluteDistanceToPoint(v);
    const double plane_radius = Selection::Current().DistanceFaceMin();
    double best = Selection::Current().DistanceVertexMin();
    Subspace found;
    for (const Direction& direction : GetPlaneDirections()) {
        const double length = direction.dir.magnitude();
        if (length < EPSILON)
            continue;
        const Vector3d normal = direction.dir / length;
        const double off = std::abs(Vector3d::Dot(v - position, normal));
        if (!(off < plane_radius || off < ALIGN_FRACTION * away))
            continue;
        const auto plane = AffineSpace::Plane::FromPointAndNormal(position, normal);
        // A point that stands for a line accepts only planes in which that whole line lies.
        if (!plane.Contains(*position_subspace))
            continue;
        Subspace common = aasubspace;
        if (!AffineSubspace::TryIntersect(common, plane))
            continue;
        const double distance = common->AbsoluteDistanceToPoint(v);
        if (distance > best || IgnoreSnaps::Snap(ignore_snaps, *common))
            continue;
        found = common;
        best = distance * LATER_MUST_WIN_BY;
    }
    if (found)
        aasubspace = found;
    return found != nullptr;
}

InputPoint::EInputPointGuide InputPoint::TryRemoteAlign(const Vector3d& v,
                                                        const std::optional<Vector3d>& v_origin,
                                                        Subspace& aasubspace) const
{
    if (!v_origin || !selected)
        return None;
    const Picks::Select* item = selected.get();
    const Matrix4x4d* matrix = nullptr;
    // Inside a group the picked edge or face is in the group's coordinates, so the matrix has to
    // bring its direction into the model. An identity matrix is left out.
    if (auto group = item->IfGroup()) {
        if (!group->IsIdentity())
            matrix = &group->Matrix();
        item = group->item_select.get();
        if (!item)
            return None;
    }
    if (auto edge = item->IfEdge()) {
        const Vector3d along = edge->p2 - edge->p1;
        if (along == Vector3d::zero)
            return None;
        const Vector3d dir = matrix ? matrix->MultiplyVector(along) : along;
        return TryRemoteAlign(dir.normalized(), v, *v_origin, aasubspace);
    }
    if (auto on_face = item->IfFace()) {
        // The plane is transformed as a whole, because under uneven scaling a normal doesn't turn
        // the way an edge's direction does.
        const Subspace plane = matrix ? on_face->plane.Transform(*matrix) : on_face->plane.Shared();
        if (auto placed = plane->IfPlane())
            return TryRemoteAlign(placed->normal, v, *v_origin, aasubspace);
    }
    return None;
}

InputPoint::EInputPointGuide InputPoint::TryRemoteAlign(const Vector3d& dir, const Vector3d& v,
                                                        const Vector3d& v_origin,
                                                        Subspace& aasubspace)
{
    const Vector3d stroke = v - v_origin;
    const double length = stroke.magnitude();
    if (length < EPSILON)
        return None;
    const Vector3d along = Vector3d::Project(stroke, dir);
    // A stroke 1 m long may stray 0.02 m from parallel or from the right angle. For short strokes
    // the fixed radii below are the wider limit.
    const double tolerance = 0.02 * length;
    const std::span<const Vector3d, 6> axes = Axes();
    Subspace candidate;
    if (along.magnitude() > 0.7071f * length) { // within 45°: meant to be parallel
        const double off = (stroke - along).magnitude();
        // Directions along a model axis are refused, so they are never reported as remote.
        if (!(off < tolerance || off < Selection::Current().DistanceEdgeMin()) ||
            ParallelToAny(dir, axes.first(3)))
            return None;
        candidate = Line(v_origin, dir).Shared();
    } else { // meant to be at right angles
        // At right angles the part of the stroke along `dir` should vanish, so its length is the
        // error. The result is a plane through the start of the stroke, not a line.
        const double off = along.magnitude();
        if (!(off < tolerance || off < Selection::Current().DistanceFaceMin()) ||
            ParallelToAny(dir, axes.last(3)))
            return None;
        candidate = AffineSpace::Plane::FromPointAndNormal(v_origin, dir).Shared();
    }
    // The stroke's own fit isn't enough: what remains after the earlier restrictions must still
    // pass within the vertex radius of `v`.
    Subspace common = aasubspace;
    if (!AffineSubspace::TryIntersect(common, *candidate) ||
        common->AbsoluteDistanceToPoint(v) > Selection::Current().DistanceVertexMin())
        return None;
    aasubspace = common;
    return Remote;
}

// Needs a pick, which is certain after the member TryRemoteAlign has returned Remote.
void InputPoint::OverlayRemoteSingleSelection(const Vector3d& v_origin,
                                              const Vector3d& final_position) const
{
    Color color = Selection::REMOTE_ALIGN_COLOR;
    selected->FlashPossiblyInsideSubgroup(color);
    // Changed after the flash, so that only the line is half transparent.
    color.a = 0.5f;
    OverlayDrawing::OverlayEdge(v_origin, final_position, Selection::GetMaterial(color),
                                {.thickness = OverlayDrawing::THICKER_LINE});
}

bool InputPoint::RemoveAlignment(const Picks::Select& closest,
                                 const IgnoreSnapsRef& ignore_snaps) const
{
    if (!ignore_snaps)
        return false;
    const Subspace subspace = closest.GetSubspace();
    const double radius = Selection::Current().DistanceVertexMin();
    // All three must hold: the pick lies wholly in an ignored place, within what this point stands
    // for, and near its position. Distances are compared squared.
    return ignore_snaps->Snap(*subspace) && position_subspace->Contains(*subspace) &&
           Vector3d::Distance2(closest.GetPoint(), position) < radius * radius;
}

// ── Points that mean the same ──

bool InputPoint::ContainsInputPoint(const InputPoint& other) const
{
    if (!position_subspace->Contains(*other.position_subspace))
        return false;
    // Containing another of the same dimension means both are the same point or the same line.
    if (position_subspace->Dimension() == other.position_subspace->Dimension())
        return true;
    // A line takes in a point on it only when it runs along one of the first three model axes. The
    // relation is one-sided: a point never takes in a line.
    auto line = position_subspace->IfLine();
    return line && ParallelToAny(line->axis, std::span(Axes()).first(3));
}

void InputPoint::MergeWithNewer(const InputPoint& other)
{
    // The newer point wins wherever it knows something; position and subspace stay as they are
    // here.
    if (other.selected)
        selected = other.selected;
    if (other.fegeoms)
        fegeoms = other.fegeoms;
    // Direction and extent move together, since the extent tells whether the vector is a line's
    // direction or a plane's normal.
    if (other.extent != Extent::Point) {
        forced_direction = other.forced_direction;
        extent = other.extent;
    }
}

void InputPoint::MergeWithOlder(const InputPoint& other)
{
    // The mirror image: what this point already knows stays, and the older one fills the gaps. A
    // list of geometries that exists but is empty counts as known.
    if (!selected)
        selected = other.selected;
    if (!fegeoms)
        fegeoms = other.fegeoms;
    if (extent == Extent::Point) {
        forced_direction = other.forced_direction;
        extent = other.extent;
    }
}
