/*
 * Finds nearest points and squared distances by projecting onto segments and clamping at their
 * ends. The distance between two segments is the least of four end-to-segment distances and one
 * between their interiors. A prepared triangle first tries the segment's point nearest its plane,
 * and falls back on its three edges when that point lies outside them.
 */
#include "core/MyVector3Extension.h"

#include <algorithm>
#include <cmath>
#include <limits>

using engine::Vector3;

namespace MyVector3Extension {

namespace {

constexpr float INFINITE = std::numeric_limits<float>::infinity();

// v without its component along the axis; all of v for an axis without length.
Vector3 Across(Vector3 v, Vector3 axis)
{
    const float length2 = glm::dot(axis, axis);
    // The test keeps a zero axis from dividing by zero.
    return length2 > 0 ? v - axis * glm::dot(v, axis) / length2 : v;
}

} // namespace

// Not normalized. For a unit v the result is at least 0.5 long, since the branch chosen keeps
// coordinates that can't all be small.
Vector3 Perpendicular(Vector3 v)
{
    return std::abs(v.y) < 0.5f ? Vector3(v.z, 0, -v.x) : Vector3(v.y, -v.x, 0);
}

Vector3 ProjectOnSegment(Vector3 v, Vector3 p1, Vector3 p2)
{
    const Vector3 d = p2 - p1;
    // Left undivided, so that the ends are settled before any division and a segment without
    // length yields p1. From (0, 0, 0) to (4, 0, 0) with v = (1, 3, 0), t is 4 and length2 16,
    // which gives (1, 0, 0).
    const float t = glm::dot(v - p1, d), length2 = glm::dot(d, d);
    if (t <= 0)
        return p1;
    if (t >= length2)
        return p2;
    return p1 + d * t / length2;
}

Vector3 ClosestVectorFromPointToSegment(Vector3 point, Vector3 p1, Vector3 p2)
{
    // Both the direction and the offset are reversed against ProjectOnSegment, so s still grows
    // from p1 towards p2.
    const Vector3 u = p1 - p2;
    const float s = glm::dot(p1 - point, u), length2 = glm::dot(u, u);
    if (s <= 0)
        return p1 - point;
    if (s >= length2)
        return p2 - point;
    return (p1 - point) - u * s / length2;
}

float SqrDistanceFromPointToSegment(Vector3 point, Vector3 p1, Vector3 p2)
{
    const Vector3 way = ClosestVectorFromPointToSegment(point, p1, p2);
    return glm::dot(way, way);
}

float SqrDistanceFromSegmentToSegment(Vector3 p1, Vector3 p2, Vector3 q1, Vector3 q2,
                                      float sqrEpsilon)
{
    return std::min(
        {SqrDistanceFromPointToSegment(p1, q1, q2), SqrDistanceFromPointToSegment(p2, q1, q2),
         SqrDistanceFromPointToSegment(q1, p1, p2), SqrDistanceFromPointToSegment(q2, p1, p2),
         SqrDistanceFromMiddleOfSegmentToMiddleOfSegment(p1, p2, q1, q2, sqrEpsilon)});
}

float SqrDistanceFromMiddleOfSegmentToMiddleOfSegment(Vector3 p1, Vector3 p2, Vector3 q1,
                                                      Vector3 q2, float sqrEpsilon)
{
    const Vector3 e = q2 - q1, d = p2 - p1;
    if (glm::dot(e, e) < sqrEpsilon)
        return INFINITE;
    // With the part along e removed, h / l is the place on the first segment nearest the line
    // through the second. Parallel segments give h = 0 and leave the answer to the tests of the
    // ends.
    const Vector3 n = Across(d, e);
    const float h = glm::dot(q1 - p1, n), l = glm::dot(d, n);
    if (h <= sqrEpsilon || h >= l)
        return INFINITE;
    return SqrDistanceFromPointToSegment(p1 + d * h / l, q1, q2);
}

TriangleDistance::TriangleDistance(Vector3 p0, Vector3 p1, Vector3 p2, float sqrEpsilon)
    : p0(p0), p1(p1), p2(p2)
{
    const Vector3 c = glm::cross(p2 - p0, p1 - p0);
    const float length = glm::length(c);
    if (length < sqrEpsilon)
        return;
    normal_vec = c / length;
    ortho01 = Across(p2 - p0, p1 - p0);
    ortho12 = Across(p0 - p1, p2 - p1);
    ortho20 = Across(p1 - p2, p0 - p2);
}

float TriangleDistance::SqrDistanceToSegment(Vector3 q1, Vector3 q2, float sqrEpsilon) const
{
    const float a = glm::dot(q1 - p0, normal_vec), b = glm::dot(q2 - p0, normal_vec);
    // Opposite signs also ensure that a - b isn't zero. With a = 2 and b = -1 the crossing lies
    // 2/3 of the way to q2.
    const bool crosses = (a < 0) != (b < 0);
    const Vector3 c = crosses ? q1 + (q2 - q1) * a / (a - b) : std::abs(a) <= std::abs(b) ? q1 : q2;
    // The inward directions lie in the plane, so the height of c has no effect here.
    if (glm::dot(c - p0, ortho01) > 0 && glm::dot(c - p0, ortho20) > 0 &&
        glm::dot(c - p1, ortho12) > 0) {
        const float height = crosses ? 0 : glm::dot(normal_vec, c - p0);
        return height * height;
    }
    // Outside those limits, the nearest place on the triangle is on its border.
    return std::min({SqrDistanceFromSegmentToSegment(p0, p1, q1, q2, sqrEpsilon),
                     SqrDistanceFromSegmentToSegment(p1, p2, q1, q2, sqrEpsilon),
                     SqrDistanceFromSegmentToSegment(p2, p0, q1, q2, sqrEpsilon)});
}

} // namespace MyVector3Extension
