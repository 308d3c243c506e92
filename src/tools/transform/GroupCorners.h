#pragma once
// Lets the corners of a box that a hand carries stick to the model: a group comes to stand on a
// floor, in a corner, on another group. The search runs in the background, and each answer holds
// until the next one, since it says where the hand must be for a corner to touch something.
//
// Positions are in the model. Main thread.

#include <memory>

#include "core/AffineSubspace.h"
#include "core/BkgndThread.h"
#include "core/NotAlignedBounds.h"
#include "core/Published.h"
#include "geometry/Geometry.h"

class GroupCorners {
public:
    explicit GroupCorners(const NotAlignedBounds& box) : box(box) {} // at its old place

    struct Held {
        Subspace subspace = WholeSpace::singleton(); // where the hand's point must lie
        int corners = 0;                             // bit n: corner n sticks
    };
    // In each frame: the hand has carried the box from one point to the other.
    Held Find(std::shared_ptr<Geometry> geometry, const Vector3d& from, const Vector3d& to);
    // 0 to 7: bits 0, 1 and 2 tell on which side of dx, dy and dz it lies.
    static engine::Vector3 Corner(const NotAlignedBounds& box, int number);

private:
    struct Touch {
        double distance;
        Subspace subspace;
        int corner;
    };
    using Touches = std::vector<Touch>; // the nearest first
    static Touches Search(const Geometry::BVHAccess& access, const NotAlignedBounds& carried,
                          const Vector3d& hand, double snap_factor);

    NotAlignedBounds box;
    std::shared_ptr<Published<Touches>> found = std::make_shared<Published<Touches>>();
    BkgndThread::Dispatcher dispatcher;
};
