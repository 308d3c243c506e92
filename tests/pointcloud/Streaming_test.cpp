// Which nodes show, which are loaded, and which keep their points.

#include <thread>

#include "Patience.h"
#include "engine/frame/Frame.h"
#include "engine/frame/Log.h"
#include "pointcloud/ComputeBufMeshConfiguration.h"
#include "pointcloud/PointCloudReaders.h"
#include "pointcloud/PointCloudTest.h"
#include "pointcloud/V2Renderer.h"

using namespace engine;
using testing::ElementsAre;
using testing::IsEmpty;

namespace {

// Polls until holds() is true or PATIENCE has passed. The condition is called again and again,
// which UpdateUntil uses to run a frame with each try.
template <class Holds>
bool Soon(Holds holds)
{
    const auto end = std::chrono::steady_clock::now() + PATIENCE;
    while (!holds()) {
        if (std::chrono::steady_clock::now() > end)
            return false;
        std::this_thread::yield();
    }
    return true;
}

// ── The cache ──

TEST(V2Cache, DropsThePointsOfTheOldest)
{
    const auto data = DataOf(nullptr);
    Node a("0", data, {}), b("1", data, {}), c("2", data, {}), huge("3", data, {});
    V2Cache cache(1000);
    // The two steps of making room: Insert names the nodes that have to go, and DropPoints then
    // takes their points.
    auto insert = [&](Node& node, size_t count) {
        node.SetPoints(Points(count));
        cache.DropPoints(cache.Insert(node));
    };
    insert(a, 400);
    insert(b, 500);
    insert(b, 500);
    // 400 + 500. Counting b again would give 1400 and push a out too early.
    EXPECT_EQ(cache.PointCount(), 900u) << "each counts once";
    // 900 + 300 is over 1000, so a, the oldest, goes and 800 are left.
    insert(c, 300);
    EXPECT_FALSE(a.HasPointsToRender());
    EXPECT_TRUE(b.HasPointsToRender());
    EXPECT_EQ(cache.PointCount(), 800u);
    // 800 + 1200 = 2000. Without b it is still 1500 and without c 1200, so the new node has to go
    // as well.
    insert(huge, 1200);
    EXPECT_FALSE(b.HasPointsToRender() || c.HasPointsToRender() || huge.HasPointsToRender());
    EXPECT_EQ(cache.PointCount(), 0u);
}

TEST(V2Cache, LeavesPointsThatAreInUseAgain)
{
    const auto data = DataOf(nullptr);
    Node old("0", data, {}), next("1", data, {});
    V2Cache cache(1000);
    old.SetPoints(Points(600));
    next.SetPoints(Points(600));
    EXPECT_THAT(cache.Insert(old), IsEmpty());
    // 1200 points are over the limit, but Insert only names the old node. Its points remain until
    // DropPoints, which looks at offered again and so spares a node taken up in between.
    const auto evicted = cache.Insert(next);
    EXPECT_THAT(evicted, ElementsAre(&old));
    EXPECT_TRUE(old.HasPointsToRender()) << "another thread may be looking at them";
    old.offered = true; // by a traversal that came in between
    cache.DropPoints(evicted);
    EXPECT_TRUE(old.HasPointsToRender());
}

// ── One pass ──

class Traversal : public testing::Test {
protected:
    explicit Traversal(peers::StoredCloud files = {})
        : reader(std::make_shared<FilesInMemory>(std::move(files))),
          root(std::make_shared<Node>("", DataOf(reader), BoundingBox(0, 0, 0, 8, 8, 8)))
    {
        roots.Add(root);
    }
    // An empty display object is enough to make a node count as shown, with no renderer involved.
    static void Show(Node& node, size_t points)
    {
        node.SetPoints(Points(points));
        node.displayObjects.emplace_back();
    }
    // Runs one pass on the test's own thread. The traversal is replaced only when the smallest
    // size changes, so passes with equal limits share its state.
    V2TraversalThread::Pass Pass(Vector3 from = {4, 4, -10}, double min_size = 10)
    {
        if (!traversal || min_size != min_node_size)
            traversal = std::make_unique<V2TraversalThread>(
                V2TraversalThread::Limits{min_size, 1000, 15, 30}, roots, cache, loading);
        min_node_size = min_size;
        V2TraversalThread::CameraData view;
        view.cameraPosition = from;
        view.camForward = {0, 0, 1};
        view.frustums = {
            FrustumPlanes(glm::perspectiveLH_NO(glm::radians(60.0f), 1.0f, 0.1f, 5.0f) *
                          glm::translate(Matrix4x4(1), -from))};
        view.screenHeight = 1000;
        view.fieldOfView = 60;
        traversal->SetNextCameraData(view);
        return traversal->TraverseAndBuildRenderingQueue();
    }
    // Scheduled nodes stay unread until this runs the loader on a thread. A timeout is only noted,
    // not fatal, because the thread must still be joined. After the join, nodes can be looked at
    // without their lock.
    void LoadUntil(const std::function<bool()>& done)
    {
        loading.Begin();
        std::thread thread([&] { loading.Run(); });
        EXPECT_TRUE(Soon(done));
        loading.Stop();
        thread.join();
    }
    // Negative until the node's file has been dealt with, then the number of points, which is 0
    // for a missing or broken file. The lock is needed while the loader runs.
    static int CountOf(Node& node)
    {
        std::lock_guard hold(node.lock);
        return node.pointCount;
    }

