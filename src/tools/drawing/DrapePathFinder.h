#pragma once
// Projects the edges of a shape along a direction, onto the first faces there. Searches run in the
// background; the drape tool asks for one in each frame, and draws what the last one has found.
//
// Points are in the model's coordinates. Main thread.

#include "core/BkgndThread.h"
#include "core/Published.h"
#include "tools/snapping/LaserFinder.h"

class DrapePathFinder {
public:
    struct Shape {
        std::vector<SymEdge> edges;
        AbstractGeometryList faces; // its own: they let the projection through
    };
    struct Projection {
        std::vector<SymEdge> edges; // none: nothing lies there
        Vector3d target_point;      // of the point that the hand took
    };

    DrapePathFinder(std::shared_ptr<Geometry> geometry, Shape shape, const Vector3d& source);

    const Vector3d& Source() const { return job->source; } // the point that the hand took
    struct Wanted {
        Vector3d direction;      // of length 1
        bool with_walls = false; // also the edges that lead from the shape to its projection
        bool operator==(const Wanted&) const = default;
    };
    void Project(const Wanted& next); // nothing happens while it is the same as before
    void ModelChanged() { wanted.reset(); }
    void Forget(); // what was found, and the running search
    std::shared_ptr<const Projection> LastFound() const;

private:
    struct Job { // what searches use
        std::shared_ptr<Geometry> geometry;
        Shape shape;
        LaserFinder::IgnoredFaces own_faces;
        Vector3d source;
    };
    class Search;
    // As long as it is there, searches go on.
    using Found = Published<Projection>;

    std::shared_ptr<const Job> job;
    std::shared_ptr<Found> found;
    std::optional<Wanted> wanted;
    BkgndThread::Dispatcher dispatcher;
};
