#pragma once

#include <vector>

#include "engine/gpu/Mesh.h"

struct MeshMaker {
    // A mesh that spans three dimensions, to serve as a convex collision shape around the points;
    // one point is enough. The caller owns it. Main thread.
    static engine::Ref<engine::Mesh> InflatedFromSetOfPoints(std::vector<engine::Vector3> points);
};
