#pragma once
// Distances between points, segments and triangles in single precision.

#include "engine/scene/Value.h"

namespace MyVector3Extension {

engine::Vector3 Perpendicular(engine::Vector3 v);
engine::Vector3 ProjectOnSegment(engine::Vector3 v, engine::Vector3 p1, engine::Vector3 p2);
engine::Vector3 ClosestVectorFromPointToSegment(engine::Vector3 point, engine::Vector3 p1,
                                                engine::Vector3 p2);
float SqrDistanceFromPointToSegment(engine::Vector3 point, engine::Vector3 p1, engine::Vector3 p2);
float SqrDistanceFromSegmentToSegment(engine::Vector3 p1, engine::Vector3 p2, engine::Vector3 q1,
                                      engine::Vector3 q2, float sqrEpsilon);
// Infinity when the segments come nearest at an end.
float SqrDistanceFromMiddleOfSegmentToMiddleOfSegment(engine::Vector3 p1, engine::Vector3 p2,
                                                      engine::Vector3 q1, engine::Vector3 q2,
                                                      float sqrEpsilon);

// A triangle prepared for many questions.
class TriangleDistance {
public:
    TriangleDistance(engine::Vector3 p0, engine::Vector3 p1, engine::Vector3 p2, float sqrEpsilon);
    float SqrDistanceToSegment(engine::Vector3 q1, engine::Vector3 q2, float sqrEpsilon) const;

private:
    engine::Vector3 p0, p1, p2;
    engine::Vector3 normal_vec;                // zero for a triangle without area, as are
    engine::Vector3 ortho01, ortho12, ortho20; // the directions from each edge inwards
};

} // namespace MyVector3Extension
