/*
 * Measures and compares boxes given by a center and three half-axes, which may be skewed, flat or
 * without size, and gathers points and boxes into one aligned box. Containment turns a box into
 * three slabs and asks whether a point or the other box stays within each. Overlap projects both
 * boxes onto a set of lines and looks for a gap. Both replace missing half-axes by directions from
 * an orthonormal basis, so that a flat box keeps a usable normal.
 */
#include "core/NotAlignedBounds.h"

#include <cmath>
#include <limits>
#include <utility>

#include "core/MyVector3Extension.h"

using engine::Bounds;
using engine::Vector3;

namespace {

// Compared with squared lengths, so it stands for a length of 1e-5.
constexpr double EPSILON2 = 1e-5 * 1e-5;

double SqrLength(Vector3 v)
{
    return glm::dot(v, v);
}

Vector3 Point(const engine::Matrix4x4& matrix, Vector3 p)
{
    const engine::Vector4 image = matrix * engine::Vector4(p, 1);
    return Vector3(image) / image.w;
}

// A vector at right angles to vx and vy, or the best there is when they are short or parallel.
Vector3 _Orthogonal(Vector3 vx, Vector3 vy, Vector3 vz)
{
    // The cross product is short when either vector is short or the two are nearly parallel; the
    // steps below then work from the longer one alone.
    const Vector3 c = glm::cross(vx, vy);
    if (SqrLength(c) >= EPSILON2)
        return c;
    const Vector3 u = SqrLength(vx) >= SqrLength(vy) ? vx : vy;
    if (SqrLength(u) > EPSILON2) {
        // Keeps the result as near to vz as a right angle to u allows.
        const Vector3 w = vz - u * glm::dot(u, vz) / glm::dot(u, u);
        if (SqrLength(w) >= EPSILON2)
            return w;
    }
    // Here vz gives no direction across u, so two of u's coordinates are swapped and one negated,
    // which makes the dot product with u zero.
    if (std::abs(u.y) > 1e-5f)
        return {u.y, -u.x, 0};
    if (double(u.x * u.x + u.z * u.z) >= EPSILON2)
        return {u.z, 0, -u.x};
    // Reached when u is too short to count; vz is then free to be used as it is.
    if (SqrLength(vz) >= EPSILON2)
        return vz;
    return {0, 0, 1};
}

// The same as a unit vector on the side of vz.
Vector3 _Orthonorm(Vector3 vx, Vector3 vy, Vector3 vz)
{
    const Vector3 r = engine::Normalized(_Orthogonal(vx, vy, vz));
    return glm::dot(r, vz) < 0 ? -r : r;
}

// The order matters: each later direction is built at right angles to the unit vectors already
// found. A box with just dx = (1, 0, 0) gets (1, 0, 0), (0, 0, -1) and (0, -1, 0).
std::array<Vector3, 3> OrthonormalBasis(Vector3 dx, Vector3 dy, Vector3 dz)
{
    const Vector3 dirx = _Orthonorm(dz, dy, dx);
    const Vector3 diry = _Orthonorm(dirx, dz, dy);
    return {dirx, diry, _Orthonorm(diry, dirx, dz)};
}

// Nearly an axis of the world, or zero.
bool IsAA(Vector3 axis)
{
    // Counts the coordinates near zero: two mean an axis, three mean no direction at all.
    return (std::abs(axis.x) < EPSILON2) + (std::abs(axis.y) < EPSILON2) +
               (std::abs(axis.z) < EPSILON2) >=
           2;
}

} // namespace

NotAlignedBounds::NotAlignedBounds(const Bounds& bounds, const engine::Matrix4x4& matrix)
    : center(Point(matrix, bounds.center)), dx(Vector3(matrix[0]) * bounds.extents.x),
      dy(Vector3(matrix[1]) * bounds.extents.y), dz(Vector3(matrix[2]) * bounds.extents.z)
{
}

