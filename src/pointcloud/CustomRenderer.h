#pragma once
// Shows one node from a buffer on the GPU, in which kernels mark the points that are hidden. All of
// them are drawn for each camera that shows the model. Main thread.

#include "engine/gpu/Camera.h"
#include "pointcloud/Node.h"
#include "pointcloud/ShowInsns.h"

class CustomRenderer : public engine::Component {
public:
    struct Look {
        engine::Ref<engine::Material> material;
        float pointRadius = 0; // the width of a dot in pixels
    };

    void SetData(const NodePoints& points, const BoundingBox& box, const Look& look);
    bool HasData() const { return bool(cbuf.Get()); }
    const engine::Bounds& Box() const { return bounds; }
    void Release();

    void UpdateAllPoints(const ShowInsns& insns);
    void HidePointsInBounds(const NotAlignedBounds& box);
    std::vector<bool> ReadVisible() const; // waits for the GPU

    void OnDestroyed() override { Release(); }

private:
    void Run(const char* kernel, const std::vector<ShowInsn>& newest_first) const;
    void Draw(engine::Camera& camera) const;
    static void DrawAll(engine::Camera& camera);

    engine::Bounds bounds; // in the cloud; the points count from its lower corner
    Look look;
    engine::Owned<engine::GpuBuffer> cbuf; // none: no points
};
BOOST_DESCRIBE_STRUCT(CustomRenderer, (engine::Component), ())
