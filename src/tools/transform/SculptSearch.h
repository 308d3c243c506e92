#pragma once
// What a sculpting hand takes along: all corners of the opened group that lie within the radius of
// the centre edges, and the edges between them. Faces and edges that are too coarse to bend are
// divided there.
//
// One search object serves a whole drag. In each frame it runs anew, on a background thread, with
// the parameters of that frame; what it has found last stays readable meanwhile.
//
// Positions are in the model.

#include <atomic>

#include "core/Published.h"
#include "geometry/Geometry.h"
#include "tools/transform/CenterEdges.h"

struct SculptedSurface {
    struct Vertex {
        float distance; // to the nearest centre edge; infinity beyond the radius
        Vector3d place;
    };
    struct Edge {
        int from, to;  // vertices
        bool is_final; // false: what it bounded has been divided
    };
    std::vector<Vertex> vertices; // each place once
    std::vector<Edge> edges;      // each pair once, in the direction in which it was found first
};

struct SculptParameters { // of one frame
    std::shared_ptr<const CenterEdges> center;
    float radius = 0;
    float longest = 0; // pieces are divided until they are shorter; 0: never
    engine::Vector3 across1,
        across2; // lengths count as one sees them along the pull: in this plane
};

class SculptSearch {
public:
    // Begins at some faces and edges. Those of the second list are never divided.
    SculptSearch(std::shared_ptr<Geometry> geometry, FaceEdgeList start, FaceEdgeList kept_whole);

    void Th_Compute(const SculptParameters& parameters); // one run at a time
    void MarkInterrupted() { interrupted = true; }       // for good: it finds nothing any more
    std::shared_ptr<const SculptedSurface> Found() const { return found.Get(); }

private:
    class Run;
    const std::shared_ptr<Geometry> geometry;
    const FaceEdgeList start, kept_whole;
    std::atomic<bool> interrupted = false;
    Published<SculptedSurface> found;
};
