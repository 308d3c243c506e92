#pragma once
// Corners that stand too close together for a hand: next to the one that it rests on, its
// neighbours to the left and right show, and the stick or a thumb on the touchpad steps to them.
// From then on the hand snaps there, until it moves away. In its second mode it does the same for
// edges.

#include "tools/snapping/Picks.h"

class Controller;

struct NearbyVertices {
    enum class EMode { Vertex = 0, Edge = 1 };
    static constexpr int RESULT_COUNT_MAX = 32;

    // As SnappingTool::FindClosest, to which it passes on. True: it shows something at the hand, so
    // the hand's own cross isn't needed.
    static bool FindClosest(Controller& ctrl, int ignore, Picks::Pick& closest);
    static void ClearCache(); // and lets go of all steps

    // The nearest ones within the radius, the farthest first. Hold both read locks.
    static std::vector<Vector3d> Th_FindPoints(const Geometry::BVHAccess& access,
                                               const Vector3d& center, int accept_subgroups,
                                               EMode mode, float radius);
};