NotAlignedBounds::NotAlignedBounds(const Bounds& bounds, const Matrix4x4d& matrix, double expand)
    : center(matrix.MultiplyPoint(Vector3d(bounds.center))),
      dx(matrix.Sideways() * bounds.extents.x), dy(matrix.Upwards() * bounds.extents.y),
      dz(matrix.Forward() * bounds.extents.z)
{
    // Negative and NaN values leave the box as it is, like zero.
    if (!(expand > 0))
        return;
    // The basis supplies a direction even for a half-axis of zero. Extents (2, 0, 1) under the
    // identity with expand 0.5 give half-axes of lengths 2.5, 0.5 and 1.5.
    auto [ex, ey, ez] = ComputeOrthonormalBasis();
    const auto length = static_cast<float>(expand);
    dx += ex * length;
    dy += ey * length;
    dz += ez * length;
}

NotAlignedBounds::NotAlignedBounds(const NotAlignedBounds& nabounds, Vector3 translation)
    : NotAlignedBounds(nabounds)
{
    center += translation;
}

NotAlignedBounds::NotAlignedBounds(const NotAlignedBounds& nabounds,
                                   const engine::Matrix4x4& transform_matrix)
    : center(Point(transform_matrix, nabounds.center))
{
    // Half-axes are directions, so the translation must not touch them; it acts through the center
    // alone.
    const glm::mat3 turn(transform_matrix);
    dx = turn * nabounds.dx;
    dy = turn * nabounds.dy;
    dz = turn * nabounds.dz;
}

Bounds NotAlignedBounds::AlignedBounds() const
{
    // Along each world axis, the farthest corner takes every half-axis with the sign that helps,
    // hence the sum of absolute values. Half-axes (1, 1, 0), (-1, 1, 0) and (0, 0, 1) give extents
    // (2, 2, 1).
    return {center, glm::abs(dx) + glm::abs(dy) + glm::abs(dz)};
}

Vector3 NotAlignedBounds::GetAxis(int num) const
{
    switch (num) {
    case 0:
        return dx;
    case 1:
        return dy;
    case 2:
        return dz;
    }
    throw std::invalid_argument("half-axis " + std::to_string(num));
}

std::array<Vector3, 3> NotAlignedBounds::ComputeOrthonormalBasis() const
{
    return OrthonormalBasis(dx, dy, dz);
}

float NotAlignedBounds::Distance2ToFrame(Vector3 point, Vector3& closest_point) const
{
    // The search runs relative to the center, which is added back for the result.
    const Vector3 v = point - center;
    float best = std::numeric_limits<float>::infinity();
    closest_point = center;
    Vector3 a = dx, b = dy, c = dz;
    for (int i = 0; i < 3; ++i) {
        // The middle of that edge along c which is on the point's side.
        const Vector3 middle = (glm::dot(v, a) >= 0 ? a : -a) + (glm::dot(v, b) >= 0 ? b : -b);
        const Vector3 q = MyVector3Extension::ProjectOnSegment(v, middle + c, middle - c);
        const float distance2 = glm::dot(q - v, q - v);
        if (distance2 < best) {
            best = distance2;
            closest_point = center + q;
        }
        // Turns (a, b, c) into (b, c, a), so the three rounds take the edges along dz, dx and dy.
        const Vector3 first = std::exchange(a, b);
        b = std::exchange(c, first);
    }
    return best;
}

// ── Inside ──

struct NotAlignedBounds::Slab {
    // Not a unit vector. The reach carries the same factor, so offsets multiplied by this normal
    // compare correctly without a square root.
    Vector3 normal;
    float reach;
    bool Holds(float along) const { return !(std::abs(along) > reach); }
};

