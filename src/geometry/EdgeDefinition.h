#pragma once
// An edge that bounds no face. Hidden ones don't exist: the desktop's are left out.

#include "geometry/EdgeColor.h"
#include "geometry/FaceEdgeDefinition.h"

class EdgeDefinition : public FaceEdgeDefinition {
public:
    Vector3d v1, v2;

    EdgeDefinition(int entity_id, const Vector3d& v1, const Vector3d& v2)
        : FaceEdgeDefinition(entity_id, false), v1(v1), v2(v2)
    {
    }
    SymEdge AsEdge() const { return {v1, v2}; }
    // Its slot in the renderer's table of edge colours; 0: the placed group's own colour.
    virtual uint8_t GetEdgeMaterialIndex() const { return 0; }

    void ForEachVertex(OnVertex callback) const override;
    void ForEachEdge(OnEdge callback, bool ignore_hidden_edges) const override;
    bool ContainsVertex(const Vector3d& vertex) const override;
    bool ContainsVertex(const BBox& bbox) const override;
    bool ContainsEdge(const SymEdge& edge) const override { return AsEdge() == edge; }
    bool ContainsApproxEdge(const SymEdge& edge) const override;
    bool ContainsApproxExtensionOfEdge(const SymEdge& edge) const override;
    bool EdgeIsPartOfCurve(const SymEdge&) const override { return false; }
    void AddBounds(BoundsBuilder& builder) const override;
    void AddBounds(Vector3d& min, Vector3d& max) const override;
    BBox GetBBox() const override { return AsEdge().GetBBox(); }
    void TransformFaceEdge(const Matrix4x4d& transform, const Matrix4x4d& inverse,
                           bool reverse) override;

private:
    void ForEachChain(OnChain callback) const override;
};

// An edge of a curve, or one with a colour or dash pattern of its own.
class EdgeExtraDefinition final : public EdgeDefinition {
public:
    bool is_part_of_curve;
    uint8_t edge_mat_index; // an EdgeColor

    EdgeExtraDefinition(int entity_id, const Vector3d& v1, const Vector3d& v2,
                        bool is_part_of_curve, uint8_t edge_mat_index)
        : EdgeDefinition(entity_id, v1, v2), is_part_of_curve(is_part_of_curve),
          edge_mat_index(edge_mat_index)
    {
    }
    uint8_t GetEdgeMaterialIndex() const override { return edge_mat_index; }
    bool EdgeIsPartOfCurve(const SymEdge&) const override { return is_part_of_curve; }
};
