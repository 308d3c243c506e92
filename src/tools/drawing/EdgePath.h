#pragma once
// Edges in any order and direction, read as a path. Any thread.

#include <span>
#include <vector>

#include "core/OrderedSet.h"
#include "geometry/SymEdge.h"

struct EdgePath {
    using Edges = OrderedSet<SymEdge>;

    static std::optional<SymEdge> NearestEdge(const Edges& edges, const Vector3d& to);
    // The points of the chain through the nearest edge, as far as it doesn't branch. It begins at
    // the end that lies nearer, and a closed one ends with its first point. Empty: without edges.
    static std::vector<Vector3d> ThroughNearestEdge(const Edges& edges, const Vector3d& to);
    // All that hang together, turned so that one begins where the other ends.
    static std::vector<std::vector<SymEdge>> Lines(std::span<const SymEdge> edges);
    static double Length(const std::vector<Vector3d>& path);
};
