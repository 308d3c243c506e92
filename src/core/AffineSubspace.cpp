/*
 * Computes with points, lines, planes and all of space as one family: what two of them share, the
 * smallest one that holds given points, projections and transforms. Operations return new shared
 * objects or the one WholeSpace, and an empty result is a null pointer. Intersect, TryIntersect
 * and Contains all rest on the private Meet, which passes the question to the operand of lower
 * dimension, so each pair of kinds is worked out in one place. Normals and axes must have unit
 * length, since distances are plain dot products with them.
 */
#include "core/AffineSubspace.h"

#include <array>

using AffineSpace::Plane;

namespace {

// Also compared with sines and with components of unit vectors, where it limits an angle and not a
// length.
constexpr double EPSILON = AffineSubspace::EPSILON;

// Some vector at right angles to a unit vector.
Vector3d AnyAcross(const Vector3d& v)
{
    // Never near zero, though not of unit length: either x alone gives it a length of at least
    // 0.5, or y and z together give more than 0.86. Up, (0, 1, 0), gives (0, 0, -1).
    return std::abs(v.x) >= 0.5 ? Vector3d{v.y, -v.x, 0} : Vector3d{0, v.z, -v.y};
}

// Which components count: x gives 1, y 2, z 4.
int _OrthoDirection(const Vector3d& v)
{
    // Signs don't matter. Only 1, 2 and 4 mean a direction along an axis; (0.7, 0.7, 0) gives 3,
    // and the callers fall back to KindName.
    return (std::abs(v.x) > EPSILON ? 1 : 0) + (std::abs(v.y) > EPSILON ? 2 : 0) +
           (std::abs(v.z) > EPSILON ? 4 : 0);
}

// Where along a unit step from p the value s reaches 0, if it is s1 at p and s2 one step further.
Vector3d Zero(const Vector3d& p, const Vector3d& step, double s1, double s2)
{
    // Values 3 at p and 1 a step further give 3 / (3 - 1) = 1.5 steps. The two must differ, which
    // each caller makes sure of beforehand.
    return p + step * (s1 / (s1 - s2));
}

} // namespace

// ── All subspaces ──

const AffineSpace::Plane* AffineSubspace::IfPlane() const
{
    return dynamic_cast<const AffineSpace::Plane*>(this);
}
const Line* AffineSubspace::IfLine() const
{
    return dynamic_cast<const Line*>(this);
}

double AffineSubspace::AbsoluteDistanceToPoint(const Vector3d& p) const
{
    return Vector3d::Distance(p, ProjectPointInside(p));
}

Subspace AffineSubspace::Intersect(const AffineSubspace& other) const
{
    if (Subspace common = Meet(other))
        return common;
    throw EmptyIntersection();
}

bool AffineSubspace::TryIntersect(Subspace& subspace1, const AffineSubspace& subspace2)
{
    Subspace common = subspace1->Meet(subspace2);
    if (!common)
        return false;
    subspace1 = std::move(common);
    return true;
}

bool AffineSubspace::Contains(const AffineSubspace& smaller_subspace) const
{
    const int dimension = smaller_subspace.Dimension();
    if (dimension > Dimension())
        return false;
    // The smaller one lies inside if meeting costs it no dimension. A line that crosses a plane
    // leaves a point, 0 instead of 1, and isn't contained; a line within the plane comes back
    // whole.
    const Subspace common = smaller_subspace.Meet(*this);
    return common && common->Dimension() == dimension;
}

bool AffineSubspace::SameAs(const AffineSubspace& subspace) const
{
    // With equal dimensions, containing one way is enough.
    return subspace.Dimension() == Dimension() && Contains(subspace);
}

Subspace AffineSubspace::UnionOfPoints(std::span<const Vector3d> points)
{
    if (points.empty())
        return nullptr;
    // Each point raises the dimension by one at most, and not at all if it already lies inside:
    // three points in a row give a line.
    Subspace all = std::make_shared<SinglePoint>(points[0]);
    for (const Vector3d& p : points.subspan(1))
        all = all->UnionPoint(p);
    return all;
}

Subspace AffineSubspace::UnionOfPoints(const Vector3d& p1, const Vector3d& p2)
{
    return SinglePoint(p1).UnionPoint(p2);
}

