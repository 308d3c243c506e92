#include "pointcloud/V2Renderer.h"

#include <algorithm>
#include <cmath>

#include "engine/gpu/Views.h"

using namespace engine;

V2Renderer::V2Renderer(const Settings& settings)
    : settings(settings), cache(settings.cacheSizeInPoints), loadingThread(cache),
      traversalThread(settings.limits, roots, cache, loadingThread)
{
}

std::shared_ptr<V2Renderer> V2Renderer::Create(const Settings& settings)
{
    std::shared_ptr<V2Renderer> renderer(new V2Renderer(settings));
    renderer->StartThreads();
    return renderer;
}

void V2Renderer::StartThreads()
{
    loadingThread.Begin();
    traversalThread.Begin();
    auto shared = shared_from_this();
    loading = BkgndThread::Start("point cloud loading", [shared] { shared->loadingThread.Run(); });
    traversal =
        BkgndThread::Start("point cloud traversal", [shared] { shared->traversalThread.Run(); });
}

// ── Each frame ──

void V2Renderer::Update()
{
    if (paused) {
        if (!continues || loading.Running() || traversal.Running())
            return;
        if (auto left_over = traversalThread.TakePass())
            Show(*left_over);
        StartThreads();
        paused = continues = false;
    }
    if (settings.camera)
        traversalThread.SetNextCameraData(ViewFromCloud());
    if (auto pass = traversalThread.TakePass()) {
        Show(*pass);
        traversalThread.PassConsumed();
    }
}

V2TraversalThread::CameraData V2Renderer::ViewFromCloud() const
{
    const Camera& camera = *settings.camera;
    const Transform& cloud = *settings.parent;
    V2TraversalThread::CameraData view;
    view.cameraPosition = cloud.PointToLocal(camera.transform->Position());
    view.camForward = cloud.DirectionToLocal(camera.transform->Forward());
    for (const Matrix4x4& seen : ViewsOf(camera))
        view.frustums.push_back(FrustumPlanes(seen * cloud.LocalToWorld()));
    view.screenHeight = float(camera.PixelHeight());
    view.fieldOfView = camera.field_of_view;
    return view;
}

void V2Renderer::Show(const V2TraversalThread::Pass& pass)
{
    renderingpointcount = pass.points;
    for (Node* node : pass.toDelete) {
        std::unique_lock hold(node->lock);
        if (!node->HasDisplayObjects())
            continue;
        RemoveDisplayObjects(*node);
        CountPoints(*node, false);
        PutIntoCache(*node, std::move(hold));
    }
    for (Node* node : pass.toRender) {
        bool parent_shows = true;
        if (node->parent) {
            std::lock_guard hold(node->parent->lock);
            parent_shows = node->parent->HasDisplayObjects();
        }
        std::unique_lock hold(node->lock);
        node->offered = false;
        if (!node->HasPointsToRender())
            continue;
        if (!parent_shows) {
            PutIntoCache(*node, std::move(hold));
            continue;
        }
        const std::string name = node->metaData->cloudName + "/r" + node->name + " (" +
                                 std::to_string(node->pointCount) + ")";
        node->displayObjects.push_back(settings.config->CreateDisplayObject(
            name, *node->points, node->boundingBox, settings.parent));
        CountPoints(*node, true);
    }
    UpdateSpacings();
}

void V2Renderer::CountPoints(Node& node, bool shows)
{
    const uint64_t count = uint64_t(node.pointCount);
    other_spacings.insert(&node);
    for (const Node* child = &node; child->parent; child = child->parent) {
        uint64_t& below = child->parent->shown_below[size_t(child->name.back() - '0')];
        below = shows ? below + count : below - count;
        other_spacings.insert(child->parent);
    }
}

// A node's own points lie as far apart as its level says. What shows below it lies between them, so
// the same surface has more of them.
void V2Renderer::UpdateSpacings()
{
    for (const Node* node : std::exchange(other_spacings, {})) {
        std::lock_guard hold(node->lock);
        if (!node->HasDisplayObjects())
            continue;
        const float own = float(std::ldexp(node->metaData->spacing, -node->GetLevel()));
        Spacings spacings;
        for (size_t k = 0; k < spacings.size(); ++k) {
            const float here = float(std::max(node->points->eighths[k], 1u));
            spacings[k] = own * std::sqrt(here / (here + float(node->shown_below[k])));
        }
        for (const auto& display : node->displayObjects)
            settings.config->SetSpacings(*display, spacings);
    }
}

void V2Renderer::PutIntoCache(Node& node, std::unique_lock<std::mutex> hold)
{
    const auto evicted = cache.Insert(node);
    hold.unlock();
    cache.DropPoints(evicted);
}

void V2Renderer::RemoveDisplayObjects(Node& node)
{
    for (const auto& display : std::exchange(node.displayObjects, {}))
        if (settings.config)
            settings.config->RemoveDisplayObject(display);
}

// ── Clouds come and go ──

void V2Renderer::RemoveRootNode(const std::shared_ptr<Node>& root)
{
    roots.Remove(root);
    std::vector<Node*> nodes{root.get()};
    for (size_t i = 0; i < nodes.size(); ++i) {
        Node& node = *nodes[i];
        std::lock_guard hold(node.lock);
        cache.Withdraw(node);
        RemoveDisplayObjects(node);
        if (!node.HasPointsToRender())
            continue;
        node.ForgetPoints();
        for (const auto& child : node.children)
            if (child)
                nodes.push_back(child.get());
    }
}

void V2Renderer::ForEachShown(const std::function<void(Node&)>& see)
{
    std::vector<std::shared_ptr<Node>> all = roots.Copy();
    std::vector<Node*> open;
    for (const auto& root : all)
        open.push_back(root.get());
    while (!open.empty()) {
        Node& node = *open.back();
        open.pop_back();
        std::lock_guard hold(node.lock);
        if (!node.HasDisplayObjects())
            continue; // nor does anything below it
        see(node);
        for (const auto& child : node.children)
            if (child)
                open.push_back(child.get());
    }
}

void V2Renderer::Pause()
{
    continues = false;
    if (std::exchange(paused, true))
        return;
    traversalThread.Stop();
    loadingThread.Stop();
}

void V2Renderer::Continue()
{
    continues = paused;
}

void V2Renderer::Hide()
{
    Pause();
    ForEachShown([](Node& node) {
        for (const auto& display : node.displayObjects)
            display->SetActive(false);
    });
}

void V2Renderer::Display()
{
    ForEachShown([](Node& node) {
        for (const auto& display : node.displayObjects)
            display->SetActive(true);
    });
    Continue();
}

void V2Renderer::ShutDown()
{
    paused = true;
    continues = false;
    traversalThread.Stop();
    loadingThread.Close();
    ForEachShown([this](Node& node) { RemoveDisplayObjects(node); });
}
