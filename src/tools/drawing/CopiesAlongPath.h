#pragma once
// Where the copies of a thing stand along a path, and how they turn with it.
//
// Points are in the model's coordinates. Any thread.

#include <vector>

#include "core/Matrix4x4d.h"

struct CopiesAlongPath {
    enum class RotationMode {
        Free = 0,
        AvoidTwist = 1, // a bar across the path stays horizontal
        XYPlane = 2,    // what is vertical stays so
        NoRotation = 3,
    }; // any other number: Free

    std::vector<Vector3d> path; // at least one piece, none without length
    Vector3d source;            // the point of the thing that moves along the path
    RotationMode mode = RotationMode::Free;
    size_t most = 0;

    // From the thing to each copy. The first one stands at the path's start, unless the thing does.
    std::vector<Matrix4x4d> Place(double spacing) const;

private:
    Quaterniond TurnOfCopies(const Quaterniond& turn_of_path) const;
};
