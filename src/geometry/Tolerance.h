#pragma once
// When two points of a definition count as one. Whatever compares exactly doesn't ask this.

#include "geometry/SymEdge.h"

constexpr double POINT_EPSILON = 1e-5; // metres
constexpr double POINT_EPSILON2 = POINT_EPSILON * POINT_EPSILON;

// Both ends meet, one way or the other.
inline bool EndsWithin(const SymEdge& a, const SymEdge& b, double distance2)
{
    return (Vector3d::Distance2(a.v1, b.v1) < distance2 &&
            Vector3d::Distance2(a.v2, b.v2) < distance2) ||
           (Vector3d::Distance2(a.v1, b.v2) < distance2 &&
            Vector3d::Distance2(a.v2, b.v1) < distance2);
}

inline bool IsPieceOf(const SymEdge& piece, const SymEdge& edge)
{
    return piece.v1.IsBetweenPoints(edge.v1, edge.v2, POINT_EPSILON) &&
           piece.v2.IsBetweenPoints(edge.v1, edge.v2, POINT_EPSILON);
}

inline void GrowBox(Vector3d& min, Vector3d& max, const Vector3d& point)
{
    min = {std::min(min.x, point.x), std::min(min.y, point.y), std::min(min.z, point.z)};
    max = {std::max(max.x, point.x), std::max(max.y, point.y), std::max(max.z, point.z)};
}
