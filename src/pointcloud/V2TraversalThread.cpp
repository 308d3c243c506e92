#include "pointcloud/V2TraversalThread.h"

#include <algorithm>
#include <cmath>
#include <ranges>

#include "engine/frame/Frame.h"

using namespace engine;

// ── Roots ──

void RootNodes::Add(std::shared_ptr<Node> root)
{
    std::lock_guard hold(lock);
    nodes.push_back(std::move(root));
}

void RootNodes::Remove(const std::shared_ptr<Node>& root)
{
    std::lock_guard hold(lock);
    if (std::erase(nodes, root) > 0)
        removed.push_back(root);
}

std::vector<std::shared_ptr<Node>> RootNodes::Copy() const
{
    std::lock_guard hold(lock);
    return nodes;
}

// ── Between the threads ──

void V2TraversalThread::SetNextCameraData(const CameraData& data)
{
    std::lock_guard hold(lock);
    next_camera = data;
}

std::optional<V2TraversalThread::Pass> V2TraversalThread::TakePass()
{
    std::lock_guard hold(lock);
    return std::exchange(finished, std::nullopt);
}

void V2TraversalThread::PassConsumed()
{
    {
        std::lock_guard hold(lock);
        consumed = true;
    }
    changed.notify_all();
}

void V2TraversalThread::Begin()
{
    std::lock_guard hold(lock);
    running = true;
}

void V2TraversalThread::Stop()
{
    {
        std::lock_guard hold(lock);
        running = false;
    }
    changed.notify_all();
}

void V2TraversalThread::Run()
{
    constexpr double FOREVER = 1e9; // Stop ends the wait
    while (running) {
        Pass next = TraverseAndBuildRenderingQueue();
        std::unique_lock hold(lock);
        finished = std::move(next);
        consumed = false;
        auto go_on = [this] { return consumed || !running; };
        while (!go_on())
            Clock::Wait(changed, hold, FOREVER, go_on);
    }
}

// ── One pass ──

V2TraversalThread::Pass V2TraversalThread::TraverseAndBuildRenderingQueue()
{
    {
        std::lock_guard hold(lock);
        if (!next_camera)
            return {};
        camera = *next_camera;
    }
    constexpr float HALF = 0.5f, RADIANS = 0.017453292f;
    slope = std::tan(double(camera.fieldOfView * HALF * RADIANS));
    half_height = camera.screenHeight * 0.5;
    pass = {};
    ranked.Clear();
    for (const auto& root : roots.Copy())
        Rank(*root);

    Allowance left{limits.nodesLoadedPerFrame, limits.nodesGOsPerFrame};
    while (running && !ranked.IsEmpty()) {
        Node& node = *ranked.Dequeue();
        if (Visit(node, left))
            for (const auto& child : node.children)
                if (child)
                    Rank(*child);
    }
    // What was shown and has not been reached. A pass that was cut short has no say in this.
    while (running && !visibleNodes.empty()) {
        Node* node = *visibleNodes.begin();
        visibleNodes.erase(visibleNodes.begin());
        DeleteNode(*node);
    }
    visibleNodes.merge(new_visible);
    new_visible.clear();
    return std::move(pass);
}

void V2TraversalThread::Rank(Node& node)
{
    const Vector3 way = Vector3(node.boundingBox.Center()) - camera.cameraPosition;
    const float distance = glm::length(way);
    const double projected = half_height * node.boundingBox.Radius() / (slope * distance);
    if (!(projected > limits.minNodeSize))
        return DeleteNode(node);
    constexpr float NEAR = 0.00001f;
    const Vector3 direction = distance > NEAR ? way / distance : Vector3(0);
    // Rounding may lead beyond 1, where there is no angle.
    const double angle =
        std::acos(std::clamp(double(glm::dot(camera.camForward, direction)), -1.0, 1.0));
    ranked.Enqueue(&node, projected / (angle + 1));
}

bool V2TraversalThread::Visit(Node& node, Allowance& left)
{
    const bool is_seen = std::ranges::any_of(camera.frustums, [&](const auto& planes) {
        return InsideFrustum(node.boundingBox, planes);
    });
    if (!is_seen) {
        DeleteNode(node);
        return false;
    }
    std::unique_lock hold(node.lock);
    if (node.pointCount < 0)
        return Load(node, std::move(hold), left);
    const uint64_t count = uint64_t(node.pointCount);
    if (pass.points + count > limits.pointBudget) {
        hold.unlock();
        DeleteNode(node);
        left = {0, 0};
        return false;
    }
    if (!node.HasDisplayObjects()) {
        if (!node.HasPointsToRender()) // the cache has dropped them
            return Load(node, std::move(hold), left);
        if (left.objects == 0)
            return false;
        --left.objects;
        cache.Withdraw(node);
        node.offered = true;
        pass.toRender.push_back(&node);
    }
    pass.points += count;
    visibleNodes.erase(&node);
    new_visible.insert(&node);
    return true;
}

bool V2TraversalThread::Load(Node& node, std::unique_lock<std::mutex> hold, Allowance& left)
{
    if (left.loads == 0)
        return false;
    --left.loads;
    if (!std::exchange(node.loading, true)) {
        hold.unlock();
        loading.ScheduleForLoading(node);
    }
    return true; // its children are asked for in the same pass
}

void V2TraversalThread::DeleteNode(Node& node)
{
    std::vector<Node*> shown;
    auto add_if_shown = [&](Node& one) {
        std::lock_guard hold(one.lock);
        if (one.HasDisplayObjects())
            shown.push_back(&one);
    };
    add_if_shown(node);
    for (size_t i = 0; i < shown.size(); ++i)
        for (const auto& child : shown[i]->children)
            if (child)
                add_if_shown(*child);
    for (Node* one : std::views::reverse(shown)) {
        visibleNodes.erase(one);
        pass.toDelete.push_back(one);
    }
}

bool InsideFrustum(const BoundingBox& box, const std::array<Vector4, 6>& planes)
{
    const Vector3 low(box.Min()), high(box.Max());
    return std::ranges::all_of(planes | std::views::take(5), [&](const Vector4& plane) {
        const Vector3 normal(plane);
        const Vector3 innermost{normal.x > 0 ? high.x : low.x, normal.y > 0 ? high.y : low.y,
                                normal.z > 0 ? high.z : low.z};
        return glm::dot(normal, innermost) + plane.w > 0;
    });
}
