#pragma once
// The content of a definition in its own frame. While a group is open natively, its definitions
// stand in the model's coordinates; files and comparisons want them as they are when it is closed.

#include <utility>
#include <vector>

#include "geometry/ComponentDefinition.h"

class Geometry;

struct OwnFrame {
    FaceEdgeList fedefs;
    std::vector<std::shared_ptr<TextDefinition>> texts;
    std::vector<std::pair<int, Matrix4x4d>> placements; // by group id

    // On the geometry thread, or under the read lock. The definition stays as it is: what doesn't
    // stand in its own frame comes as a copy. To the bit what it is once the group is closed.
    explicit OwnFrame(const ComponentDefinition& cdef);
};

// Its box there; a point at the origin when it holds nothing. Where the geometry may be read.
engine::Bounds OwnBounds(Geometry& geometry, ComponentDefinition& cdef);
