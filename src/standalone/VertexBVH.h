#pragma once
// What meets where, while an edit runs: which faces and edges use a point, whether two points are
// joined, which corners lie inside a face. The index belongs to one content edit, which keeps it in
// step with all that the edit adds and removes.
//
// Two tolerances, on purpose. Points are one vertex when one lies in the other's single-precision
// box, 1e-5 m to each side. Edges are the same when their ends are nearer than that in double
// precision. Points are in the edited definition's coordinates, in metres.
//
// For the thread that runs the edit.

#include <memory>
#include <span>
#include <unordered_map>
#include <vector>

#include "core/BVH.h"
#include "geometry/Tolerance.h"
#include "standalone/DefinitionRefs.h"

// One vertex, with the faces and edges that use it. Compare vertices by their address: it stays
// theirs until nothing uses them any more.
class BVHVertex : public BVHNodeBase {
public:
    explicit BVHVertex(const Vector3d& point);

    // The exact place of one of the corners that meet here. What shall end here takes it.
    Vector3d Position() const;
    bool Holds(const Vector3d& point) const { return bbox().Contains(engine::Vector3(point)); }

    // Up to four entries a face whose loops pass here twice stands here twice; beyond, once.
    void Add(const FaceEdgeRef& fedef);
    bool RemoveAndNowEmpty(const FaceEdgeRef& fedef);                 // one occurrence
    std::span<const FaceEdgeRef> GetFedefs() const { return fedefs; } // until the vertex changes
    std::vector<FaceEdgeRef> GetFedefsArrayCopy() const { return fedefs; }

private:
    friend class VertexBVH;
    void CornerIsHere(const Vector3d& point);
    void CornerWentAway(const Vector3d& point);

    std::vector<FaceEdgeRef> fedefs;
    // Of each entry in `fedefs`; none while there are few, as nearly everywhere.
    std::unique_ptr<std::unordered_map<const FaceEdgeDefinition*, size_t>> places;
    mutable Vector3d position;
    mutable bool position_may_be_gone = false; // its corner was removed
    uint64_t number = 0;                       // in the order of making
    Vector3d cell_point;                       // by which the index keeps it
};

class VertexBVH : private BVH {
public:
    static constexpr double E2 = POINT_EPSILON2; // m²

    VertexBVH() = default;
    ~VertexBVH();
    // As BVH does; the leaves are BVHVertex.
    void LocateSelect(BVH::SelectNode locator) const;

    // ── Vertices ──

    BVHVertex* TryGetVertex(const Vector3d& point) const; // null: none holds it
    BVHVertex& operator[](const Vector3d& point) const;   // std::out_of_range: none holds it
    bool Contains(const Vector3d& point) const { return TryGetVertex(point); }
    BVHVertex& AddVertex(const Vector3d& point); // the one that holds it, or a new one
    std::vector<Vector3d> EnumAllVertices() const;

    void AddFedef(const FaceEdgeRef& fedef);
    void RemoveFedef(const FaceEdgeRef& fedef); // nothing happens when it isn't there

    // ── Around a vertex or an edge ──

    // Whether a face or an edge joins the two. `edef`: that one, if it is a free-standing edge.
    bool EdgeExistsAlready(const Vector3d& v1, const Vector3d& v2) const;
    bool EdgeExistsAlready(const Vector3d& v1, const Vector3d& v2, EdgeRef& edef) const;

    static bool AlmostSameEdge(const SymEdge& e1, const SymEdge& e2);
    static bool AlmostSameEdge(const SymEdge& e1, const SymEdge& e2, bool& reversed);

    // T as for AsKind. A face whose loops pass twice through the vertex may come twice.
    template <class T>
    std::vector<std::shared_ptr<T>> GetFedefsAroundVertex(const Vector3d& v) const;
    // Each once. Only those at the vertex of `s1` are asked.
    template <class T>
    std::vector<std::shared_ptr<T>> GetFedefsAroundEdge(const Vector3d& s1,
                                                        const Vector3d& s2) const;
    template <class T>
    struct Oriented {
        std::shared_ptr<T> fedef;
        bool reversed; // its edge runs from s2 to s1
    };
    template <class T>
    std::vector<Oriented<T>> GetFedefsAroundEdgeOrientation(const Vector3d& s1,
                                                            const Vector3d& s2) const;

    // The far ends of all edges that leave the vertex; the same one comes once for each face.
    std::vector<Vector3d> EnumOtherPointsOfEdgesFromVertex(const Vector3d& v) const;
    static std::vector<Vector3d> EnumOtherPointsOfEdgesFromVertex(const BVHVertex& vertex);

    // ── Inside a face ──

    // -2: off its plane; -1: outside; 0: on its boundary; 1: inside
    static int MeasureInsideness(const Vector3d& v, const FaceDefinition& fdef);
    static bool PointStrictlyInsideFace(const Vector3d& v, const FaceDefinition& fdef)
    {
        return MeasureInsideness(v, fdef) > 0;
    }
    struct PointInside {
        BVHVertex* vertex;
        bool strictly; // not on the boundary
    };
    std::vector<PointInside> EnumPointsInsideFace(const FaceDefinition& fdef) const;

private:
    // Points are found by the cell in which they lie; the tree is only for boxes, and built when
    // the first one is asked for.
    struct Cell {
        int64_t x, y, z;
        bool operator==(const Cell&) const = default;
    };
    struct CellHash {
        size_t operator()(const Cell& cell) const;
    };
    static Cell CellOf(const Vector3d& point);
    void Remove(BVHVertex& vertex);

    std::unordered_map<Cell, std::vector<std::shared_ptr<BVHVertex>>, CellHash> cells;
    uint64_t vertices_made = 0;
    mutable bool has_tree = false;
};
