#pragma once
// Streams clouds into the picture. Each frame it tells the traversal where the camera is, takes the
// pass that is ready, and makes and removes the objects that show nodes. Its two threads share it
// with the set that made it, and so outlive that one if they must.

#include "core/BkgndThread.h"
#include "engine/gpu/Camera.h"
#include "pointcloud/MeshConfiguration.h"
#include "pointcloud/V2TraversalThread.h"

class V2Renderer : public std::enable_shared_from_this<V2Renderer> {
public:
    struct Settings {
        V2TraversalThread::Limits limits;
        uint32_t cacheSizeInPoints = 0;
        engine::Ref<engine::Camera> camera; // whose view decides what is finest
        engine::Ref<MeshConfiguration> config;
        engine::Ref<engine::Transform> parent; // of all that it makes
    };
    static std::shared_ptr<V2Renderer> Create(const Settings& settings); // and starts it

    // ── Any thread ──
    void AddRootNode(std::shared_ptr<Node> root) { roots.Add(std::move(root)); }
    int GetRootNodeCount() const { return int(roots.Copy().size()); }

    // ── Main thread ──
    void Update();
    void RemoveRootNode(const std::shared_ptr<Node>& root);
    uint64_t GetPointCount() const { return renderingpointcount; } // after the last pass
    const V2Cache& Cache() const { return cache; }
    bool IsRunning() const { return !paused; }
    void Pause();
    void Continue(); // as soon as the threads have come to their end
    void Hide();
    void Display();
    void ShutDown(); // for good; waits for nobody

private:
    explicit V2Renderer(const Settings& settings);
    void StartThreads();
    V2TraversalThread::CameraData ViewFromCloud() const;
    void Show(const V2TraversalThread::Pass& pass);
    void PutIntoCache(Node& node, std::unique_lock<std::mutex> hold);
    void RemoveDisplayObjects(Node& node);    // under its lock
    void CountPoints(Node& node, bool shows); // under its lock
    void UpdateSpacings();
    void ForEachShown(const std::function<void(Node&)>& see); // under its lock

    const Settings settings;
    RootNodes roots;
    V2Cache cache;
    V2LoadingThread loadingThread;
    V2TraversalThread traversalThread;
    BkgndThread::Handle loading, traversal;
    bool paused = false, continues = false;
    uint64_t renderingpointcount = 0;
    std::unordered_set<Node*> other_spacings; // since more or fewer points show there or below
};
