/*
 * Computes boxes, rotations, interpolation, frustum planes and colour curves from its arguments
 * alone, with no state shared between calls. Rotation functions widen their input to double, work
 * there, and mostly pass through Unit on the way back, so a degenerate result becomes the identity
 * instead of NaN. Direction and Unit catch input without a usable length, and Turn is the common
 * path of quaternion Slerp and RotateTowards. Box functions go through the two corners and store
 * centre and half size again.
 */
#include "engine/scene/Value.h"

#include <cmath>
#include <limits>
#include <numbers>

namespace engine {

namespace {

// Rotations are worked out in double precision, so that tiny and huge vectors do no harm.
using Vec = glm::dvec3;
using Quat = glm::dquat;

// Degrees in one radian: multiply to get degrees, divide to get radians.
constexpr double DEGREES = 180 / std::numbers::pi;

// Zero for what has no direction: the zero vector, NaN, infinity.
Vec Direction(Vec v)
{
    double length = glm::length(v);
    return length > 0 && std::isfinite(length) ? v / length : Vec(0);
}

Vec AnyPerpendicular(Vec v)
{
    // For a unit vector the result is at least 0.5 long, so it can be normalized; it isn't of unit
    // length itself. (0, 1, 0) takes the second form and gives (1, 0, 0).
    return std::abs(v.y) < 0.5 ? Vec(v.z, 0, -v.x) : Vec(v.y, -v.x, 0);
}

// Half the turn from a to b, in radians; exactly 0 for equal rotations.
double HalfAngle(Quaternion a, Quaternion b)
{
    // q and -q are the same rotation, so the sign of w is dropped and the result stays within a
    // quarter turn. atan2 stays exact for tiny angles, where acos of a value near 1 would not.
    Quat turn = glm::conjugate(Quat(a)) * Quat(b);
    return std::atan2(glm::length(Vec(turn.x, turn.y, turn.z)), std::abs(turn.w));
}

Quaternion Unit(Quat q)
{
    double length = glm::length(q);
    return length > 0 && std::isfinite(length) ? Quaternion(q / length) : Quaternion(1, 0, 0, 0);
}

// From a to b along the shorter arc; t isn't clamped.
Quaternion Turn(Quat a, Quat b, double t)
{
    double dot = glm::dot(a, b);
    // Negating one quaternion leaves its rotation alone but picks the shorter way. The angle is
    // then at most 90 degrees, so the sine below is above zero.
    if (dot < 0) {
        b = -b;
        dot = -dot;
    }
    if (dot > 0.9999999) // nearly equal: the straight line is as good and safe to divide
        return Unit(a * (1 - t) + b * t);
    // With a and b 90 degrees of rotation apart, dot is 0.7071 and the angle between the
    // quaternions 45 degrees. At t = 0.5 both weigh 0.3827 / 0.7071 = 0.5412.
    double angle = std::acos(dot);
    return Unit((a * std::sin((1 - t) * angle) + b * std::sin(t * angle)) / std::sin(angle));
}

float Clamp01(float t)
{
    // NaN fails the comparison and becomes 0.
    return t > 0 ? std::min(t, 1.0f) : 0.0f;
}

} // namespace

Bounds Bounds::FromMinMax(Vector3 min, Vector3 max)
{
    return {(min + max) * 0.5f, (max - min) * 0.5f};
}

Vector3 Bounds::Min() const
{
    return center - extents;
}

Vector3 Bounds::Max() const
{
    return center + extents;
}

// A default Bounds is a point at the origin and would stay enclosed, so start from
// FromMinMax(point, point).
void Bounds::Enclose(Vector3 point)
{
    *this = FromMinMax(glm::min(Min(), point), glm::max(Max(), point));
}

void Bounds::Enclose(const Bounds& other)
{
    *this = FromMinMax(glm::min(Min(), other.Min()), glm::max(Max(), other.Max()));
}

bool Bounds::Contains(Vector3 point) const
{
    return glm::all(glm::lessThanEqual(Min(), point)) && glm::all(glm::lessThanEqual(point, Max()));
}

std::optional<float> Bounds::Distance(const Ray& ray) const
{
    // Normalized so that the result is a length whatever the length of the given direction.
    Vector3 min = Min(), max = Max(), direction = glm::normalize(ray.direction);
    // enter begins at 0, so a box behind the ray ends with leave < enter, and an origin inside
    // gives 0.
    float enter = 0, leave = std::numeric_limits<float>::infinity();
    for (int i = 0; i < 3; ++i) {
        if (direction[i] == 0) { // runs between the two faces, or beside them for ever
            if (ray.origin[i] < min[i] || ray.origin[i] > max[i])
                return std::nullopt;
            continue;
        }
        // Distances to the two faces of this axis, in either order depending on the direction's
        // sign. The ray is inside while it is between the faces on all axes: from x = 0 along +x,
        // a box from 2 to 4 gives enter 2 and leave 4. NaN from a zero direction loses every
        // comparison, so leave stays infinite.
        float a = (min[i] - ray.origin[i]) / direction[i];
        float b = (max[i] - ray.origin[i]) / direction[i];
        enter = std::max(enter, std::min(a, b));
        leave = std::min(leave, std::max(a, b));
    }
    if (!(enter <= leave) || !std::isfinite(leave)) // a ray without direction meets nothing
        return std::nullopt;
    return enter;
}

bool NearlyEqual(Vector3 a, Vector3 b)
{
    // Compares squares to save the root; the limit is a distance of about 1e-5. NaN is never
    // nearly equal.
    Vector3 d = a - b;
    return glm::dot(d, d) < 9.9999994e-11f;
}

Vector3 Normalized(Vector3 v)
{
    float length = glm::length(v);
    return length > 1e-5f ? v / length : Vector3(0);
}

Quaternion Euler(Vector3 degrees)
{
    // A quaternion holds half the angle, hence twice DEGREES: 90 degrees become 0.7854.
    Vec half = Vec(degrees) / (2 * DEGREES);
    Quat x(std::cos(half.x), std::sin(half.x), 0, 0);
    Quat y(std::cos(half.y), 0, std::sin(half.y), 0);
    Quat z(std::cos(half.z), 0, 0, std::sin(half.z));
    return Quaternion(y * x * z);
}

Vector3 EulerDegrees(Quaternion q)
{
    // The matrix is Y(y) * X(x) * Z(z). What Y(y) leaves over gives the other two angles, so they
    // make up for whatever y is worth when looking almost straight up or down.
    glm::dmat3 m = glm::mat3_cast(Quat(Unit(Quat(q))));
    Vec right = m[0], up = m[1], forward = m[2];
    // Looking almost straight up or down, forward has no usable heading, so right gives it and z
    // comes out about 0: Euler({90, 30, 10}) reads back as about (90, 20, 0).
    double y = std::hypot(forward.x, forward.z) > 1e-5 ? std::atan2(forward.x, forward.z)
                                                       : std::atan2(-right.z, right.x);
    double cosine = std::cos(y), sine = std::sin(y);
    // Turning forward back by y leaves the sine and cosine of x. Since y follows forward, x stays
    // within 90 degrees of level: a pitch of 120 reads back as (60, 180, 180).
    double x = std::atan2(-forward.y, cosine * forward.z + sine * forward.x);
    double z = std::atan2(sine * up.z - cosine * up.x, cosine * right.x - sine * right.z);
    auto positive = [](double radians) {
        double degrees = radians * DEGREES;
        auto result = static_cast<float>(degrees < 0 ? degrees + 360 : degrees);
        return result < 360 ? result + 0.0f : 0.0f; // a tiny negative angle rounds to 360; never -0
    };
    return {positive(x), positive(y), positive(z)};
}

Quaternion Look(Vector3 forward, Vector3 up)
{
    Vec z = Direction(forward);
    if (z == Vec(0))
        return Quaternion(1, 0, 0, 0);
    Vec x = glm::cross(Direction(up), z);
    if (glm::length(x) < 1e-6) // up says nothing about the roll
        return Between({0, 0, 1}, Vector3(z));
    x = glm::normalize(x);
    // The columns are where the X, Y and Z axes end up. z cross x is already of unit length,
    // because both are unit vectors at right angles.
    return Unit(glm::quat_cast(glm::dmat3(x, glm::cross(z, x), z)));
}

Quaternion Between(Vector3 from, Vector3 to)
{
    Vec a = Direction(from), b = Direction(to);
    Vec axis = glm::cross(a, b);
    // The pair (1 + cosine, axis * sine) points the same way as the quaternion of half the angle,
    // so normalizing is all that is left. For a right angle, 1 and 1 become 0.7071 each. A vector
    // without direction gives w = 1 and no axis, the identity.
    double w = 1 + glm::dot(a, b);
    if (w < 1e-9) // opposite: half a turn about any axis across
        return Unit(Quat(0, Direction(AnyPerpendicular(a))));
    return Unit(Quat(w, axis));
}

float AngleDegrees(Quaternion a, Quaternion b)
{
    return static_cast<float>(2 * DEGREES * HalfAngle(a, b));
}

Vector3 Slerp(Vector3 a, Vector3 b, float t)
{
    t = Clamp01(t);
    double length_a = glm::length(Vec(a)), length_b = glm::length(Vec(b));
    if (length_a == 0 || length_b == 0)
        return glm::mix(a, b, t);
    Vec from = Vec(a) / length_a, to = Vec(b) / length_b;
    double dot = glm::dot(from, to);
    // The part of to at right angles to from; its length is the sine of the angle between them.
    Vec across = to - from * dot;
    double sine = glm::length(across);
    // Parallel vectors need only a change of length. Opposite ones have no plane to turn in, so
    // one is chosen.
    if (sine < 1e-6) {
        if (dot > 0)
            return glm::mix(a, b, t);
        across = AnyPerpendicular(from);
    }
    // Angle and length are blended separately: halfway from (1, 0, 0) to (0, 3, 0) is 45 degrees
    // at length 2, about (1.41, 1.41, 0).
    double angle = std::atan2(sine, dot) * t;
    double length = length_a + (length_b - length_a) * t;
    return Vector3((from * std::cos(angle) + glm::normalize(across) * std::sin(angle)) * length);
}

Quaternion Slerp(Quaternion a, Quaternion b, float t)
{
    return Turn(Quat(a), Quat(b), Clamp01(t));
}

Quaternion Nlerp(Quaternion a, Quaternion b, float t)
{
    t = Clamp01(t);
    Quat from(a), to(b);
    // Takes the shorter way, and keeps the sum of two unit quaternions from vanishing when it is
    // normalized.
    if (glm::dot(from, to) < 0)
        to = -to;
    return Unit(from * (1.0 - t) + to * double(t));
}

Vector3 MoveTowards(Vector3 from, Vector3 to, float step)
{
    Vector3 way = to - from;
    float distance = glm::length(way);
    // Lands exactly on to when the step reaches it. The test for 0 avoids a division by zero when
    // step is negative.
    return distance <= step || distance == 0 ? to : from + way * (step / distance);
}

Quaternion RotateTowards(Quaternion from, Quaternion to, float step_degrees)
{
    float angle = AngleDegrees(from, to);
    // The first case stops overshooting, so the unclamped Turn gets at most 1 here: 30 of 90
    // degrees is t = 1/3.
    return angle <= step_degrees || angle == 0 ? to
                                               : Turn(Quat(from), Quat(to), step_degrees / angle);
}

Vector4 Row(const Matrix4x4& m, int i)
{
    // GLM indexes by column first, so a row is gathered across the four columns.
    return {m[0][i], m[1][i], m[2][i], m[3][i]};
}

std::array<Vector4, 6> FrustumPlanes(const Matrix4x4& view_projection)
{
    Vector4 x = Row(view_projection, 0), y = Row(view_projection, 1), z = Row(view_projection, 2),
            w = Row(view_projection, 3);
    // A point is inside when -w <= x <= w in clip space, and likewise for y and z, so w + x >= 0
    // is the left plane. Dividing by the normal's length makes the dot product with (point, 1) a
    // true distance.
    std::array<Vector4, 6> planes{w + x, w - x, w + y, w - y, w + z, w - z};
    for (Vector4& plane : planes)
        plane /= glm::length(Vector3(plane));
    return planes;
}

float ToLinear(float gamma)
{
    return gamma <= 0.04045f ? gamma / 12.92f : std::pow((gamma + 0.055f) / 1.055f, 2.4f);
}

float ToGamma(float linear)
{
    // Dark values follow a straight line, which also keeps negative ones away from pow.
    return linear <= 0.0031308f ? linear * 12.92f : 1.055f * std::pow(linear, 1 / 2.4f) - 0.055f;
}

} // namespace engine