// The half-axes, with a unit vector across the box in place of one without length. Without it a
// flat box would hold its whole plane.
std::array<Vector3, 3> NotAlignedBounds::Directions() const
{
    std::array<Vector3, 3> directions{dx, dy, dz};
    const Vector3 none(0);
    if (dx != none && dy != none && dz != none)
        return directions;
    auto unit = [](Vector3 v) {
        // Normalized in double precision, because the square of a very short float vector could
        // underflow to zero.
        return v == Vector3(0) ? v : Vector3(glm::normalize(glm::dvec3(v)));
    };
    const auto basis = OrthonormalBasis(unit(dx), unit(dy), unit(dz));
    // Half-axes that have a length stay exactly as they are, skew included.
    for (int i = 0; i < 3; ++i)
        if (directions[i] == none)
            directions[i] = basis[i];
    return directions;
}

std::array<NotAlignedBounds::Slab, 3> NotAlignedBounds::Slabs() const
{
    auto [x, y, z] = Directions();
    auto slab = [](Vector3 u, Vector3 w, Vector3 third) {
        const Vector3 normal = glm::cross(u, w);
        return Slab{normal, std::abs(glm::dot(third, normal))};
    };
    // The normals come from the completed directions but the reach from the real half-axis, so a
    // flat box gets a reach of 0 and holds just its own plane. Half-axes (2, 0, 0), (0, 3, 0) and
    // (0, 0, 1) give the first slab the normal (0, 0, 6) and reach 6; a point 0.5 up measures 3.
    return {slab(x, y, dz), slab(y, z, dx), slab(z, x, dy)};
}

bool NotAlignedBounds::Contains(Vector3 point) const
{
    for (const Slab& slab : Slabs())
        if (!slab.Holds(glm::dot(point - center, slab.normal)))
            return false;
    return true;
}

NotAlignedBounds::ContainsPointChecker NotAlignedBounds::GetContainsPointChecker() const
{
    // Center and slabs are captured by value, so the checker may outlive the box and doesn't
    // follow later changes to it.
    return [center = center, slabs = Slabs()](Vector3 point) {
        const Vector3 p = point - center;
        return slabs[0].Holds(glm::dot(p, slabs[0].normal)) &&
               slabs[1].Holds(glm::dot(p, slabs[1].normal)) &&
               slabs[2].Holds(glm::dot(p, slabs[2].normal));
    };
}

bool NotAlignedBounds::Contains(const Bounds& bounds) const
{
    const Vector3 e = bounds.extents;
    return Contains(NotAlignedBounds(bounds.center, {e.x, 0, 0}, {0, e.y, 0}, {0, 0, e.z}));
}

bool NotAlignedBounds::Contains(const NotAlignedBounds& other) const
{
    for (const Slab& slab : Slabs()) {
        const Vector3 n = slab.normal;
        // The sum is how far the other box's farthest corner gets from this center along the
        // normal.
        if (!slab.Holds(std::abs(glm::dot(other.center - center, n)) +
                        std::abs(glm::dot(n, other.dx)) + std::abs(glm::dot(n, other.dy)) +
                        std::abs(glm::dot(n, other.dz))))
            return false;
    }
    return true;
}

// ── Overlap: two boxes are apart if their shadows on some line are ──

NotAlignedBounds::Range NotAlignedBounds::ProjectedRange(Vector3 axis) const
{
    // The axis needs no unit length, but ranges may be compared only if both were taken along the
    // same vector.
    const float c = glm::dot(axis, center), r = std::abs(glm::dot(axis, dx)) +
                                                std::abs(glm::dot(axis, dy)) +
                                                std::abs(glm::dot(axis, dz));
    return {c - r, c + r};
}

NotAlignedBounds::Range NotAlignedBounds::ProjectedRangeOfAABox(const Bounds& bounds, Vector3 axis)
{
    const float c = glm::dot(axis, bounds.center), r = std::abs(axis.x * bounds.extents.x) +
                                                       std::abs(axis.y * bounds.extents.y) +
                                                       std::abs(axis.z * bounds.extents.z);
    return {c - r, c + r};
}

