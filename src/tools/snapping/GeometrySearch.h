#pragma once
// Finds what lies next to a point in the model: a corner, an edge, a face, the place where two of
// them meet, or the frame of a group. Runs on a background thread; what it answers owns copies of
// all that is needed to follow the hand until the next answer.

#include <memory>
#include <optional>
#include <string>
#include <unordered_map>
#include <vector>

#include "geometry/AbstractGeometry.h"
#include "geometry/Geometry.h"
#include "tools/framework/ToolBase.h"
#include "tools/snapping/SnapCodes.h"

struct SearchFor {
    Vector3d position;      // in the model, like all points here unless they say otherwise
    double snap_factor = 1; // the radii are 0.05, 1/30 and 1/45 of it
    int ignore = 0;         // SnapCodes
    std::shared_ptr<const IgnoreVertexTable> ignored_vertices;

    float VertexRadius() const { return float(0.05 * snap_factor); }
    float EdgeRadius() const { return float(snap_factor / 30); }
    float FaceRadius() const { return float(snap_factor / 45); }
};

struct Found {
    enum class Kind { Vertex, Edge, Face, Intersection, GroupFrame };
    Kind kind = Kind::Vertex;

    // Where it is placed.
    std::shared_ptr<GroupGeometry> group; // none for intersections
    bool in_opened_group = false;
    bool is_identity = true;
    Matrix4x4d to_definition = Matrix4x4d::identity;
    AbstractGeometryList geometries; // the faces and edges that meet there

    Vector3d vertex;             // of a vertex, in its definition
    Vector3d placed_vertex;      // the same in the model
    SymEdge edge;                // of an edge
    bool snap_to_middle = false; // of the edge or the face

    std::shared_ptr<FaceGeometry> face;
    AffineSpace::Plane definition_plane, plane;
    Vector3d center;

    Subspace subspace;    // of an intersection: a point or a line
    Vector3d frame_point; // the nearest on a group's frame
};

// None: nothing is near enough. Hold both read locks.
std::optional<Found> SearchGeometry(const Geometry::BVHAccess& access, const SearchFor& wanted);

// The faces and edges of that placed group that contain the edge.
AbstractGeometryList GeometriesAtEdge(const Geometry::BVHAccess& access, const SymEdge& edge,
                                      const GroupGeometry& in_group);
