#pragma once
// The clouds that show together, moved by the same way: their points' common box comes to stand
// about the set's origin, unless the files' own coordinates are to be kept. It shows nothing before
// each of its loaders has delivered a tree.

#include <map>

#include "pointcloud/V2Renderer.h"

// What a set shares with the threads of its loaders. They wait here until the set has started, and
// until their cloud's boxes are where they will stay: the tree is built from them.
class CloudPlaces {
public:
    using LoaderId = uint64_t; // of the component

    // ── Main thread ──
    void RegisterController(LoaderId loader);
    void SetStarted(std::shared_ptr<V2Renderer> renderer, bool centred);
    bool CheckReady(); // moves the clouds as soon as all boxes are known
    BoundingBox OverallTightBoundingBox() const;
    void Close(); // for good: whoever waits gets ReaderClosed

    // ── Threads of the loaders ──
    void UpdateBoundingBox(LoaderId loader, std::shared_ptr<PointCloudMetaData> data);
    void AddRootNode(std::shared_ptr<Node> root);

private:
    void WaitUntil(std::unique_lock<std::mutex>& hold, const std::function<bool()>& done);
    void Move(PointCloudMetaData& data) const;
    BoundingBox OverallTight() const;

    mutable std::mutex lock; // guards all that follows, and the boxes of the clouds
    std::condition_variable_any changed;
    std::shared_ptr<V2Renderer> renderer;                           // none: not started
    std::map<LoaderId, std::shared_ptr<PointCloudMetaData>> clouds; // none: hasn't read them yet
    bool hasMoved = false;                                          // or needn't
    Vector3d moving;
    bool closed = false;
};

class DynamicPointCloudSet : public engine::Component {
public:
    // ── Set in the template, or before it starts ──
    bool moveCenterToTransformPosition = true;
    bool showBoundingBox = false; // of all points, as lines
    uint32_t pointBudget = 1'000'000, cacheSizeInPoints = 1'000'000;
    int minNodeSize = 10; // pixels
    uint32_t nodesLoadedPerFrame = 15, nodesGOsPerFrame = 30;
    engine::Ref<MeshConfiguration> meshConfiguration;
    engine::Ref<engine::Camera> userCamera; // none: the head's

    const std::shared_ptr<CloudPlaces>& Places() const { return places; }
    const std::shared_ptr<V2Renderer>& PointRenderer() const { return pRenderer; } // none: not yet
    uint64_t GetPointCount() const { return pRenderer ? pRenderer->GetPointCount() : 0; }

    void OnStart() override;
    void OnFrame() override;
    void OnDisabled() override;

private:
    void DrawDebugInfo();

    std::shared_ptr<CloudPlaces> places = std::make_shared<CloudPlaces>();
    std::shared_ptr<V2Renderer> pRenderer;
    engine::Owned<engine::Mesh> box_mesh;
    engine::Owned<engine::Material> box_material;
};
BOOST_DESCRIBE_STRUCT(DynamicPointCloudSet, (engine::Component),
                      (moveCenterToTransformPosition, showBoundingBox, pointBudget,
                       cacheSizeInPoints, minNodeSize, nodesLoadedPerFrame, nodesGOsPerFrame,
                       meshConfiguration, userCamera))