Subspace AffineSubspace::ProjectSubspaceInside(const AffineSubspace& org_space) const
{
    std::vector<Vector3d> images;
    // These four points span space, so their projections span org_space, and projecting those
    // again spans its image. For a vertical line through (2, 0, 3) and a horizontal plane through
    // the origin, all four end at (2, 0, 3), and the union is that point.
    for (const Vector3d& p : {Vector3d::zero, Vector3d::right, Vector3d::up, Vector3d::forward})
        images.push_back(ProjectPointInside(org_space.ProjectPointInside(p)));
    return UnionOfPoints(images);
}

// ── WholeSpace ──

const std::shared_ptr<const WholeSpace>& WholeSpace::singleton()
{
    static const auto space = std::make_shared<const WholeSpace>();
    return space;
}

Subspace WholeSpace::Shared() const
{
    return singleton();
}

// Everything lies in the whole of space, so the other one is itself what both share.
Subspace WholeSpace::Meet(const AffineSubspace& other) const
{
    return other.Shared();
}

Subspace WholeSpace::UnionPoint(const Vector3d&) const
{
    return singleton();
}

Subspace WholeSpace::Transform(const Matrix4x4d&) const
{
    return singleton();
}

std::optional<Vector3d> WholeSpace::AdjustAtDistance(const Vector3d& center, const Vector3d& point,
                                                     double distance) const
{
    const Vector3d way = point - center;
    // Where the point practically coincides with the centre there is no direction to keep, and up
    // is taken, so there is always a result.
    return center +
           (way.sqrMagnitude() < EPSILON * EPSILON ? Vector3d::up : way.normalized()) * distance;
}

// In all four kinds the dimensions of a subspace and its orthogonal add up to 3: space gives a
// point, a plane a line, a line a plane and a point all of space.
Subspace WholeSpace::Orthogonal(const Vector3d& from_point) const
{
    return std::make_shared<SinglePoint>(from_point);
}

Subspace WholeSpace::TranslatedToOrigin() const
{
    return singleton();
}

Plane WholeSpace::GrowRandomlyToPlane() const
{
    throw std::logic_error("Wholespace.GrowRandomlyToPlane");
}

// ── Plane ──

Plane Plane::FromPointAndNormal(const Vector3d& from_point, const Vector3d& normal)
{
    return {normal, -Vector3d::Dot(normal, from_point)};
}

Subspace Plane::Shared() const
{
    return std::make_shared<Plane>(*this);
}

std::string_view Plane::AxisOrPlaneName() const
{
    // In the names y and z change places: a horizontal plane has its normal along y, code 2, and
    // is called "XY plane". Lines swap them likewise.
    switch (_OrthoDirection(normal)) {
    case 1:
        return "YZ plane";
    case 2:
        return "XY plane";
    case 4:
        return "XZ plane";
    }
    return KindName();
}

Vector3d Plane::ProjectPointInside(const Vector3d& p) const
{
    return p - normal * SignedDistanceToPoint(p);
}

double Plane::AbsoluteDistanceToPoint(const Vector3d& p) const
{
    return std::abs(SignedDistanceToPoint(p));
}

Subspace Plane::Meet(const AffineSubspace& other) const
{
    if (other.Dimension() == 3)
        return Shared();
    // Lines and points work out their meeting with a plane themselves and don't hand it back, so
    // this can't go round in circles.
    if (other.Dimension() < 2)
        return other.Meet(*this);

    const auto& plane = static_cast<const Plane&>(other);
    const Vector3d across = Vector3d::Cross(normal, plane.normal);
    const double sine = across.magnitude();
    // The point of this plane nearest to the origin, good as any to start from.
    const Vector3d q = normal * -distance;
    // Parallel, whichever way the normals point: the planes are the same if one point of this lies
    // in the other, else they share nothing.
    if (sine < EPSILON)
        return plane.AbsoluteDistanceToPoint(q) < EPSILON ? Shared() : nullptr;
    // `towards` runs in this plane at right angles to the common line, so from q it must reach the
    // other plane. For y = 0 and x = 2 it is (-1, 0, 0); the signed distances are -2 at the origin
    // and -3 a step on, so the line is found -2 steps away, at (2, 0, 0).
    const Vector3d axis = across / sine, towards = Vector3d::Cross(normal, axis);
    return std::make_shared<Line>(
        Zero(q, towards, plane.SignedDistanceToPoint(q), plane.SignedDistanceToPoint(q + towards)),
        axis);
}

Subspace Plane::UnionPoint(const Vector3d& p) const
{
    return Contains(p) ? Shared() : WholeSpace::singleton();
}

