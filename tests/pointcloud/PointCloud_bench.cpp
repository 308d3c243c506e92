// What clouds cost as they grow. The counters are what counts: how many times as long as the plain
// way, or as with the small cloud, in the same run.

#include <chrono>
#include <cstring>
#include <deque>

#include <benchmark/benchmark.h>

#include "engine/frame/Frame.h"
#include "engine/scene/Template.h"
#include "pointcloud/ComputeBufMeshConfiguration.h"
#include "pointcloud/PointCloudTest.h"
#include "pointcloud/V2Renderer.h"

using namespace engine;

namespace {

using Time = std::chrono::steady_clock;

template <class F>
double Seconds(F work)
{
    const auto start = Time::now();
    work();
    return std::chrono::duration<double>(Time::now() - start).count();
}
template <class F>
double Fastest(F work) // of several
{
    // 21 runs in all. The shortest is the one least disturbed by whatever else the machine does.
    double fastest = Seconds(work);
    for (int i = 0; i < 20; ++i)
        fastest = std::min(fastest, Seconds(work));
    return fastest;
}

// Fills the tree level by level, eight children to a node. For 1000 nodes, the first four levels
// take 1 + 8 + 64 + 512 = 585 and the other 415 start the fifth. All nodes get their points here,
// so none has to be loaded.
std::shared_ptr<Node> TreeOf(size_t nodes, size_t points_each,
                             std::shared_ptr<IPointCloudReader> reader = nullptr)
{
    auto root =
        std::make_shared<Node>("", DataOf(std::move(reader)), BoundingBox(0, 0, 0, 8, 8, 8));
    std::deque<Node*> open{root.get()};
    // The front is removed only after the inner loop has given it its children. The pointers in
    // the queue stay valid because each node is owned by its parent.
    for (size_t count = 1; count < nodes; open.pop_front())
        for (int k = 0; k < 8 && count < nodes; ++k, ++count)
            open.push_back(&AddChild(*open.front(), k));
    ForEachNode(*root, [&](Node& node) { node.SetPoints(Points(points_each)); });
    return root;
}

// The camera stands 4 in front of the middle of the cloud's near face. At 90 degrees it sees 4 to
// each side there, just the 8 of that face. It isn't turned, so a translation is the whole view
// matrix.
V2TraversalThread::CameraData View()
{
    const Vector3 from{4, 4, -4};
    V2TraversalThread::CameraData view;
    view.cameraPosition = from;
    view.camForward = {0, 0, 1};
    view.frustums = {FrustumPlanes(glm::perspectiveLH_NO(glm::radians(90.0f), 1.0f, 0.1f, 100.0f) *
                                   glm::translate(Matrix4x4(1), -from))};
    view.screenHeight = 2000;
    view.fieldOfView = 90;
    return view;
}

// Once the picture is complete: 40 nodes show, and all of them have children in both clouds.
double OnePass(size_t nodes)
{
    RootNodes roots;
    roots.Add(TreeOf(nodes, 10));
    V2Cache cache(10'000'000);
    V2LoadingThread loading(cache);
    // The budget of 400 points at 10 a node is what limits the picture to 40 nodes, whatever the
    // size of the tree.
    V2TraversalThread traversal({10, 400, 15, 30}, roots, cache, loading);
    traversal.SetNextCameraData(View());
    // Plays the renderer's part: nodes offered get an empty display object, and nodes taken away
    // lose theirs. Once a pass offers nothing new, the passes timed below all do the same work.
    for (size_t changes = 1; changes > 0;) {
        const auto pass = traversal.TraverseAndBuildRenderingQueue();
        for (Node* node : pass.toRender)
            node->displayObjects.emplace_back();
        for (Node* node : pass.toDelete)
            node->displayObjects.clear();
        changes = pass.toRender.size();
    }
    return Fastest([&] { traversal.TraverseAndBuildRenderingQueue(); });
}

void PassInALargeCloud(benchmark::State& state)
{
    for (auto _ : state) {
        const double small = OnePass(1000), large = OnePass(100'000);
        state.SetIterationTime(large);
        // Near 1 when a pass costs what it shows. A pass that visited the whole tree would come
        // out near 100.
        state.counters["times_small"] = large / small;
    }
}
BENCHMARK(PassInALargeCloud)->UseManualTime()->Iterations(1)->Unit(benchmark::kMicrosecond);

void Unpack(benchmark::State& state)
{
    // 16 bytes a point, 12 for the position and 4 for the colour.
    const RawBytes file(std::vector<uint8_t>(size_t(state.range(0)) * 16, 1));
    const auto data = DataOf(nullptr);
    for (auto _ : state) {
        const double unpacked = Fastest([&] {
            benchmark::DoNotOptimize(CloudLoader::Unpack(file, *data, 0).verticesToStore.data());
        });
        // Copying the same bytes, allocation included, is the plain way to compare with, so the
        // ratio depends less on the machine than the time does.
        const double copied = Fastest([&] {
            std::vector<uint8_t> copy(file.size());
            std::memcpy(copy.data(), file.data(), file.size());
            benchmark::DoNotOptimize(copy.data());
        });
        state.SetIterationTime(unpacked);
        state.counters["times_copying"] = unpacked / copied;
    }
    // Correct only with a single iteration, since it is the total over all of them.
    state.SetItemsProcessed(state.range(0));
}
BENCHMARK(Unpack)->Arg(10'000)->Arg(1'000'000)->UseManualTime()->Iterations(1);

struct Scene { // without a test
    Ref<RenderTexture> target =
        RenderTexture::Create({.width = 200, .height = 200, .depth_bits = 24});
    Ref<SceneObject> cloud = SceneObject::Create("Cloud");
    Ref<Camera> camera = SceneObject::Create("Camera")->Add<Camera>();
    Ref<ComputeBufMeshConfiguration> config = cloud->Add<ComputeBufMeshConfiguration>();
    Scene()
    {
        camera->target = target;
        camera->transform->SetPosition({4, 4, -10});
        Frame::Step(0.01);
    }
    ~Scene()
    {
        // The list holds its own references, so camera->object is read before anything is
        // destroyed.
        for (const Ref<Object>& one :
             {Ref<Object>(cloud), Ref<Object>(camera->object), Ref<Object>(target)})
            DestroyNow(one);
    }
};

void HideBoxAcrossAllNodes(benchmark::State& state)
{
    constexpr size_t NODES = 100, POINTS = 10'000;
    Scene scene;
    auto root = TreeOf(NODES, POINTS);
    ForEachNode(*root, [&](Node& node) {
        scene.config->CreateDisplayObject("r", *node.points, node.boundingBox,
                                          scene.cloud->transform);
    });
    // The axes are at right angles, as 3.9 × -0.1 + 0.1 × 3.9 = 0, but turned slightly about z.
    // The box therefore lines up with no node's box and can't be tested by comparing coordinates.
    const NotAlignedBounds box({4, 4, 4}, {3.9f, 0.1f, 0}, {-0.1f, 3.9f, 0}, {0, 0, 3.9f});
    for (auto _ : state) {
        double hiding = 1e9, plain = 1e9;
        for (int i = 0; i < 10; ++i) {
            auto update = [&] {
                // Allows for 32 nodes a frame: 100 / 32 is 3, and with <= that makes four frames,
                // room for 128 nodes.
                for (size_t frame = 0; frame <= NODES / 32; ++frame)
                    scene.config->OnFrame();
            };
            hiding = std::min(hiding, Seconds([&] {
                                  scene.config->HidePointsInBounds(box);
                                  update();
                              }));
            // Brings everything back outside the timed part, so each round hides the same points
            // again.
            scene.config->ShowAllPoints();
            update();
            plain = std::min(plain, Seconds([&] {
                                 size_t inside = 0;
                                 ForEachNode(*root, [&](Node& node) {
                                     // The points are relative to their node's lower corner, so
                                     // the box is moved there once instead of moving every point.
                                     const NotAlignedBounds local(box,
                                                                  -Vector3(node.boundingBox.Min()));
                                     const auto contains = local.GetContainsPointChecker();
                                     for (const Vector3& point : node.points->verticesToStore)
                                         inside += contains(point);
                                 });
                                 benchmark::DoNotOptimize(inside);
                             }));
        }
        state.SetIterationTime(hiding);
        state.counters["times_plain"] = hiding / plain;
    }
}
BENCHMARK(HideBoxAcrossAllNodes)->UseManualTime()->Iterations(1)->Unit(benchmark::kMillisecond);

void StillFrame(benchmark::State& state)
{
    Scene scene;
    auto reader = std::make_shared<FilesInMemory>(peers::StoredCloud());
    // The nodes have their points already, so the empty reader has nothing to deliver. Even 200
    // nodes hold only 20,000 points, far below the budget of a million, so all of them can show.
    auto root = TreeOf(size_t(state.range(0)), 100, reader);
    auto renderer = V2Renderer::Create(
        {{0.1, 1'000'000, 15, 30}, 1'000'000, scene.camera, scene.config, scene.cloud->transform});
    renderer->AddRootNode(root);
    auto frame = [&] {
        renderer->Update();
        Frame::Step(0.01);
    };
    while (renderer->GetPointCount() < 100 * uint64_t(state.range(0)))
        frame();
    frame();
    // Taken and thrown away, so that what was uploaded while the cloud came up isn't counted
    // below.
    TakeDrawCounters();
    const int objects = LiveCount<SceneObject>();
    for (auto _ : state)
        frame();
    // Both counters are totals over the 100 iterations, not values per frame.
    state.counters["objects_made"] = LiveCount<SceneObject>() - objects;
    state.counters["bytes_uploaded"] = double(TakeDrawCounters().uploaded);
    // The renderer works with the scene's camera and configuration, so it is stopped before the
    // scene's destructor destroys them.
    renderer->ShutDown();
}
BENCHMARK(StillFrame)->Arg(10)->Arg(200)->Iterations(100)->Unit(benchmark::kMillisecond);

} // namespace
