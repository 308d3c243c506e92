#pragma once
// A planar face with holes, as its definition holds it: loops of corners with flags for each edge
// and normals for each corner, materials and texture mapping for both sides.

#include <array>
#include <optional>
#include <string>

#include "core/AffineSubspace.h"
#include "core/IdentityToken.h"
#include "geometry/EdgeDefinition.h"
#include "geometry/FaceEdgeDefinition.h"
#include "geometry/SharedArray.h"

class SourceMaterial;

// Texture mapping of one side: (u, v, q) = uv[0] + x·uv[1] + y·uv[2] + z·uv[3] for a point of the
// definition. An infinite uv[0] stands for the default position, which the renderer works out.
using FaceUV = std::array<engine::Vector3, 4>;

class FaceDefinition final : public FaceEdgeDefinition {
public:
    // Edge i runs from corner i to the next one. Copies have their arrays in common.
    class Loop {
    public:
        enum EdgeFlag : uint16_t {
            EDGE_NOT_DRAWN = 1,  // hidden or soft
            EDGE_SMOOTH = 2,     // normals are shared across it
            EDGE_CURVE = 4,      // part of an arc, circle or polyline
            EDGE_NO_PROFILE = 8, // not drawn as an outline either
        };
        static constexpr int EDGE_COLOR_SHIFT = 8; // the high byte is its EdgeColor; 0: the group's

        Loop() = default;
        // Without flags they are all 0, without normals no corner has one. Otherwise there must be
        // one for each vertex: std::invalid_argument.
        explicit Loop(std::span<const Vector3d> vertices,
                      std::span<const uint16_t> edges_hidden = {},
                      std::span<const uint32_t> normals = {});
        static Loop LoopWithUpdatedHiddenFlags(const Loop& source,
                                               std::span<const uint16_t> new_hidden_flags);

        int Length() const { return static_cast<int>(_vertices.size()); }
        const Vector3d& operator[](size_t i) const { return _vertices[i]; }
        std::span<const Vector3d> Vertices() const { return _vertices.All(); }
        const Vector3d* begin() const { return _vertices.begin(); }
        const Vector3d* end() const { return _vertices.end(); }

        int EdgeFlags(size_t i) const { return _edges_hidden ? _edges_hidden[i] : 0; }
        bool EdgeHidden(size_t i) const { return EdgeFlags(i) & EDGE_NOT_DRAWN; }
        bool EdgeSmooth(size_t i) const { return EdgeFlags(i) & EDGE_SMOOTH; }
        bool EdgePartOfCurve(size_t i) const { return EdgeFlags(i) & EDGE_CURVE; }
        bool EdgeNoProfile(size_t i) const { return EdgeFlags(i) & EDGE_NO_PROFILE; }
        // 0: drawn; 1: not drawn, but may be an outline; 9: neither
        int EdgeDrawnAndProfileFlags(size_t i) const
        {
            return EdgeFlags(i) & (EDGE_NOT_DRAWN | EDGE_NO_PROFILE);
        }
        int EdgeMaterialColorIndex(size_t i) const { return EdgeFlags(i) >> EDGE_COLOR_SHIFT; }
        static void FlagsRemoveBits(uint16_t& flag, int remove)
        {
            flag = static_cast<uint16_t>(flag & ~remove);
        }
        std::vector<uint16_t> EdgeFlagsCopy() const; // all 0 when there are none
        bool HasCustomEdgeFlags() const { return static_cast<bool>(_edges_hidden); }

        bool HasCustomNormals() const { return static_cast<bool>(_normals); }
        uint32_t PackedNormal(size_t i) const { return _normals[i]; } // 0: none
        std::optional<engine::Vector3> CustomNormal(size_t i) const;
        // A direction in 32 bits; never 0, whatever the direction.
        static uint32_t PackNormal(engine::Vector3 normal);
        static engine::Vector3 NonZeroUnpackNormal(uint32_t packed_normal);
        // Imported meshes bring normals that are packed already, but without their mark.
        static uint32_t ImportPackedNormalFromRhino(uint32_t packed_normal)
        {
            return packed_normal | 1u << NORMAL_TAG_SHIFT;
        }

        // In the order of edges: the closing one first.
        void ForEachEdge(OnEdge callback, bool ignore_hidden_edges) const;
        std::vector<SymEdge> EnumEdges() const;
        bool IsFlatAngle(size_t i) const; // the loop runs straight on at this corner

        // `reverse` turns the loop round, as a mirroring transform must; each flag stays with its
        // edge and each normal with its corner.
        static Loop TemporaryTransformedLoop(const Loop& loop, const Matrix4x4d& transform,
                                             bool fix_normals, bool reverse);

    private:
        static constexpr int NORMAL_PU_MASK = 0x7FFF;
        static constexpr int NORMAL_ZSIGN_SHIFT = 15;
        static constexpr int NORMAL_TAG_SHIFT = 16;
        static constexpr int NORMAL_PV_MASK_SHIFT = 17;
        static constexpr int _pdiff = 16384;
        static constexpr int _abs_total = 16380;

        SharedArray<Vector3d> _vertices;
        SharedArray<uint16_t> _edges_hidden;
        SharedArray<uint32_t> _normals;
    };

    // The triangles of an imported face; they replace its loops for drawing and inside tests.
    struct CustomMesh {
        std::vector<engine::Vector3> points;
        std::vector<int> triangles; // corners from 1; negative: the edge to the next isn't drawn
    };

