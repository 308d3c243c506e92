#pragma once
// Shows the nodes of a cloud, and hides the points that the person has cleared away. A node is a
// mesh of single points, or a buffer on the GPU if the radius is above 0. The mesh is what people
// get: the radius becomes 0 when the component starts.

#include "pointcloud/CustomRenderer.h"
#include "pointcloud/MeshConfiguration.h"
#include "pointcloud/ShowInsns.h"

class BoundingBoxComponent : public engine::Component { // on each object with a mesh
public:
    BoundingBox boundingBox;
    engine::Owned<engine::Mesh> mesh; // none: no points
    size_t num_vertices = 0, num_vertices_shown = 0;
    bool update_pending = false;
    Spacings spacings{};
};
BOOST_DESCRIBE_STRUCT(BoundingBoxComponent, (engine::Component), ())

class ComputeBufMeshConfiguration : public MeshConfiguration { // main thread
public:
    // The width of a dot in pixels. Set it before the start for meshes, after it for buffers.
    float pointRadius = 5;

    // ── What is hidden; nodes that are loaded later follow it, too ──
    void HidePointsInBounds(const NotAlignedBounds& box);
    void ShowAllPoints();
    void InvertAllPoints();
    bool PointsAreVisibleByDefault() const { return insns.PointsAreVisibleByDefault(); }

    // ── MeshConfiguration ──
    int GetMaximumPointsPerMesh() const override { return std::numeric_limits<int>::max(); }
    engine::Ref<engine::SceneObject>
    CreateDisplayObject(const std::string& name, const NodePoints& points,
                        const BoundingBox& boundingBox,
                        engine::Ref<engine::Transform> parent) override;
    void SetSpacings(engine::SceneObject& display_object, const Spacings& spacings) override;
    void RemoveDisplayObject(engine::Ref<engine::SceneObject> display_object) override;

    void OnStart() override;
    void OnFrame() override; // updates meshes, some in each frame

private:
    void LoadShaders();
    void AddMesh(engine::SceneObject& display, const NodePoints& points, const BoundingBox& box);
    void UpdatePointMeshIndices(BoundingBoxComponent& component) const;
    void UpdateEverywhere();
    void UpdateMeshesLater(const NotAlignedBounds* box); // none: all of them

    engine::Owned<engine::Material> material;
    ShowInsns insns;
    std::vector<engine::Ref<BoundingBoxComponent>> pending;
};
BOOST_DESCRIBE_STRUCT(ComputeBufMeshConfiguration, (MeshConfiguration), (pointRadius))
