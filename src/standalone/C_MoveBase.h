#pragma once
// Faces of which some corners move while others stay. A face that stays flat and simple stays one
// face; any other one is folded along its triangles, and those that stay in one plane become one
// face again.

#include "core/TriangulatorTess.h"
#include "standalone/C_Base.h"

class C_MoveBase : public C_Base {
public:
    // Which vertices move, and where to.
    class VertexMoves {
    public:
        void Add(const Vector3d& pt, const Vector3d& target); // replaces an earlier target
        bool VertexDoesMove(const Vector3d& v) const
        {
            return targets.contains(vertices.TryGetVertex(v));
        }
        Vector3d TargetOf(const Vector3d& v) const; // where it stands afterwards, moved or not
        std::vector<Vector3d> Points() const;       // those that move, before they do

    private:
        VertexBVH vertices;
        OrderedMap<const BVHVertex*, Vector3d> targets;
    };

    // ── Validity, seen along the unit normal of their plane ──

    using Polygon = std::span<const LoopVertex>;
    static bool CheckSimplePolygon(Polygon loop, const Vector3d& normal)
    {
        return CheckDisjointSimplePolygons({loop}, normal);
    }
    // No loop touches or crosses itself or another one, nearer than 1e-5 m.
    static bool CheckDisjointSimplePolygons(const std::vector<Polygon>& loops,
                                            const Vector3d& normal);

protected:
    using C_Base::C_Base;

    // None: the moved corners don't make one valid face.
    static FaceRef TryToMoveVerticesIntoValidNewFace(const FaceDefinition& fdef,
                                                     const VertexMoves& vertex_moves);
    // What becomes of a face that the caller has removed. One that can't be folded leaves its
    // edges.
    void MoveVerticesOnFaceAndAdd(ContentEdit& cedit, const FaceDefinition& face_def,
                                  const VertexMoves& vertex_moves);

private:
    std::vector<FaceRef> Fold(const FaceDefinition& face_def, const VertexMoves& vertex_moves);

    TriangulatorTess triangulator;
};
