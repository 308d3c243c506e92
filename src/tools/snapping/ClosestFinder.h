#pragma once
// What a hand snaps to. ClosestFinder answers at once. NewClosestFinder never makes a frame wait:
// it asks in the background and answers by the last search that has ended, built anew where the
// hand is now, so the point follows the hand between two searches.

#include <functional>

#include "tools/snapping/GeometrySearch.h"
#include "tools/snapping/Picks.h"

class Controller;

struct NewClosestFinder {
    static constexpr double MAX_AGE_ANSWER = 0.667; // seconds

    // Never none. Publish `iv` once for each change: another table starts a search of its own.
    static Picks::Pick FindClosest(const Controller& ctrl, const Vector3d& position, int ignore,
                                   const std::shared_ptr<const IgnoreVertexTable>& iv = {});
    static void ClearCache(); // the model has changed

    // Of an edge that was picked without them. Any thread that holds the access.
    static void CompleteEdgeFEGeoms(const Geometry::BVHAccess& access, Picks::SelectAlongEdge& sel);
};

// At once, for tools that hold the geometry anyway: the nearest face or edge itself, or none.
struct ClosestFinder {
    using FaceFilterDelegate = std::function<bool(const FaceGeometry&)>; // false: not this one

    // `snap_factor`: SelectionAssets::correction_model_scale_ctrl. A background job gets it with
    // its other input.
    static std::shared_ptr<AbstractGeometry>
    SearchClosestGeometry(const Geometry::BVHAccess& access, engine::Vector3 position, int ignore,
                          double snap_factor, const FaceFilterDelegate& face_filter = {});
};
