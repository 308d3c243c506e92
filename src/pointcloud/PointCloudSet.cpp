/*
 * Puts several clouds in one common place before their trees are built. Loader threads hand their
 * boxes to CloudPlaces and block there, while the main thread asks CheckReady once a frame. As
 * soon as no registered loader's boxes are missing, it shifts them all by one vector and wakes the
 * loaders, which then add their root nodes. Updating and drawing start when there are as many
 * roots as registered loaders. Closing ends the waits with ReaderClosed.
 */
#include "pointcloud/PointCloudSet.h"

#include <algorithm>
#include <ranges>

#include "engine/frame/Frame.h"
#include "engine/scene/Template.h"
#include "pointcloud/IPointCloudReader.h"

using namespace engine;

ENGINE_COMPONENT(DynamicPointCloudSet)

// ── Shared with the loaders' threads ──

void CloudPlaces::RegisterController(LoaderId loader)
{
    std::lock_guard hold(lock);
    // Makes an empty entry, which holds CheckReady back until this loader has delivered its boxes.
    clouds[loader];
}

void CloudPlaces::SetStarted(std::shared_ptr<V2Renderer> started, bool centred)
{
    {
        std::lock_guard hold(lock);
        renderer = std::move(started);
        // Without centring there is no move to wait for, so UpdateBoundingBox passes its second
        // wait at once.
        hasMoved = !centred;
    }
    changed.notify_all();
}

void CloudPlaces::WaitUntil(std::unique_lock<std::mutex>& hold, const std::function<bool()>& done)
{
    constexpr double FOREVER = 1e9; // Close ends the wait
    // Close counts as ready, or a loader would sleep on after the set has gone. The throw below
    // then comes first, even if done() holds too.
    auto ready = [&] { return closed || done(); };
    while (!ready())
        Clock::Wait(changed, hold, FOREVER, ready);
    if (closed)
        throw ReaderClosed();
}

void CloudPlaces::Move(PointCloudMetaData& data) const
{
    data.boundingBox.MoveAlong(moving);
    data.tightBoundingBox.MoveAlong(moving);
}

void CloudPlaces::UpdateBoundingBox(LoaderId loader, std::shared_ptr<PointCloudMetaData> data)
{
    std::unique_lock hold(lock);
    WaitUntil(hold, [this] { return renderer != nullptr; });
    Move(*data); // if the others have already gone
    // The pointer is shared, so CheckReady later moves the very boxes that the loader reads after
    // its wait.
    clouds[loader] = std::move(data);
    WaitUntil(hold, [this] { return hasMoved; });
}

void CloudPlaces::AddRootNode(std::shared_ptr<Node> root)
{
    std::unique_lock hold(lock);
    WaitUntil(hold, [this] { return renderer != nullptr; });
    renderer->AddRootNode(std::move(root));
}

bool CloudPlaces::CheckReady()
{
    std::lock_guard hold(lock);
    if (!hasMoved) {
        if (std::ranges::any_of(clouds, [](const auto& cloud) { return !cloud.second; }))
            return false;
        // One shift for all keeps the clouds' places relative to each other. Tight boxes from 10
        // to 20 and 30 to 50 along x join to 10 to 50 with centre 30; moved by -30 they span -20
        // to -10 and 0 to 20.
        moving = -OverallTight().Center();
        for (const auto& data : clouds | std::views::values)
            Move(*data);
        hasMoved = true;
        changed.notify_all();
    }
    return renderer && renderer->GetRootNodeCount() == int(clouds.size());
}

BoundingBox CloudPlaces::OverallTightBoundingBox() const
{
    std::lock_guard hold(lock);
    return OverallTight();
}

// Expects the lock to be held: CheckReady calls it while holding the mutex, which can't be locked
// twice.
BoundingBox CloudPlaces::OverallTight() const
{
    std::optional<BoundingBox> all;
    for (const auto& data : clouds | std::views::values)
        if (data && all)
            all->Include(data->tightBoundingBox);
        else if (data)
            all = data->tightBoundingBox;
    return all.value_or(BoundingBox());
}

void CloudPlaces::Close()
{
    {
        std::lock_guard hold(lock);
        closed = true;
        clouds.clear();
    }
    changed.notify_all();
}

// ── The set ──

void DynamicPointCloudSet::OnStart()
{
    if (!userCamera)
        userCamera = Camera::Main();
    V2Renderer::Settings settings;
    settings.limits = {double(minNodeSize), pointBudget, nodesLoadedPerFrame, nodesGOsPerFrame};
    settings.cacheSizeInPoints = cacheSizeInPoints;
    settings.camera = userCamera;
    settings.config = meshConfiguration;
    settings.parent = transform;
    pRenderer = V2Renderer::Create(settings);
    // Comes last, as it releases loaders that use the renderer from their own threads.
    places->SetStarted(pRenderer, moveCenterToTransformPosition);
}

void DynamicPointCloudSet::OnFrame()
{
    if (!places->CheckReady())
        return;
    pRenderer->Update();
    if (showBoundingBox)
        DrawDebugInfo();
}

void DynamicPointCloudSet::OnDisabled()
{
    // Closed before the renderer shuts down, so that no loader can add a root to it afterwards.
    places->Close();
    if (auto renderer = std::exchange(pRenderer, nullptr))
        renderer->ShutDown();
}

void DynamicPointCloudSet::DrawDebugInfo()
{
    if (!box_mesh.Get()) {
        box_mesh = Owned(Mesh::Create("Bounding box"));
        // The bits of the number are the coordinates in a unit cube: corner 5, binary 101, is (1,
        // 0, 1).
        for (int corner = 0; corner < 8; ++corner)
            box_mesh->vertices.emplace_back(corner & 1, corner >> 1 & 1, corner >> 2);
        // Pairs of corners, one for each edge: four along x, then four along y, then four along z.
        box_mesh->sub_meshes = {{Topology::Lines, {0, 1, 2, 3, 4, 5, 6, 7, 0, 2, 1, 3,
                                                   4, 6, 5, 7, 0, 4, 1, 5, 2, 6, 3, 7}}};
        box_mesh->ComputeBounds();
        box_mesh->Changed();
        box_material = Owned(Material::Create(Resource<Shader>("Unlit")));
        box_material->Set("_Color", Color{0, 1, 1, 1});
    }
    const BoundingBox box = places->OverallTightBoundingBox();
    const Matrix4x4 place = glm::scale(
        glm::translate(transform->LocalToWorld(), Vector3(box.Min())), Vector3(box.Size()));
    Draw(box_mesh.Get(), 0, place, box_material.Get());
}
