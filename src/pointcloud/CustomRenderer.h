#pragma once
// Shows one node from a buffer on the GPU, in which kernels mark the points that are hidden. All of
// them are drawn for each camera that shows the model. Main thread.
//
// Nothing in the program makes one yet: people get meshes (ComputeBufMeshConfiguration.h).

#include "engine/gpu/Camera.h"
#include "pointcloud/MeshConfiguration.h"
#include "pointcloud/ShowInsns.h"

// For the shader "Custom/PointShader".
void DescribeSpacings(engine::Properties& block, const Spacings& spacings, const BoundingBox& box);

class CustomRenderer : public engine::Component {
public:
    struct Look {
        engine::Ref<engine::Material> material;
        float pointRadius = 0; // the width of a dot in pixels
    };

    void SetData(const NodePoints& points, const BoundingBox& box, const Look& look);
    void SetSpacings(const Spacings& of_points) { spacings = of_points; }
    bool HasData() const { return bool(cbuf.Get()); }
    engine::Bounds Box() const { return boundingBox.GetBoundsObject(); }
    void Release();

    void UpdateAllPoints(const ShowInsns& insns);
    void HidePointsInBounds(const NotAlignedBounds& box);
    std::vector<bool> ReadVisible() const; // waits for the GPU

    void OnDestroyed() override { Release(); }

private:
    void Run(const char* kernel, const std::vector<ShowInsn>& newest_first) const;
    void Draw(engine::Camera& camera) const;
    static void DrawAll(engine::Camera& camera);

    BoundingBox boundingBox; // in the cloud; the points count from its lower corner
    Spacings spacings{};
    Look look;
    engine::Owned<engine::GpuBuffer> cbuf; // none: no points
};
BOOST_DESCRIBE_STRUCT(CustomRenderer, (engine::Component), ())