bool NotAlignedBounds::RangesSeparated(Range range1, Range range2)
{
    return range1.max < range2.min || range2.max < range1.min;
}

bool NotAlignedBounds::SeparatedAlongAxis(const Bounds& bounds, Vector3 axis) const
{
    return RangesSeparated(ProjectedRange(axis), ProjectedRangeOfAABox(bounds, axis));
}

bool NotAlignedBounds::SeparatedAlongAxis(const NotAlignedBounds& other, Vector3 axis) const
{
    return RangesSeparated(ProjectedRange(axis), other.ProjectedRange(axis));
}

bool NotAlignedBounds::Intersects(const Bounds& bounds) const
{
    // A shortcut: this box's center belongs to both boxes.
    if (bounds.Contains(center))
        return true;
    for (Vector3 axis : {Vector3(1, 0, 0), Vector3(0, 1, 0), Vector3(0, 0, 1)})
        if (SeparatedAlongAxis(bounds, axis))
            return false;
    for (Vector3 a : Directions()) {
        // The cross products of a with the world's x, y and z axes, for gaps that show between two
        // edges.
        const Vector3 across_x(0, a.z, -a.y), across_y(-a.z, 0, a.x), across_z(a.y, -a.x, 0);
        // World axes were tested above, and a zero axis separates nothing. Half-axes stand in for
        // face normals, which is exact at right angles; in a skewed box they differ, so a gap can
        // go unnoticed, though a gap that is found is real.
        for (Vector3 axis : {a, across_x, across_y, across_z})
            if (!IsAA(axis) && SeparatedAlongAxis(bounds, axis))
                return false;
    }
    return true;
}

bool NotAlignedBounds::Intersects(const NotAlignedBounds& other) const
{
    // Completed directions are needed because a flat box may be separated from the other just
    // along the line across it.
    const auto other_directions = other.Directions();
    for (Vector3 b : other_directions)
        if (SeparatedAlongAxis(other, b))
            return false;
    for (Vector3 a : Directions()) {
        if (SeparatedAlongAxis(other, a))
            return false;
        // Parallel directions give a zero product, whose ranges are both [0, 0] and so never count
        // as separated.
        for (Vector3 b : other_directions)
            if (SeparatedAlongAxis(other, glm::cross(a, b)))
                return false;
    }
    return true;
}

// ── BoundsBuilder ──

void BoundsBuilder::Add(Vector3 point)
{
    // The first point starts the box; enclosing it in the default one would draw in the origin.
    if (_has_value)
        _bounds.Enclose(point);
    else
        _bounds = {point, Vector3(0)};
    _has_value = true;
}

void BoundsBuilder::Add(const Bounds& bounds)
{
    // Skipped before the flag is set, so a box without size doesn't make the builder non-empty,
    // whereas a single point does.
    if (engine::NearlyEqual(bounds.extents * 2.0f, Vector3(0)))
        return;
    if (_has_value)
        _bounds.Enclose(bounds);
    else
        _bounds = bounds;
    _has_value = true;
}

void BoundsBuilder::Add(const BoundsBuilder& builder)
{
    // An empty builder would otherwise contribute its default box. The rule about size applies
    // here too.
    if (builder._has_value)
        Add(builder._bounds);
}

void BoundsBuilder::Add(const NotAlignedBounds& nabounds)
{
    Add(nabounds.AlignedBounds());
}

Bounds BoundsBuilder::GetBoundsIncludingY(float y) const
{
    if (!_has_value)
        return {{0, y, 0}, Vector3(0)};
    // A copy, so the builder's own box stays unchanged.
    Bounds bounds = _bounds;
    const Vector3 center = bounds.center;
    // Points a little below and above y at the box's own center stretch just its height: a box
    // from 1 to 3 with y = 0 becomes -0.001 to 3.
    bounds.Enclose({center.x, y - 0.001f, center.z});
    bounds.Enclose({center.x, y + 0.001f, center.z});
    return bounds;
}