    struct VertexTriplet {
        Vector3d v1, v2, v3; // v2 is the corner
    };

    uint8_t hs_face_zshift = 0; // depth offset in the renderer; 0: the placed group's
    Loop loop;
    std::vector<Loop> holes;
    AffineSpace::Plane plane;         // n·p + d = 0, the normal on the front side
    engine::Vector3 ortho_x, ortho_y; // the face's own 2D frame
    // None: the side has no mapping. Both may be the same array.
    std::shared_ptr<const FaceUV> uv1, uv2;
    std::shared_ptr<SourceMaterial> mat1, mat2; // front and back; never none in a model
    std::unique_ptr<CustomMesh> custom_mesh;
    // Renewed whenever the corners move in place: whoever caches what it made of them asks for it.
    IdentityToken shape = IdentityToken::New();

    FaceDefinition(int entity_id, Loop loop, std::vector<Loop> holes, AffineSpace::Plane plane,
                   std::shared_ptr<SourceMaterial> mat1, std::shared_ptr<SourceMaterial> mat2);

    const std::shared_ptr<SourceMaterial>& GetSourceMaterial(bool front_side) const
    {
        return front_side ? mat1 : mat2;
    }

    // ── The face's own plane ──

    engine::Vector2 ReduceOnPlane(engine::Vector3 point) const
    {
        return {glm::dot(point, ortho_x), glm::dot(point, ortho_y)};
    }
    std::vector<engine::Vector2> ReduceOnPlane(const Loop& points) const;
    engine::Vector3 UnreduceFromPlane(engine::Vector2 point) const;
    std::vector<engine::Vector3> UnreduceFromPlane(std::span<const engine::Vector2> points) const;
    void ComputeOrthoXY(); // after a change of the plane or the outer loop

    // ── Transforms ──

    // A copy without id, texture mapping and mesh, for previews.
    static std::shared_ptr<FaceDefinition>
    TemporaryTransformedFace(const FaceDefinition& fdef, const Matrix4x4d& transform, bool reverse);
    void TransformFaceEdge(const Matrix4x4d& transform, const Matrix4x4d& inverse,
                           bool reverse) override;
    // The default position, which an infinite one stands for, in numbers.
    static FaceUV WithPosition(FaceUV uv);
    // Keeps the texture where it is on a face that moves.
    static std::shared_ptr<const FaceUV> TransformUV(const std::shared_ptr<const FaceUV>& uv,
                                                     const Matrix4x4d& tr_inverse);

    // ── Vertices and edges ──

    void ForEachVertex(OnVertex callback) const override;
    void ForEachEdge(OnEdge callback, bool ignore_hidden_edges) const override;
    using FaceEdgeDefinition::EnumEdges;
    std::vector<SymEdge> EnumEdges(bool ignore_hidden_edges) const;
    std::vector<SymEdge> EnumHiddenEdges() const;
    std::vector<SymEdge> EnumNonHiddenEdges() const { return EnumEdges(true); }
    std::vector<VertexTriplet> EnumBiDirVertexTriplets() const; // each corner in both directions

    bool ContainsVertex(const Vector3d& vertex) const override;
    bool ContainsVertex(const BBox& bbox) const override;
    // 1: an edge runs from v1 to v2; -1: from v2 to v1; 0: neither
    int ContainsEdgeOrientation(const SymEdge& edge) const;
    bool ContainsEdge(const SymEdge& edge) const override { return ContainsEdgeOrientation(edge); }
    bool ContainsApproxEdge(const SymEdge& edge) const override;
    bool ContainsApproxExtensionOfEdge(const SymEdge& edge) const override;
    bool EdgeIsPartOfCurve(const SymEdge& edge) const override;
    bool EdgeIsSmooth(const SymEdge& edge) const;
    bool AnyEdgeIsHidden() const;
    bool ContainsHiddenEdge(const std::optional<SymEdge>& edge) const; // none: any
    int ContainsHiddenEdgeOrientation(const SymEdge& edge) const;

    // ── Shape ──

    // Whether the point lies over the face, however far from its plane.
    bool PointInsideFace(engine::Vector3 point) const;
    bool PointInsideFace(const Vector3d& point) const
    {
        return PointInsideFace(static_cast<engine::Vector3>(point));
    }
    bool PointInsidePolygon(engine::Vector3 point, const Loop& loop) const; // any loop
    bool PointInsideCustomMesh(engine::Vector3 point) const;
    Vector3d Center() const;           // mean of the outer corners
    bool IsSemiregularPolygon() const; // all corners equally far from the centre
    double FaceArea() const;           // m²
    static double LoopLocalArea(const Loop& loop, const Vector3d& ox, const Vector3d& oy);

    void AddBounds(BoundsBuilder& builder) const override;
    void AddBounds(Vector3d& min, Vector3d& max) const override;
    BBox GetBBox() const override;

    // The outer loop, then the holes. The callback may return false to stop.
    template <class F>
    void ForEachLoop(F&& callback) const
    {
        if constexpr (std::is_same_v<std::invoke_result_t<F&, const Loop&>, bool>) {
            if (!callback(loop))
                return;
            for (auto& hole : holes)
                if (!callback(hole))
                    return;
        } else {
            callback(loop);
            for (auto& hole : holes)
                callback(hole);
        }
    }

private:
    void ForEachChain(OnChain callback) const override;
};
