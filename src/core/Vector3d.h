#pragma once
// Points and directions of the model in double precision: metres, left-handed, Y up. Rendering and
// the spatial index use the engine's single-precision vectors; conversions are plain casts.

#include <cmath>
#include <functional>
#include <stdexcept>
#include <string>

#include "engine/scene/Value.h"

struct Vector3d {
    double x = 0, y = 0, z = 0;

    constexpr Vector3d() = default;
    constexpr Vector3d(double x, double y, double z) : x(x), y(y), z(z) {}
    constexpr explicit Vector3d(engine::Vector3 v) : x(v.x), y(v.y), z(v.z) {}
    constexpr explicit operator engine::Vector3() const
    {
        return {static_cast<float>(x), static_cast<float>(y), static_cast<float>(z)};
    }

    static const Vector3d zero, one, up, down, left, right, forward, back;
    static Vector3d FromAxis(int axis); // 0, 1, 2: right, up, forward; else std::out_of_range

    constexpr double sqrMagnitude() const { return x * x + y * y + z * z; }
    double magnitude() const { return std::sqrt(sqrMagnitude()); }
    Vector3d normalized() const; // NaN for the zero vector

    static constexpr double Dot(const Vector3d& v, const Vector3d& w)
    {
        return v.x * w.x + v.y * w.y + v.z * w.z;
    }
    static constexpr Vector3d Cross(const Vector3d& v, const Vector3d& w)
    {
        return {v.y * w.z - v.z * w.y, v.z * w.x - v.x * w.z, v.x * w.y - v.y * w.x};
    }
    static double Distance(const Vector3d& v, const Vector3d& w);
    static constexpr double Distance2(const Vector3d& v, const Vector3d& w);
    static constexpr Vector3d Project(const Vector3d& vector, const Vector3d& onNormal);
    static constexpr Vector3d ProjectOnPlane(const Vector3d& vector, const Vector3d& planeNormal);
    static constexpr Vector3d LerpUnclamped(const Vector3d& a, const Vector3d& b, double t);

    // 0, 1, 2: x, y, z; any other index throws std::out_of_range.
    double& operator[](int index);
    double operator[](int index) const;

    // The coordinate along a unit axis. Setting it moves the point along that axis.
    constexpr double Along(const Vector3d& axis) const { return Dot(*this, axis); }
    constexpr void SetAlong(const Vector3d& axis, double value);

    double DistanceToLine(const Vector3d& p1, const Vector3d& p2) const;
    double DistanceToSegment(const Vector3d& p1, const Vector3d& p2) const;
    double DistanceToSegment2(const Vector3d& p1, const Vector3d& p2) const; // squared
    Vector3d MoveBetweenPoints(const Vector3d& p1,
                               const Vector3d& p2) const; // closest of the segment
    bool IsBetweenPoints(const Vector3d& p1, const Vector3d& p2, double epsilon) const;
    // As IsBetweenPoints, but false within epsilon of either end.
    bool StrictlyInsideSegment(const Vector3d& p1, const Vector3d& p2, double epsilon) const;

    std::string ToString() const; // "(1.00, 2.00, 3.00)"

    constexpr Vector3d& operator+=(const Vector3d& w)
    {
        return *this = {x + w.x, y + w.y, z + w.z};
    }
    constexpr Vector3d& operator-=(const Vector3d& w)
    {
        return *this = {x - w.x, y - w.y, z - w.z};
    }
    constexpr Vector3d& operator*=(double s) { return *this = {x * s, y * s, z * s}; }
    constexpr Vector3d& operator/=(double s) { return *this = {x / s, y / s, z / s}; }
    constexpr Vector3d operator-() const { return {-x, -y, -z}; }
    friend constexpr Vector3d operator+(Vector3d v, const Vector3d& w) { return v += w; }
    friend constexpr Vector3d operator-(Vector3d v, const Vector3d& w) { return v -= w; }
    friend constexpr Vector3d operator*(Vector3d v, double s) { return v *= s; }
    friend constexpr Vector3d operator*(double s, Vector3d v) { return v *= s; }
    friend constexpr Vector3d operator/(Vector3d v, double s) { return v /= s; }
    constexpr bool operator==(const Vector3d&) const = default; // exact
};

inline constexpr Vector3d Vector3d::zero{0, 0, 0};
inline constexpr Vector3d Vector3d::one{1, 1, 1};
inline constexpr Vector3d Vector3d::up{0, 1, 0};
inline constexpr Vector3d Vector3d::down{0, -1, 0};
inline constexpr Vector3d Vector3d::left{-1, 0, 0};
inline constexpr Vector3d Vector3d::right{1, 0, 0};
inline constexpr Vector3d Vector3d::forward{0, 0, 1};
inline constexpr Vector3d Vector3d::back{0, 0, -1};

inline Vector3d Vector3d::normalized() const
{
    return *this / magnitude();
}

inline double Vector3d::Distance(const Vector3d& v, const Vector3d& w)
{
    return (v - w).magnitude();
}

constexpr double Vector3d::Distance2(const Vector3d& v, const Vector3d& w)
{
    return (v - w).sqrMagnitude();
}

constexpr Vector3d Vector3d::Project(const Vector3d& vector, const Vector3d& onNormal)
{
    return onNormal * (Dot(vector, onNormal) / onNormal.sqrMagnitude());
}

constexpr Vector3d Vector3d::ProjectOnPlane(const Vector3d& vector, const Vector3d& planeNormal)
{
    return vector - Project(vector, planeNormal);
}

constexpr Vector3d Vector3d::LerpUnclamped(const Vector3d& a, const Vector3d& b, double t)
{
    return b * t + a * (1 - t);
}

constexpr void Vector3d::SetAlong(const Vector3d& axis, double value)
{
    *this += axis * (value - Dot(*this, axis));
}

inline double& Vector3d::operator[](int index)
{
    switch (index) {
    case 0:
        return x;
    case 1:
        return y;
    case 2:
        return z;
    }
    throw std::out_of_range("Vector3d index");
}

inline double Vector3d::operator[](int index) const
{
    return const_cast<Vector3d&>(*this)[index];
}

template <>
struct std::hash<Vector3d> {
    size_t operator()(const Vector3d& v) const noexcept; // 0.0 and -0.0 alike
};
