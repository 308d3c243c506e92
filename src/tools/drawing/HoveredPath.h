#pragma once
// What a hand finds near a path that people put together from edges: the nearest edge of the path,
// and the whole chain that runs through an edge of the model. Both searches run in the background.
//
// Points are in the model's coordinates. Main thread.

#include "core/BkgndThread.h"
#include "core/Published.h"
#include "geometry/Geometry.h"
#include "tools/drawing/EdgePath.h"

class HoveredPath {
public:
    using Edges = std::shared_ptr<const EdgePath::Edges>;

    // As found last; none: not yet, or the path is empty.
    std::optional<SymEdge> NearestEdge(const Edges& path, const Vector3d& hand);
    // As far as the edges go on without a branch. None: still searching.
    Edges ChainThrough(const SymEdge& edge, const std::shared_ptr<Geometry>& geometry);

private:
    std::optional<SymEdge> nearest;
    std::optional<BkgndThread::Compute<std::optional<SymEdge>>> nearest_search;

    struct Chain {
        SymEdge edge; // under the hand
        Published<EdgePath::Edges> edges;
    };
    std::shared_ptr<Chain> chain; // as long as it is there, its search goes on
    BkgndThread::Dispatcher chain_search;
};
