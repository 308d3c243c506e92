#pragma once
// A face or edge as it stands in the model: one definition in one place. It is a leaf of the
// spatial index, the handle of its piece in the renderer, and what tools ask about distances and
// rays.
//
// All answers are in model coordinates unless they say otherwise. Ask under both read locks
// (Geometry::BVHAccess).

#include <atomic>
#include <limits>
#include <memory>
#include <vector>

#include "core/AffineSubspace.h"
#include "core/BVH.h"
#include "geometry/DrawnName.h"
#include "geometry/FaceDefinition.h"
#include "geometry/GroupGeometry.h"
#include "geometry/Lazy.h"

class AbstractGeometry : public BVHNodeBase {
public:
    DrawnName drawn_name; // geometry thread

    // Set by tools, for the time of an operation.
    enum HiddenFlag : uint8_t {
        HIDDEN = 1, // in the renderer as well
        MARKED = 2, // stays in the index until its pending removals are flushed
    };
    std::atomic<uint8_t> hidden_flag = 0;

    const std::shared_ptr<GroupGeometry> group_geom;

    bool IsHidden() const
    {
        return hidden_flag & HIDDEN || group_geom->visibility == GroupGeometry::Visibility::Hidden;
    }
    bool IsMarked() const { return hidden_flag & MARKED; }

    virtual std::shared_ptr<FaceEdgeDefinition> GetFaceEdgeDefinition() const = 0;
    virtual const FaceEdgeDefinition& Definition() const = 0; // the same, without sharing it
    virtual float SqrDistanceToPoint(engine::Vector3 point) const = 0;

    // Squared distances; infinity when nothing is left. One entry of `ignore_vertices` for each
    // vertex of the definition, loop by loop: true leaves out that vertex and the edges that touch
    // it.
    using IgnoreVertices = const std::vector<bool>*;
    virtual double ClosestVertex2(const Vector3d& point,
                                  Vector3d& original_vertex, // in the definition's coordinates
                                  IgnoreVertices ignore_vertices = nullptr) const = 0;
    virtual double ClosestEdge2(const Vector3d& point, SymEdge& edge,
                                IgnoreVertices ignore_vertices = nullptr,
                                bool ignore_hidden_edges = false) const = 0;
    double ClosestVertex(const Vector3d& point, Vector3d& original_vertex) const;
    double ClosestEdge(const Vector3d& point, SymEdge& edge) const;

    // In the definition's order.
    void ForEachVertex(FaceEdgeDefinition::OnVertex callback) const;
    std::vector<Vector3d> EnumVertices() const;
    std::vector<SymEdge> EnumEdges() const;

    // To the face's plane, if the point lies over the face; otherwise infinity.
    virtual double AbsoluteDistanceToFaceIfInside(const Vector3d& point) const = 0;
    virtual Subspace GetSubspace() const = 0; // its plane or line

protected:
    explicit AbstractGeometry(std::shared_ptr<GroupGeometry> group_geom)
        : group_geom(std::move(group_geom))
    {
    }
    // From the definition to the model; identity groups answer without any transform.
    Vector3d GlobalPt(const Vector3d& v) const
    {
        return group_geom->is_identity() ? v : group_geom->matrix().MultiplyPoint(v);
    }
    engine::Vector3 FGlobalPt(const Vector3d& v) const
    {
        return static_cast<engine::Vector3>(GlobalPt(v));
    }
};

// The leaves of the geometry's index are all of this kind.
inline AbstractGeometry& AsGeometry(const BVH::Child& leaf)
{
    return leaf.As<AbstractGeometry>();
}

class FaceGeometry final : public AbstractGeometry {
public:
    const std::shared_ptr<FaceDefinition> fdef;

    FaceGeometry(std::shared_ptr<GroupGeometry> group_geom, std::shared_ptr<FaceDefinition> fdef)
        : AbstractGeometry(std::move(group_geom)), fdef(std::move(fdef))
    {
    }

