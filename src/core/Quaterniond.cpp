/*
 * Builds rotations from angles, axes and directions, blends them and takes them apart. The
 * direction functions reduce their input to a cosine and an axis, which _FromRotationCosAxis turns
 * into a quaternion by the half-angle formulas. TryLookRotation takes the heading from
 * TryLookRotationHorizontal and adds the pitch.
 */
#include "core/Quaterniond.h"

#include <algorithm>
#include <numbers>

#include "engine/platform/Numbers.h"

Quaterniond Quaterniond::AngleAxis(double angle, const Vector3d& axis)
{
    double length = axis.magnitude();
    if (length == 0)
        return identity;
    // Halves and converts in one step: 90 degrees become pi / 4, so w is 0.7071.
    return AngleAxisHalfRadAxisNormalized(angle * (std::numbers::pi / 360), axis / length);
}

Quaterniond Quaterniond::AngleAxisHalfRadAxisNormalized(double half_angle_rad, const Vector3d& axis)
{
    Vector3d v = axis * std::sin(half_angle_rad);
    return {v.x, v.y, v.z, std::cos(half_angle_rad)};
}

Quaterniond Quaterniond::_FromRotationCosAxis(double cos_angle, const Vector3d& axis)
{
    // Rounding can push the cosine of two unit vectors just past 1 or -1, where a square root
    // below would be NaN.
    if (cos_angle >= 1)
        return identity;
    cos_angle = std::max(cos_angle, -1.0);
    Vector3d v = axis * (std::sqrt((1 - cos_angle) / 2) / axis.magnitude());
    return {v.x, v.y, v.z, std::sqrt((1 + cos_angle) / 2)};
}

Quaterniond Quaterniond::FromToRotation(const Vector3d& from, const Vector3d& to)
{
    Vector3d axis = Vector3d::Cross(from, to);
    if (axis.sqrMagnitude() < 1e-16) {
        if (Vector3d::Dot(from, to) > -1e-12)
            return identity;
        // Opposite directions leave the axis open. Nothing is parallel to both forward and up, so
        // the longer product is a usable perpendicular.
        Vector3d a = Vector3d::Cross(from, Vector3d::forward);
        Vector3d b = Vector3d::Cross(from, Vector3d::up);
        axis = a.sqrMagnitude() > b.sqrMagnitude() ? a : b;
    }
    return _FromRotationCosAxis(Vector3d::Dot(from.normalized(), to.normalized()), axis);
}

Quaterniond Quaterniond::FromToRotationAlongAxis(const Vector3d& from, const Vector3d& to,
                                                 const Vector3d& axis)
{
    Vector3d start = from.normalized(), end = to.normalized();
    // The cosine is the same for a turn either way; the cross product tells which way about the
    // axis it goes.
    bool backwards = Vector3d::Dot(axis, Vector3d::Cross(start, end)) < 0;
    return _FromRotationCosAxis(Vector3d::Dot(start, end), backwards ? -axis : axis);
}

Quaterniond Quaterniond::SlerpUnclamped(const Quaterniond& a, const Quaterniond& b, double t)
{
    double d = Dot(a, b);
    // q and -q are the same rotation, so turning the sign of a picks the shorter arc.
    double sign = d < 0 ? -1 : 1;
    d *= sign;
    double weight_a = 1 - t, weight_b = t;
    if (d <= 0.9995) { // nearer than that, the straight line is as good and safe to divide
        double angle = std::acos(d);
        weight_b = std::sin(angle * t) / std::sin(angle);
        // Equals sin(angle * (1 - t)) / sin(angle). With d = 0 and t = 0.5 both weights are
        // 0.7071.
        weight_a = std::cos(angle * t) - d * weight_b;
    }
    weight_a *= sign;
    return _Normalized(a.x * weight_a + b.x * weight_b, a.y * weight_a + b.y * weight_b,
                       a.z * weight_a + b.z * weight_b, a.w * weight_a + b.w * weight_b);
}

void Quaterniond::ToAngleAxis(double& angle, Vector3d& axis) const
{
    Vector3d v{x, y, z};
    // Between 0 and pi, so the angle is 0 to 360: w = -0.7071 gives 270, not -90.
    double half = std::atan2(v.magnitude(), w);
    angle = half * (360 / std::numbers::pi);
    double s = std::sin(half);
    axis = std::abs(s) < 1e-10 ? Vector3d::zero : v / s;
}

bool Quaterniond::TryLookRotationHorizontal(const Vector3d& direction, double epsilon,
                                            Quaterniond& result)
{
    result = identity;
    if (direction.x * direction.x + direction.z * direction.z < epsilon * epsilon)
        return false;
    result =
        FromToRotationAlongAxis(Vector3d::forward, {direction.x, 0, direction.z}, Vector3d::up);
    return true;
}

bool Quaterniond::TryLookRotation(const Vector3d& direction, double epsilon, Quaterniond& result)
{
    if (!TryLookRotationHorizontal(direction, epsilon, result))
        return false;
    // The direction as seen from its own heading: (3, 4, 0) gives y = 0.8 and raised = (0, 0.8,
    // 0.6).
    double y = direction.y / direction.magnitude();
    Vector3d raised{0, y, std::sqrt(std::max(1 - y * y, 0.0))};
    // The right factor acts first: pitch about the unturned right, then the heading. The other
    // order would bring in roll.
    result = result * FromToRotationAlongAxis(Vector3d::forward, raised, Vector3d::right);
    return true;
}

std::string Quaterniond::ToString() const
{
    double angle;
    Vector3d axis;
    ToAngleAxis(angle, axis);
    return "Q(angle=" + engine::NumberText(angle, 1) + ", axis=" + engine::NumberText(axis.x, 2) +
           "," + engine::NumberText(axis.y, 2) + "," + engine::NumberText(axis.z, 2) + ")";
}