Subspace Plane::Transform(const Matrix4x4d& m) const
{
    // Moves a point and two directions of the plane and builds the normal anew, since a normal
    // moved directly would no longer be at right angles after uneven scaling. The order of the
    // cross products keeps its side under a rotation.
    const Vector3d tangent = AnyAcross(normal);
    const Vector3d q = m.MultiplyPoint(normal * -distance), t1 = m.MultiplyVector(tangent),
                   t2 = m.MultiplyVector(Vector3d::Cross(normal, tangent));
    const Vector3d n = Vector3d::Cross(t1, t2);
    if (n.sqrMagnitude() >= EPSILON * EPSILON * EPSILON * EPSILON)
        return std::make_shared<Plane>(FromPointAndNormal(q, n.normalized()));
    return UnionOfPoints(std::array{q, q + t1, q + t2}); // flattened
}

std::optional<Vector3d> Plane::AdjustAtDistance(const Vector3d& center, const Vector3d& point,
                                                double distance) const
{
    // The points at that distance form a circle around the foot of the perpendicular. With
    // distance 5 and height 3 its radius is 4.
    const Vector3d foot = ProjectPointInside(center);
    const double height = Vector3d::Distance(center, foot);
    if (height > distance + EPSILON)
        return std::nullopt;
    // The sphere just touches the plane. Returning here also keeps the root below from getting a
    // negative number when the height is a trace larger than the distance.
    if (height > distance - EPSILON)
        return foot;
    const Vector3d way = point - foot;
    if (way == Vector3d::zero)
        return std::nullopt;
    return foot + way.normalized() * std::sqrt(distance * distance - height * height);
}

Subspace Plane::Orthogonal(const Vector3d& from_point) const
{
    return std::make_shared<Line>(from_point, normal);
}

Subspace Plane::TranslatedToOrigin() const
{
    return std::make_shared<Plane>(normal, 0);
}

std::vector<Vector3d> Plane::BoundaryInHalfSpace(std::span<const Vector3d> boundary) const
{
    std::vector<Vector3d> kept;
    if (boundary.empty())
        return kept;
    // Starting from the last corner takes in the edge that closes the outline. Where an edge
    // changes sides, the crossing is added before its end: from -1 to 3 it lies a quarter of the
    // way along. Corners on the plane itself count as inside.
    Vector3d previous = boundary.back();
    double previous_side = SignedDistanceToPoint(previous);
    for (const Vector3d& v : boundary) {
        const double side = SignedDistanceToPoint(v);
        if ((previous_side < 0) != (side < 0))
            kept.push_back(Zero(previous, v - previous, previous_side, side));
        if (side >= 0)
            kept.push_back(v);
        previous = v;
        previous_side = side;
    }
    return kept;
}

// ── Line ──

Subspace Line::Shared() const
{
    return std::make_shared<Line>(*this);
}

std::string_view Line::AxisOrPlaneName() const
{
    switch (_OrthoDirection(axis)) {
    case 1:
        return "X axis";
    case 2:
        return "Z axis";
    case 4:
        return "Y axis";
    }
    return KindName();
}

Vector3d Line::ProjectPointInside(const Vector3d& p) const
{
    return from_point + axis * Vector3d::Dot(axis, p - from_point);
}

double Line::PointAlongLineClosestTo(const Line& line2) const
{
    // The part of this axis at right angles to line2. Moving along line2 doesn't change a dot
    // product with it, which leaves one equation for the position: the x axis and a line along z
    // through (3, 1, 0) give 3.
    const Vector3d v = Vector3d::ProjectOnPlane(axis, line2.axis);
    return Vector3d::Dot(v, line2.from_point - from_point) / Vector3d::Dot(v, axis);
}

Subspace Line::Meet(const AffineSubspace& other) const
{
    if (other.Dimension() == 3)
        return Shared();
    if (other.Dimension() == 0)
        return other.Meet(*this);
    // Has to come first: a line that lies inside shows no change between the two points, and below
    // it would count as parallel and apart.
    if (other.Contains(from_point) && other.Contains(from_point + axis))
        return Shared();

    double s1, s2; // how far both points are across the other
    if (other.Dimension() == 2) {
        const auto& plane = static_cast<const Plane&>(other);
        s1 = plane.SignedDistanceToPoint(from_point);
        s2 = plane.SignedDistanceToPoint(from_point + axis);
    } else {
        const auto& line = static_cast<const Line&>(other);
        const Vector3d v = Vector3d::ProjectOnPlane(axis, line.axis);
        const Vector3d w = from_point - line.from_point;
        s1 = Vector3d::Dot(v, w);
        s2 = Vector3d::Dot(v, w + axis);
    }
    // For a plane the difference is the sine of the angle, for a line the sine squared, so two
    // lines count as parallel below about 0.003 radians.
    if (std::abs(s1 - s2) < EPSILON)
        return nullptr;
    const Vector3d p = Zero(from_point, axis, s1, s2);
    // A plane is always reached at p, but two lines may pass each other. Then p is only this
    // line's nearest point, and its distance from the other decides.
    return other.AbsoluteDistanceToPoint(p) > EPSILON ? nullptr : std::make_shared<SinglePoint>(p);
}

