#pragma once
// The edges about which a surface is sculpted: those of the selection, or one without length where
// the hand took hold. Tells what of the model lies within a radius of them.
//
// Never changes once it is made, so any thread may ask. Positions are in the model.

#include <span>

#include "core/BVH.h"
#include "geometry/SymEdge.h"

class CenterEdges {
public:
    explicit CenterEdges(std::vector<SymEdge> edges); // repeated ones count once

    // To the nearest one; infinity beyond the radius.
    float Distance(engine::Vector3 point, float radius) const;

    bool AreNear(engine::Vector3 point, float radius) const;
    bool AreNear(engine::Vector3 a, engine::Vector3 b, float radius) const;
    bool AreNear(engine::Vector3 a, engine::Vector3 b, engine::Vector3 c, float radius) const;
    // For an edge whose ends are known to be far away.
    bool AreNearBetween(engine::Vector3 a, engine::Vector3 b, float radius) const;

private:
    struct Segment;
    bool Any(const BBox& box, float radius, FunctionRef<float(const Segment&)> distance2) const;
    BVH tree;
};