    std::shared_ptr<FilesInMemory> reader;
    std::shared_ptr<Node> root;
    RootNodes roots;
    V2Cache cache{100'000};
    V2LoadingThread loading{cache};
    // Declared after the roots, cache and loader it is given, so it is destroyed before them.
    std::unique_ptr<V2TraversalThread> traversal;
    double min_node_size = 0;
};

TEST_F(Traversal, IsEmptyUntilItKnowsACamera)
{
    // The root has points, so an empty pass can only be due to the camera that was never set.
    Show(*root, 10);
    V2TraversalThread early({10, 1000, 15, 30}, roots, cache, loading);
    EXPECT_EQ(early.TraverseAndBuildRenderingQueue().points, 0u);
}

TEST_F(Traversal, OffersParentsFirstAndTakesChildrenAwayFirst)
{
    Node &child = AddChild(*root, 0), &grandchild = AddChild(child, 0);
    for (Node* node : {root.get(), &child, &grandchild})
        node->SetPoints(Points(10));
    const auto pass = Pass(); // the far plane, at 5 m, doesn't count
    EXPECT_THAT(pass.toRender, ElementsAre(root.get(), &child, &grandchild));
    EXPECT_EQ(pass.points, 30u);
    for (Node* node : pass.toRender)
        node->displayObjects.emplace_back();
    EXPECT_THAT(Pass().toRender, IsEmpty());
    // From z = 20, looking further along z, the whole cloud lies behind the camera. Children go
    // first, so none is left on show without its parent.
    EXPECT_THAT(Pass({4, 4, 20}).toDelete, ElementsAre(&grandchild, &child, root.get()));
}

TEST_F(Traversal, StaysWithinTheBudget)
{
    Node &shown = AddChild(*root, 0), &waiting = AddChild(*root, 1), &unknown = AddChild(*root, 2);
    Show(*root, 600);
    Show(shown, 600);
    waiting.SetPoints(Points(10));
    // The first child has the highest rank, being in the middle.
    const auto pass = Pass({2, 2, -10});
    EXPECT_THAT(pass.toDelete, ElementsAre(&shown));
    EXPECT_THAT(pass.toRender, IsEmpty()) << "nothing new once it is reached";
    EXPECT_FALSE(unknown.loading);
    EXPECT_EQ(pass.points, 600u);
}

TEST_F(Traversal, LeavesOutWhatIsNotLargerThanTheSmallest)
{
    // 500 pixels, a radius of 4 √3 m, and 10 m + 4 m away
    const double size = 500 * std::sqrt(48.0) / (std::tan(glm::radians(30.0)) * 14);
    Show(*root, 1);
    EXPECT_THAT(Pass({4, 4, -10}, size * 0.99).toDelete, IsEmpty());
    EXPECT_THAT(Pass({4, 4, -10}, size * 1.01).toDelete, ElementsAre(root.get()));
}

TEST_F(Traversal, LoadsAWaitingNodeOnce)
{
    AddChild(*root, 0);
    for (int i = 0; i < 5; ++i)
        Pass();
    EXPECT_THAT(reader->Pings(), ElementsAre("data/r/r.bin", "data/r/r0.bin"));
    // The child was scheduled after the root, so once it is done both have been read.
    LoadUntil([&] { return CountOf(*root->children[0]) >= 0; });
    EXPECT_THAT(reader->Reads(), ElementsAre("data/r/r.bin", "data/r/r0.bin"));
}

// Neither is asked for again, and their children can show.
TEST_F(Traversal, GoesOnAfterFilesThatAreMissingOrBroken)
{
    Node &child = AddChild(*root, 0), &grandchild = AddChild(child, 0);
    grandchild.SetPoints(Points(7));
    // The root's read throws while the child's file is simply missing, and both have to end up
    // with 0 points.
    reader->broken = "data/r/r.bin";
    Pass();
    LoadUntil([&] { return CountOf(child) >= 0; });
    EXPECT_EQ(root->pointCount, 0);
    EXPECT_EQ(child.pointCount, 0);
    const auto pass = Pass();
    EXPECT_THAT(pass.toRender, testing::Contains(&grandchild));
    EXPECT_THAT(reader->Pings(), testing::SizeIs(2));
}

TEST(V2LoadingThread, UnpacksWhatHasComeBeforeWhatIsMissing)
{
    auto reader =
        std::make_shared<PointCloudNetworkReader>("pc", [](const Record&) { return true; });
    Node never("0", DataOf(reader), {}), early("1", DataOf(reader), {}),
        late("2", DataOf(reader), {});
    // The file has to be asked for first, since a .bin that comes unasked isn't kept.
    reader->ReadAllBytes("data/r/r1.bin", true);
    reader->GotData("pc", "data/r/r1.bin", RawBytes());
    V2Cache cache(100);
    V2LoadingThread loading(cache);
    loading.Begin();
    for (Node* node : {&never, &early, &late})
        loading.ScheduleForLoading(*node);
    // This one arrives after it was scheduled, the other before. The node at the head of the queue
    // gets no file at all and must not hold up the two behind it.
    reader->GotData("pc", "data/r/r2.bin", RawBytes());
    std::thread thread([&] { loading.Run(); });
    auto is_loaded = [](Node& node) {
        std::lock_guard hold(node.lock);
        return node.pointCount >= 0;
    };
    EXPECT_TRUE(Soon([&] { return is_loaded(early) && is_loaded(late); }));
    EXPECT_FALSE(is_loaded(never));
    // One node is still waiting for its file, and Close has to end the thread all the same.
    loading.Close();
    thread.join();
}

TEST(V2LoadingThread, EndsWithoutAWordWhenTheCloudGoes)
{
    auto reader =
        std::make_shared<PointCloudNetworkReader>("pc", [](const Record&) { return true; });
    Node node("0", DataOf(reader), {});
    V2Cache cache(100);
    V2LoadingThread loading(cache);
    // Atomic, because the listener may be called from the loader's thread.
    std::atomic<int> complaints = 0;
    const auto token = Log::Listen([&](const LogLine&) { ++complaints; });
    loading.Begin();
    // What a traversal would have set before scheduling the node.
    node.loading = true;
    loading.ScheduleForLoading(node);
    reader->GotData("pc", "data/r/r0.bin", RawBytes());
    // The file has arrived, but the reader is closed before the loader gets to it. That is a
    // normal end for a cloud and mustn't be logged as an error.
    reader->Close();
    std::atomic<bool> ended = false;
    std::thread thread([&] {
        loading.Run();
        ended = true;
    });
    EXPECT_TRUE(Soon([&] { return ended || complaints > 0; }));
    loading.Close();
    thread.join();
    // Only after the join, when the loader can no longer log anything.
    Log::Unlisten(token);
    EXPECT_EQ(complaints, 0);
}

// ── All together ──

class Renderer : public RunTest {
protected:
    Renderer()
    {
        target = RenderTexture::Create({.width = 100, .height = 100, .depth_bits = 24});
        camera = SceneObject::Create("Camera")->Add<Camera>();
        camera->target = target;
        camera->transform->SetPosition({4, 4, -10});
        cloud = SceneObject::Create("Cloud");
        config = cloud->Add<ComputeBufMeshConfiguration>();
        Frame::Step(0.01);
    }
    ~Renderer() override
    {
        // Closing the reader first wakes a loader that waits for a file, so that shutting down
        // can't hang on it. The scene's objects go last, as the renderer uses them. Both pointers
        // are used unchecked, so each test has to call Start.
        reader->Close();
        renderer->ShutDown();
        DestroyNow(cloud);
        DestroyNow(camera->object);
        DestroyNow(target);
    }
    void Start(std::shared_ptr<IPointCloudReader> files)
    {
        reader = std::move(files);
        root = std::make_shared<Node>("", DataOf(reader), BoundingBox(0, 0, 0, 8, 8, 8));
        renderer =
            V2Renderer::Create({{10, 1000, 15, 30}, 100'000, camera, config, cloud->transform});
    }
    // Each try is one Update, because the picture only moves on when the renderer is updated.
    template <class Holds>
    bool UpdateUntil(Holds holds)
    {
        return Soon([&] {
            renderer->Update();
            return holds();
        });
    }
    // Takes the node's lock, as the renderer's threads may be working on the same node.
    bool Shows(Node& node)
    {
        std::lock_guard hold(node.lock);
        return node.HasDisplayObjects();
    }

    Ref<RenderTexture> target;
    Ref<Camera> camera;
    Ref<SceneObject> cloud;
    Ref<ComputeBufMeshConfiguration> config;
    std::shared_ptr<IPointCloudReader> reader;
    std::shared_ptr<Node> root;
    std::shared_ptr<V2Renderer> renderer;
};

TEST_F(Renderer, CachesWhatCannotShowYet)
{
    Start(std::make_shared<PointCloudNetworkReader>("pc", [](const Record&) { return true; }));
    Node& child = AddChild(*root, 0);
    child.SetPoints(Points(5));
    renderer->AddRootNode(root);
    // The child has its points but may not show before its parent, so they wait in the cache.
    EXPECT_TRUE(UpdateUntil([&] { return renderer->Cache().PointCount() == 5; }));
    EXPECT_FALSE(Shows(child)) << "its parent waits for its file";
    // An empty file is enough: the root then counts as loaded with no points and no longer holds
    // its child back.
    reader->GotData("pc", "data/r/r.bin", RawBytes());
    EXPECT_TRUE(UpdateUntil([&] { return Shows(child); }));
    // A node on show is no longer in the cache, so its points can't be dropped from there.
    EXPECT_EQ(renderer->Cache().PointCount(), 0u);
}

TEST_F(Renderer, GoesOnAfterAPauseAndLetsARootGo)
{
    Start(std::make_shared<FilesInMemory>(
        peers::StoredCloud{{"data/r/r.bin", peers::PointFile({{1, 1, 1, 0}})}}));
    renderer->AddRootNode(root);
    ASSERT_TRUE(UpdateUntil([&] { return Shows(*root); }));
    renderer->Hide();
    // Hiding switches the display object off but keeps it, so it can come back without being built
    // again.
    EXPECT_FALSE(root->displayObjects.at(0)->Active());
    renderer->Display();
    ASSERT_TRUE(UpdateUntil([&] { return renderer->IsRunning(); }));
    EXPECT_TRUE(root->displayObjects.at(0)->Active());
    camera->transform->SetPosition({4, 4, 20}); // with the cloud behind it
    EXPECT_TRUE(UpdateUntil([&] { return !Shows(*root); }));
    // The root's single point moves to the cache when it leaves the picture, ready for the
    // camera's return.
    EXPECT_EQ(renderer->Cache().PointCount(), 1u);

    // Removing a root also takes its points out of the cache.
    renderer->RemoveRootNode(root);
    EXPECT_EQ(renderer->GetRootNodeCount(), 0);
    EXPECT_EQ(renderer->Cache().PointCount(), 0u);
}

} // namespace