Subspace Line::UnionPoint(const Vector3d& p) const
{
    if (Contains(p))
        return Shared();
    // As p is known to be off the line, the cross product isn't zero and can be normalized.
    return std::make_shared<Plane>(
        Plane::FromPointAndNormal(from_point, Vector3d::Cross(p - from_point, axis).normalized()));
}

Subspace Line::Transform(const Matrix4x4d& m) const
{
    const Vector3d p = m.MultiplyPoint(from_point), direction = m.MultiplyVector(axis);
    if (direction.magnitude() < EPSILON)
        return std::make_shared<SinglePoint>(p);
    return std::make_shared<Line>(p, direction.normalized());
}

std::optional<Vector3d> Line::AdjustAtDistance(const Vector3d& center, const Vector3d& point,
                                               double distance) const
{
    const double t = Vector3d::Dot(axis, center - from_point);
    const Vector3d foot = from_point + axis * t;
    const double height = Vector3d::Distance(center, foot);
    if (height > distance + EPSILON)
        return std::nullopt;
    if (height > distance - EPSILON)
        return foot;
    const double s = std::sqrt(distance * distance - height * height);
    // The line has two such points, s before and s after the foot; the one on the side of `point`
    // is taken, the later one if neither side is favoured. On the x axis, with centre (0, 3, 0),
    // distance 5 and point (-1, 0, 0), t is 0 and s is 4, which gives (-4, 0, 0).
    const bool backwards = Vector3d::Dot(axis, center) > Vector3d::Dot(axis, point);
    return from_point + axis * (backwards ? t - s : t + s);
}

Subspace Line::Orthogonal(const Vector3d& from_point) const
{
    return std::make_shared<Plane>(Plane::FromPointAndNormal(from_point, axis));
}

Subspace Line::TranslatedToOrigin() const
{
    return std::make_shared<Line>(Vector3d::zero, axis);
}

Plane Line::GrowRandomlyToPlane() const
{
    // Normalized because AnyAcross promises no unit length, which a plane's normal needs.
    return Plane::FromPointAndNormal(from_point, AnyAcross(axis).normalized());
}

// ── SinglePoint ──

Subspace SinglePoint::Shared() const
{
    return std::make_shared<SinglePoint>(*this);
}

Subspace SinglePoint::Meet(const AffineSubspace& other) const
{
    // Serves every kind of subspace by its own distance function; planes and lines pass their
    // meetings with points to here.
    return other.AbsoluteDistanceToPoint(position) <= EPSILON ? Shared() : nullptr;
}

Subspace SinglePoint::UnionPoint(const Vector3d& p) const
{
    const Vector3d way = p - position;
    // Two points this close count as one, since their difference would give no dependable
    // direction for a line.
    if (way.sqrMagnitude() < EPSILON * EPSILON)
        return Shared();
    return std::make_shared<Line>(position, way.normalized());
}

Subspace SinglePoint::Transform(const Matrix4x4d& m) const
{
    return std::make_shared<SinglePoint>(m.MultiplyPoint(position));
}

std::optional<Vector3d> SinglePoint::AdjustAtDistance(const Vector3d& center, const Vector3d&,
                                                      double distance) const
{
    if (std::abs(distance - Vector3d::Distance(position, center)) < EPSILON)
        return position;
    return std::nullopt;
}

Subspace SinglePoint::Orthogonal(const Vector3d&) const
{
    return WholeSpace::singleton();
}

Subspace SinglePoint::TranslatedToOrigin() const
{
    return std::make_shared<SinglePoint>(Vector3d::zero);
}

Plane SinglePoint::GrowRandomlyToPlane() const
{
    return Plane::FromPointAndNormal(position, Vector3d::up);
}
