#pragma once
// Decides, on a thread of its own, which nodes show: first those that are large on the screen and
// near its middle, until their points reach the budget. Each pass ends with two lists for the main
// thread; the next one begins when that has done its part.

#include <array>
#include <condition_variable>
#include <optional>
#include <unordered_set>

#include "pointcloud/PriorityQueue.h"
#include "pointcloud/V2LoadingThread.h"

// Roots may come and go while others walk over them. A removed one stays in memory, since threads
// may be at its nodes.
class RootNodes { // any thread
public:
    void Add(std::shared_ptr<Node> root);
    void Remove(const std::shared_ptr<Node>& root);
    std::vector<std::shared_ptr<Node>> Copy() const;

private:
    mutable std::mutex lock; // guards both
    std::vector<std::shared_ptr<Node>> nodes, removed;
};

class V2TraversalThread {
public:
    struct Limits {
        double minNodeSize = 10;  // pixels on the screen; what isn't larger doesn't show
        uint32_t pointBudget = 0; // shown at once
        uint32_t nodesLoadedPerFrame = 0, nodesGOsPerFrame = 0; // in one pass
    };
    struct CameraData { // in the cloud's own coordinates
        engine::Vector3 cameraPosition{0}, camForward{0};
        // Of each eye: left, right, bottom, top, near, far.
        std::vector<std::array<engine::Vector4, 6>> frustums;
        float screenHeight = 0; // pixels
        float fieldOfView = 0;  // degrees
    };
    struct Pass {
        std::vector<Node*> toRender; // parents before their children
        std::vector<Node*> toDelete; // children before their parents
        uint64_t points = 0;         // shown after it
    };

    V2TraversalThread(const Limits& limits, const RootNodes& roots, V2Cache& cache,
                      V2LoadingThread& loading)
        : limits(limits), roots(roots), cache(cache), loading(loading)
    {
    }

    // ── Main thread ──
    void SetNextCameraData(const CameraData& data);
    std::optional<Pass> TakePass(); // none: not ready yet
    void PassConsumed();            // and the next one may begin
    void Begin();                   // before each Run
    void Stop();                    // any thread

    // ── Its own thread ──
    void Run();
    Pass TraverseAndBuildRenderingQueue(); // empty until it knows a camera

private:
    struct Allowance {
        uint32_t loads, objects;
    };
    void Rank(Node& node);
    bool Visit(Node& node, Allowance& left); // true: its children are next
    bool Load(Node& node, std::unique_lock<std::mutex> hold, Allowance& left);
    void DeleteNode(Node& node); // with all below it that shows

    const Limits limits;
    const RootNodes& roots;
    V2Cache& cache;
    V2LoadingThread& loading;

    std::mutex lock; // guards the next five
    std::condition_variable_any changed;
    std::optional<CameraData> next_camera;
    std::optional<Pass> finished;
    bool consumed = false;
    std::atomic<bool> running = true; // written under the lock

    // Of the pass that is being made
    CameraData camera;
    double half_height = 0, slope = 0;
    Pass pass;
    HeapPriorityQueue<double, Node*> ranked;
    std::unordered_set<Node*> visibleNodes,
        new_visible; // shown after the last pass, after this one
};

// False only if all of it lies beyond one of the planes. The far one doesn't count.
bool InsideFrustum(const BoundingBox& box, const std::array<engine::Vector4, 6>& planes);
