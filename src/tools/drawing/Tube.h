#pragma once
// A tube with flat sides along a path, mitred at its joints.
//
// Points are in the model's coordinates. Any thread.

#include <span>
#include <vector>

#include "core/AffineSubspace.h"

class Tube {
public:
    using Ring = std::vector<Vector3d>; // one point for each side

    // Of at least two points, none of them twice in a row. A path that ends where it began gives a
    // closed tube.
    explicit Tube(const std::vector<Vector3d>& path);

    // From a point of the path to the tube's surface. False: there is no such tube, as when the
    // path turns straight back. Then it has no rings.
    bool SetRadius(double radius, const Vector3d& towards, int sides);
    std::span<const Ring> Rings() const; // one at each point of the path

private:
    struct TubeSection {
        Vector3d center;
        Vector3d edge_direction; // of the piece that ends here; zero at the start
        AffineSpace::Plane split_plane;
    };
    std::vector<TubeSection> sections; // a closed path has one more at each end
    bool closed;
    std::vector<Ring> rings; // by section
};
