#pragma once
// The faces that come about when a shape of edges is swept along a path of straight pieces. The
// extrude tool finds the path, draws these faces and sends them.
//
// Points are in the model's coordinates. Any thread.

#include <optional>
#include <span>
#include <vector>

#include "core/AffineSubspace.h"
#include "geometry/SymEdge.h"

struct Sweep { // T_Extrude inherits its names
    // How the shape stands at the path's end. Other numbers sweep nothing.
    enum class CapMode {
        Parallel = 0, // as at the start
        Flat = 1,     // in the last piece's target plane
        Turn = 2,     // mirrored in the piece's middle, as far as it lies before that
    };

    struct Target {                              // one piece of the path
        SymEdge follow_edge;                     // from v1 to v2, which differ
        Vector3d limit_point;                    // where the sweep ends on it
        AffineSpace::Plane target_plane;         // and what it ends on
        bool force_snap_to_target_plane = false; // whatever the cap's mode

        Vector3d GetDirection() const { return (follow_edge.v2 - follow_edge.v1).normalized(); }
        double Fraction(const Vector3d& p) const; // 0 at v1, 1 at v2, and beyond
    };

    struct ExtrudedEdge {
        Vector3d v1, v2;    // of the shape
        Vector3d v3, v4;    // v2 and v1, swept
        bool final = false; // by the last piece
    };

    // Edges that can't be swept are left out from there on.
    static std::vector<ExtrudedEdge>
    GenerateNewFaces(std::vector<SymEdge> edges, std::span<const Target> path, CapMode cap_mode);
    static std::optional<Vector3d> ExtrudeVertex(const Target& path, const Vector3d& v,
                                                 CapMode cap);
    // Moves the plane along its normal up to the point; false: it is there or beyond already.
    static bool AdjustTargetPlaneForPoint(AffineSpace::Plane& plane, const Vector3d& p);
    // Without repeated corners; a crossed one becomes two triangles.
    static std::vector<std::vector<Vector3d>> SimplifiedFaces(const ExtrudedEdge& face);
};
