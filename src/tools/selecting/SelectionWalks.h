#pragma once
// Walks from face to face and from edge to edge through the opened group, where corners and edges
// are shared exactly. They add to the caller's sets, so several walks can share what they have
// seen.
//
// Points are in the model's coordinates.

#include "core/FunctionRef.h"
#include "core/OrderedSet.h"
#include "geometry/Geometry.h"
#include "geometry/SymEdge.h"
#include "tools/snapping/Picks.h"

struct SelectionWalks {
    using Face = std::shared_ptr<FaceDefinition>;
    using FaceSet = OrderedSet<Face>;
    using EdgeSet = OrderedSet<SymEdge>;

    // ── Any thread that holds the access, or for the first one a read lock ──

    static void SelectAdjacentEdges(const FaceDefinition& face, EdgeSet& new_edges);
    // What has this edge as a side; whatever is new in the set also goes to `pending_faces`.
    static void SelectAdjacentFaces(const Geometry::BVHAccess& access, const SymEdge& edge,
                                    FaceSet& new_faces, std::vector<Face>& pending_faces);
    // Runs on from the edge's second end as long as exactly one other edge continues. The edge
    // itself is added only if the walk comes back to it. It ends where `goes_on` says no.
    static void SelectLineExtension(
        const Geometry::BVHAccess& access, const SymEdge& edge_start, EdgeSet& new_edges,
        bool ignore_hidden_edges, FunctionRef<bool()> goes_on = [] { return true; });
    // All that hangs together with these corners, each once.
    static FaceEdgeList FindAllEdgesAndFaces(
        const Geometry::BVHAccess& access, std::vector<Vector3d> initial_vertices,
        FunctionRef<bool()> goes_on = [] { return true; });

    // Shows each further face of the surfaces that these faces belong to: soft edges with exactly
    // two faces lead on. `consistent_orientation`: only to faces that look to the same side.
    // Without a group: the opened one.
    static void PickWholeSurface(
        const Geometry::BVHAccess& access, const std::vector<Face>& initial_faces,
        const std::shared_ptr<GroupGeometry>& opt_look_in_group, bool consistent_orientation,
        FunctionRef<void(const Face&)> add_face, FunctionRef<bool()> goes_on = [] { return true; });

    // Those to reverse, so that all faces connected through edges look to the same side as this
    // one.
    static std::vector<Face> SwapFacesOrientation(const Geometry::BVHAccess& access,
                                                  const Face& start);

    // ── Main thread ──

    // Selects what is next to the picks, or, `recursive`, all that hangs together with them; as
    // soon as it is found (SelectionGrowth).
    static void SelectAdjacents(const std::vector<Picks::Pick>& starts, bool recursive);

    // ── Main thread; they wait for the access ──

    // As above, under an access of its own.
    static void PickWholeSurface(const std::vector<Face>& initial_faces,
                                 const std::shared_ptr<GroupGeometry>& opt_look_in_group,
                                 bool consistent_orientation,
                                 FunctionRef<void(const Face&)> add_face);
};