    std::shared_ptr<FaceEdgeDefinition> GetFaceEdgeDefinition() const override { return fdef; }
    const FaceEdgeDefinition& Definition() const override { return *fdef; }
    AffineSpace::Plane GetLocalPlane() const; // the placed plane
    // That of a side, or the group's if it has none of its own. None: the default one.
    std::shared_ptr<SourceMaterial> ShownMaterial(bool front) const;
    Subspace GetSubspace() const override;

    // Over the face, however far from its plane. The turn of components that face the user isn't
    // undone.
    bool PointInsideFace(const Vector3d& point) const;
    bool PointInsideFace(engine::Vector3 point) const { return PointInsideFace(Vector3d(point)); }
    double AbsoluteDistanceToFaceIfInside(const Vector3d& point) const override;

    float SqrDistanceToPoint(engine::Vector3 point) const override;
    float SqrDistanceFromBorderToPoint(engine::Vector3 point) const;
    float SqrDistanceFromBorderToPoint(engine::Vector3 point, engine::Vector3& on_border) const;
    // Over the face as SqrDistanceToPoint; elsewhere how far the point would have to move along the
    // plane to come to lie over it.
    float SqrDistanceToPointFromInsideFace(engine::Vector3 point) const;
    double ClosestVertex2(const Vector3d& point, Vector3d& original_vertex,
                          IgnoreVertices ignore_vertices = nullptr) const override;
    double ClosestEdge2(const Vector3d& point, SymEdge& edge,
                        IgnoreVertices ignore_vertices = nullptr,
                        bool ignore_hidden_edges = false) const override;
    // Hidden edges too; here the closing edge of a loop comes last.
    void ForEachEdge(FaceEdgeDefinition::OnEdge callback) const;
    std::vector<Vector3d> EnumVerticesBoundary() const; // the outer loop

    // In units of `direction`, which may be behind the origin.
    bool TryIntersectPlaneWithLine(const Vector3d& origin, const Vector3d& direction,
                                   double& result) const;
    double IntersectPlaneCast(const Vector3d& origin,
                              const Vector3d& direction) const; // or infinity
    bool IntersectCast(const engine::Ray& ray, float& distance) const;
    // Which part of the segment runs over the face: 0 is seg1, 1 is seg2.
    bool TryFindSegmentPartInsideFace(const Vector3d& seg1, const Vector3d& seg2, double& enter_x,
                                      double& leave_x) const;

private:
    struct PlacedPlane {
        IdentityToken shape; // the definition's, which changes when its group is opened
        AffineSpace::Plane plane;
    };
    mutable std::shared_ptr<const PlacedPlane> _placed_plane; // atomic: several threads search
};

class EdgeGeometry final : public AbstractGeometry {
public:
    const std::shared_ptr<EdgeDefinition> edef;

    EdgeGeometry(std::shared_ptr<GroupGeometry> group_geom, std::shared_ptr<EdgeDefinition> edef)
        : AbstractGeometry(std::move(group_geom)), edef(std::move(edef))
    {
    }

    SymEdge AsEdge() const { return {GlobalPt(edef->v1), GlobalPt(edef->v2)}; }

    std::shared_ptr<FaceEdgeDefinition> GetFaceEdgeDefinition() const override { return edef; }
    const FaceEdgeDefinition& Definition() const override { return *edef; }
    Subspace GetSubspace() const override;
    float SqrDistanceToPoint(engine::Vector3 point) const override;
    double ClosestVertex2(const Vector3d& point, Vector3d& original_vertex,
                          IgnoreVertices ignore_vertices = nullptr) const override;
    double ClosestEdge2(const Vector3d& point, SymEdge& edge,
                        IgnoreVertices ignore_vertices = nullptr,
                        bool ignore_hidden_edges = false) const override;
    double AbsoluteDistanceToFaceIfInside(const Vector3d&) const override
    {
        return std::numeric_limits<double>::infinity();
    }
};
