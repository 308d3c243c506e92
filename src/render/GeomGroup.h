#pragma once
// Turns the faces and edges of one placed group into leaves of the geometry, and streams them into
// the big meshes: triangulated, placed, with their visible edges and texture coordinates. Lives for
// one pass over the group, on the geometry thread.

#include "geometry/AbstractGeometry.h"
#include "geometry/Geometry.h"
#include "geometry/IModelFeed.h"
#include "render/ModelFeed.h"

class GeomGroup final : public IGroupFeed {
public:
    GeomGroup(ModelFeed& feed, std::shared_ptr<GroupGeometry> ggeom);

    void MakeGeometries(AbstractGeometryList& rendered, const FaceEdgeList& definitions,
                        size_t start) override;
    bool FillFaceMesh(FaceGeometry& face_geom) override;

private:
    ModelFeed& feed;
    BigMeshes& large_sketch;
    const std::shared_ptr<GroupGeometry> ggeom;
    const std::shared_ptr<Geometry> geometry; // none in tests
    const Matrix4x4d placement;
    const engine::Matrix4x4 transform; // the same
    const glm::mat3 normal_transform;
    const bool reversed; // placed mirrored
    const bool uses_alt; // shown in the alternate look
    const unsigned face_flags;
    std::optional<engine::Matrix4x4> inverse_for_uvq;
    std::optional<EdgeColor> edge_color; // of the group's material

    struct SideMaterials {
        const SourceMaterial* source;
        std::shared_ptr<HSMaterial> front, back;
    };
    std::vector<SideMaterials> materials; // those met so far

    struct Shape {                               // where a face's triangles come from
        std::span<const engine::Vector3> points; // in the definition
        std::span<const int> triangulation;
        std::span<const int> v_map;  // empty: an imported mesh, which has no loops to map
        bool standard_edges = false; // all sides of a triangle or quad, in black
    };
    std::array<engine::Vector3, 4> few_points; // Shape::points of a triangle or quad
    std::vector<int> custom_triangulation;
    std::vector<engine::Vector3> placed_points, normals;
    std::vector<VisibleEdge> visible_edges;

    std::shared_ptr<AbstractGeometry> AddEdge(const std::shared_ptr<EdgeDefinition>& edge);
    std::optional<Shape> ChooseShape(const FaceDefinition& face);
    std::optional<Shape> CustomShape(const FaceDefinition::CustomMesh& mesh);
    bool PlacePoints(const FaceDefinition& face, const Shape& shape); // false: one isn't finite
    void EnumVisibleEdges(const FaceDefinition& face, const Shape& shape);
    bool ComputeCustomNormals(const FaceDefinition& face, const Shape& shape,
                              engine::Vector3 normal);
    const SideMaterials& MaterialsOf(const SourceMaterial& source);
    EdgeColor EdgeColorInGroup(int color_index);
    std::optional<engine::Matrix4x4> MakeUVQMatrix(const FaceDefinition& face, bool on_front);
    engine::Vector3 Place(const Vector3d& p) const
    {
        return engine::Vector3(placement.MultiplyVector(p) +
                               Vector3d{placement.m03, placement.m13, placement.m23});
    }
};
