#pragma once
// Rotations in double precision, as unit quaternions. Angles are degrees unless a name says
// radians.

#include <string>

#include "core/Vector3d.h"

struct Quaterniond {
    double x = 0, y = 0, z = 0, w = 1;

    constexpr Quaterniond() = default;
    constexpr Quaterniond(double x, double y, double z, double w) : x(x), y(y), z(z), w(w) {}
    explicit Quaterniond(engine::Quaternion q) { *this = _Normalized(q.x, q.y, q.z, q.w); }
    explicit operator engine::Quaternion() const
    {
        return engine::Quaternion(static_cast<float>(w), static_cast<float>(x),
                                  static_cast<float>(y), static_cast<float>(z));
    }

    static const Quaterniond identity;
    static Quaterniond _Normalized(double x, double y, double z, double w)
    {
        double scale = 1 / std::sqrt(x * x + y * y + z * z + w * w);
        return {x * scale, y * scale, z * scale, w * scale};
    }

    static Quaterniond AngleAxis(double angle, const Vector3d& axis); // a zero axis gives identity
    static Quaterniond AngleAxisHalfRadAxisNormalized(double half_angle_rad, const Vector3d& axis);
    static constexpr Quaterniond Inverse(const Quaterniond& q) { return {-q.x, -q.y, -q.z, q.w}; }
    static constexpr double Dot(const Quaterniond& a, const Quaterniond& b)
    {
        return a.x * b.x + a.y * b.y + a.z * b.z + a.w * b.w;
    }
    double DotIdentity() const { return std::abs(w); }

    // The shortest turn between two directions of any length, opposite ones included.
    static Quaterniond FromToRotation(const Vector3d& from, const Vector3d& to);
    // The turn about the axis by the angle between the two, which should be perpendicular to it.
    static Quaterniond FromToRotationAlongAxis(const Vector3d& from, const Vector3d& to,
                                               const Vector3d& axis);
    static Quaterniond _FromRotationCosAxis(double cos_angle, const Vector3d& axis);

    // Along the shorter arc; t isn't clamped.
    static Quaterniond SlerpUnclamped(const Quaterniond& a, const Quaterniond& b, double t);
    void ToAngleAxis(double& angle, Vector3d& axis) const; // no turn: axis zero

    // Turns forward to the direction without roll. False, and identity, when the direction is
    // within epsilon of the vertical.
    static bool TryLookRotation(const Vector3d& direction, double epsilon, Quaterniond& result);
    // The same about the vertical alone.
    static bool TryLookRotationHorizontal(const Vector3d& direction, double epsilon,
                                          Quaterniond& result);

    // The images of right, up and forward.
    constexpr Vector3d _MultiplyRight() const
    {
        return {1 - 2 * (y * y + z * z), 2 * (x * y + w * z), 2 * (x * z - w * y)};
    }
    constexpr Vector3d _MultiplyUp() const
    {
        return {2 * (x * y - w * z), 1 - 2 * (x * x + z * z), 2 * (y * z + w * x)};
    }
    constexpr Vector3d _MultiplyForward() const
    {
        return {2 * (x * z + w * y), 2 * (y * z - w * x), 1 - 2 * (x * x + y * y)};
    }

    std::string ToString() const; // "Q(angle=90.0, axis=0.00,1.00,0.00)"

    constexpr bool operator==(const Quaterniond&) const = default;
};

inline constexpr Quaterniond Quaterniond::identity{0, 0, 0, 1};

// First b, then a. The product is normalised.
inline Quaterniond operator*(const Quaterniond& a, const Quaterniond& b)
{
    return Quaterniond::_Normalized(a.w * b.x + a.x * b.w + a.y * b.z - a.z * b.y,
                                    a.w * b.y + a.y * b.w + a.z * b.x - a.x * b.z,
                                    a.w * b.z + a.z * b.w + a.x * b.y - a.y * b.x,
                                    a.w * b.w - a.x * b.x - a.y * b.y - a.z * b.z);
}

constexpr Vector3d operator*(const Quaterniond& rotation, const Vector3d& point)
{
    return rotation._MultiplyRight() * point.x + rotation._MultiplyUp() * point.y +
           rotation._MultiplyForward() * point.z;
}
