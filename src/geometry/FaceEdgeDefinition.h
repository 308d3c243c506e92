#pragma once
// What faces and free-standing edges of a definition have in common. Both lie in their definition's
// own coordinates, in metres, and are shared by all places where the definition is placed.
//
// Read them under the geometry's read lock: opening a group moves its faces and edges in place.

#include <cstdint>
#include <memory>
#include <span>
#include <vector>

#include "core/FunctionRef.h"
#include "core/Matrix4x4d.h"
#include "core/NotAlignedBounds.h"
#include "geometry/SymEdge.h"

class FaceDefinition;
class EdgeDefinition;

class FaceEdgeDefinition {
public:
    int entity_id = 0; // the desktop's; 0: of no entity, -1: not yet in the model

    virtual ~FaceEdgeDefinition() = default;
    FaceEdgeDefinition(const FaceEdgeDefinition&) = delete;
    FaceEdgeDefinition& operator=(const FaceEdgeDefinition&) = delete;

    const FaceDefinition* IfFace() const; // null for an edge
    const EdgeDefinition* IfEdge() const; // null for a face

    // Vertices loop by loop, the outer one first. Edges the same, but each loop begins with its
    // closing edge (last vertex to first); callers keep the first match.
    std::vector<Vector3d> EnumVertices() const;
    std::vector<SymEdge> EnumEdges() const;
    using OnVertex = FunctionRef<void(const Vector3d&)>;
    using OnEdge = FunctionRef<void(const SymEdge&)>;
    virtual void ForEachVertex(OnVertex callback) const = 0;
    virtual void ForEachEdge(OnEdge callback, bool ignore_hidden_edges) const = 0;
    // Calls on_vertex once for each vertex, and on_edge(v1, its value, v2, its value) for each
    // edge; here the closing edge comes last. For work on vertices that is too dear to do twice.
    template <class OnVertexValue, class OnEdgeValues>
    void ForEachVertexAndEdge(OnVertexValue&& on_vertex, OnEdgeValues&& on_edge) const;

    virtual bool ContainsVertex(const Vector3d& vertex) const = 0; // exactly
    virtual bool ContainsVertex(const BBox& bbox) const = 0;
    virtual bool ContainsEdge(const SymEdge& edge) const = 0;       // exactly, in either direction
    virtual bool ContainsApproxEdge(const SymEdge& edge) const = 0; // ends within 1e-5 m
    // The edge is a piece of one of these edges, within 1e-5 m.
    virtual bool ContainsApproxExtensionOfEdge(const SymEdge& edge) const = 0;
    virtual bool EdgeIsPartOfCurve(const SymEdge& edge) const = 0;

    virtual void AddBounds(BoundsBuilder& builder) const = 0;
    virtual void AddBounds(Vector3d& min, Vector3d& max) const = 0;
    virtual BBox GetBBox() const = 0;

    // Geometry thread. `reverse`: the transform mirrors.
    virtual void TransformFaceEdge(const Matrix4x4d& transform, const Matrix4x4d& inverse,
                                   bool reverse) = 0;

protected:
    FaceEdgeDefinition(int entity_id, bool is_face) : entity_id(entity_id), is_face(is_face) {}
    using OnChain = FunctionRef<void(std::span<const Vector3d> points, bool closed)>;
    virtual void ForEachChain(OnChain callback) const = 0;

private:
    const bool is_face;
};

using FaceEdgeList = std::vector<std::shared_ptr<FaceEdgeDefinition>>;

template <class OnVertexValue, class OnEdgeValues>
void FaceEdgeDefinition::ForEachVertexAndEdge(OnVertexValue&& on_vertex,
                                              OnEdgeValues&& on_edge) const
{
    ForEachChain([&](std::span<const Vector3d> points, bool closed) {
        if (points.empty())
            return;
        const auto first = on_vertex(points[0]);
        auto previous = first;
        for (size_t j = 1; j < points.size(); j++) {
            auto value = on_vertex(points[j]);
            on_edge(points[j - 1], previous, points[j], value);
            previous = std::move(value);
        }
        if (closed)
            on_edge(points.back(), previous, points[0], first);
    });
}
