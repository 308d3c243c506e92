#include "core/Vector3d.h"

#include <bit>
#include <cstdint>

#include "core/Vector2d.h"
#include "engine/platform/Numbers.h"

Vector3d Vector3d::FromAxis(int axis)
{
    switch (axis) {
    case 0:
        return right;
    case 1:
        return up;
    case 2:
        return forward;
    }
    throw std::out_of_range("axis " + std::to_string(axis));
}

double Vector3d::DistanceToLine(const Vector3d& p1, const Vector3d& p2) const
{
    Vector3d d = p2 - p1;
    if (d == zero)
        return Distance(*this, p1);
    return ProjectOnPlane(*this - p1, d).magnitude();
}

double Vector3d::DistanceToSegment2(const Vector3d& p1, const Vector3d& p2) const
{
    Vector3d d = p2 - p1;
    double t = Dot(*this - p1, d);
    if (t <= 0)
        return Distance2(*this, p1);
    if (t >= d.sqrMagnitude())
        return Distance2(*this, p2);
    return ProjectOnPlane(*this - p1, d).sqrMagnitude();
}

double Vector3d::DistanceToSegment(const Vector3d& p1, const Vector3d& p2) const
{
    return std::sqrt(DistanceToSegment2(p1, p2));
}

Vector3d Vector3d::MoveBetweenPoints(const Vector3d& p1, const Vector3d& p2) const
{
    Vector3d d = p2 - p1;
    double t = Dot(*this - p1, d);
    double length2 = d.sqrMagnitude();
    if (t <= 0)
        return p1;
    if (t >= length2)
        return p2;
    return p1 + d * (t / length2);
}

bool Vector3d::IsBetweenPoints(const Vector3d& p1, const Vector3d& p2, double epsilon) const
{
    return DistanceToSegment2(p1, p2) < epsilon * epsilon;
}

bool Vector3d::StrictlyInsideSegment(const Vector3d& p1, const Vector3d& p2, double epsilon) const
{
    Vector3d d = p2 - p1;
    double length = d.magnitude();
    if (length <= epsilon)
        return false;
    double margin = length * epsilon;
    if (Dot(*this - p1, d) < margin || Dot(p2 - *this, d) < margin)
        return false;
    return ProjectOnPlane(*this - p1, d).sqrMagnitude() < epsilon * epsilon;
}

size_t std::hash<Vector3d>::operator()(const Vector3d& v) const noexcept
{
    uint64_t sum = 0;
    for (double part : {v.x, v.y, v.z}) {
        sum ^= std::bit_cast<uint64_t>(part + 0.0); // turns -0.0 into 0.0
        sum *= 0x9E3779B97F4A7C15;                  // spreads the high bits, where doubles differ
        sum ^= sum >> 32;
    }
    return sum;
}

std::string Vector3d::ToString() const
{
    return "(" + engine::NumberText(x, 2) + ", " + engine::NumberText(y, 2) + ", " +
           engine::NumberText(z, 2) + ")";
}

std::string Vector2d::ToString() const
{
    return "(" + engine::NumberText(x, 2) + ", " + engine::NumberText(y, 2) + ")";
}
