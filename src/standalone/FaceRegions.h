#pragma once
// Which faces a drawing of edges in one plane bounds. Whatever divides, joins or surrounds faces
// asks here, so that all of it agrees:
//
//     divide a face     its own loops as they run, and what lies inside in both directions
//     join two faces    the loops of both, without the edge that goes
//     find its holes    its outline, and the loops of the faces inside run backwards

#include <optional>
#include <span>
#include <vector>

#include "core/Vector3d.h"

// The face lies on the side of (to - from) × normal: loops of positive signed area run like this.
struct DirectedEdge {
    int from, to; // places in the list of corners
};

// Loops of places in the list of edges, as one walks round them with the face on the inner side.
struct FaceRegion {
    std::vector<int> outline;
    std::vector<std::vector<int>> holes;
    double area; // of the outline alone, m²
};

// Each corner is left by as many edges as lead to it; std::invalid_argument otherwise. Corners are
// told apart by their numbers alone. Edges that lead nowhere (there and back) bound nothing and are
// in no region; a bridge between two loops is walked in both directions.
//
// Regions come in the order of their first edge, and outlines begin with it.
std::vector<FaceRegion> FaceRegions(const Vector3d& normal, std::span<const Vector3d> corners,
                                    std::span<const DirectedEdge> edges);

// ── Inside loops, in double precision ──
// The outer loop and the holes in any order and direction: inside is what an odd number of loops
// surrounds. All lie in one plane, and points should, too.

using PlaneLoops = std::vector<std::span<const Vector3d>>;
bool LiesInside(const Vector3d& point, const Vector3d& normal, const PlaneLoops& loops);
// As far from all of them as comes easily; the same one each time. None: there is no inside.
std::optional<Vector3d> PointInside(const Vector3d& normal, const PlaneLoops& loops);
