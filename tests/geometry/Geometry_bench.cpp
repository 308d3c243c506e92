// What loading, changing and asking cost, with the recorder in place of the renderer. Ratios are
// measured within one run.

#include <chrono>
#include <future>
#include <shared_mutex>
#include <thread>

#include <benchmark/benchmark.h>

#include "ProcessFacts.h"
#include "core/EndRun.h"
#include "core/Offered.h"
#include "engine/frame/Drive.h"
#include "geometry/EntityStream.h"
#include "geometry/GeomBkgndThread.h"
#include "geometry/Geometry.h"
#include "geometry/ILoadingScreen.h"
#include "geometry/Recorder.h"
#include "geometry/SourceMaterial.h"

namespace {

double Seconds()
{
    return std::chrono::duration<double>(std::chrono::steady_clock::now().time_since_epoch())
        .count();
}

// Wall time of the calling thread: what run merely queues for another thread counts if run also
// waits for it, as with Sync.
template <class F>
double Took(F&& run)
{
    const double start = Seconds();
    run();
    return Seconds() - start;
}

// Sync and Settle differ in reach: Sync returns when the geometry thread has come through its
// queue, while the index may still have work; Settle waits for that, too.
struct BenchModel {
    std::shared_ptr<Recorder> feed = std::make_shared<Recorder>();
    std::shared_ptr<Geometry> geometry;
    GeomBkgndThread* thread;

    BenchModel()
    {
        feed->takes_notes = false;
        auto material = std::make_shared<SourceMaterial>();
        material->is_default_material = true;
        geometry = Geometry::Create(feed, material);
        thread = geometry->bkgnd_thread.get();
    }
    // The thread is stopped before the model it works on is disposed of, and what is still under
    // way is waited for before the run ends.
    ~BenchModel()
    {
        thread->RShutdown();
        geometry->Dispose();
        geometry = nullptr;
        Settle();
        EndRun();
    }
    static void Settle() { engine::inner::WaitUntilIdle(600); }
    void Sync()
    {
        std::promise<void> done;
        thread->RWaitForSync([&] { done.set_value(); });
        done.get_future().wait();
    }
    // Names all ids first, then sends the records of each, and returns without waiting; callers
    // add Sync or Settle.
    void Load(const std::vector<std::pair<int, RawBytes>>& content)
    {
        std::vector<int> ids;
        for (auto& [id, raw] : content)
            ids.push_back(id);
        thread->RStartUpdate(ids);
        for (auto& [id, raw] : content)
            thread->RSetEntities(id, raw, {}, 0, "", {});
        thread->RFlush(false);
    }
};

} // namespace

static void SetEntities(benchmark::State& state)
{
    // The arguments are squares, 320 * 320 = 102400, so n * n is the exact number of faces.
    const int n = int(std::sqrt(double(state.range(0))));
    const RawBytes grid = EntityStream::Grid(n);
    for (auto _ : state) {
        std::vector<uint8_t> copy;
        const double copying = Took([&] { // to new memory, since that is what building takes
            copy.assign(grid.begin(), grid.end());
            benchmark::DoNotOptimize(copy.data());
        });
        const double copying_again = Took([&] {
            std::copy(grid.begin(), grid.end(), copy.begin());
            benchmark::DoNotOptimize(copy.data());
        });
        copy = {};
        BenchModel model;
        // Read with the empty model in place, so its own bytes do not count.
        const double before = ResidentBytes();
        const double building = Took([&] {
            model.Load({{0, grid}});
            model.Sync();
        });
        state.SetIterationTime(building);
        // The time is already taken; the bytes are read after the index is done, so they include
        // it.
        model.Settle();
        state.counters["times copying"] = building / copying;
        state.counters["times copying again"] = building / copying_again; // to that memory
        state.counters["bytes a face"] = (ResidentBytes() - before) / (double(n) * n);
        // The highest resident size since the process began, so an earlier, larger run shows here,
        // too.
        state.counters["peak MB"] = StatusBytes("VmHWM:") / (1 << 20);
    }
}
BENCHMARK(SetEntities)
    ->Arg(10'000)
    ->Arg(102'400)
    ->Arg(1'000'000)
    ->UseManualTime()
    ->Iterations(1)
    ->Unit(benchmark::kMillisecond);

// A second place of the same squares costs what a place costs.
static void MemoryOfAPlace(benchmark::State& state)
{
    // 1000 * 1000 squares, so dividing by 1e6 below gives bytes for each square of the second
    // place.
    const RawBytes grid = EntityStream::Grid(1000);
    for (auto _ : state) {
        BenchModel model;
        model.Load({{0, EntityStream().Group(7, 3)}, {3, grid}});
        model.Settle();
        const double one = ResidentBytes();
        // Just the top is loaded anew, now placing definition 3 twice; its squares are not sent
        // again.
        model.Load({{0, EntityStream().Group(7, 3).Group(8, 3, {0, 5, 0})}});
        model.Settle();
        state.counters["bytes"] = (ResidentBytes() - one) / 1e6;
    }
}
BENCHMARK(MemoryOfAPlace)->Iterations(1)->Unit(benchmark::kMillisecond);

static void OneFaceChanged(benchmark::State& state)
{
    const int groups = int(state.range(0));
    EntityStream top;
    std::vector<std::pair<int, RawBytes>> content;
    for (int i = 1; i <= groups; i++) {
        top.Group(i, i, {double(i), 0, 0});
        EntityStream faces;
        for (int f = 0; f < 10; f++)
            faces.Square(1 + f, 1 + 5 * f);
        content.push_back({i, faces});
    }
    // The top is complete after the loop but is sent first, ahead of the definitions it places.
    content.insert(content.begin(), {0, top});
    BenchModel model;
    const double loading = Took([&] {
        model.Load(content);
        model.Sync();
    });
    const int changed = groups / 2;
    double total = 0;
    for (auto _ : state) {
        const double change = Took([&] {
            model.thread->RStartUpdate(std::vector<int>{changed});
            model.thread->RAddEntities(changed, EntityStream().Removing({}).Square(3), {}, "", {});
            model.thread->RFlush(false);
            model.Sync();
        });
        total += change;
        state.SetIterationTime(change);
    }
    // How many changes take as long as one loading: 2 s against a mean of 1 ms gives 2000.
    state.counters["loads in"] = loading / (total / double(state.iterations()));
}
BENCHMARK(OneFaceChanged)
    ->Arg(1'000)
    ->Arg(10'000)
    ->Arg(100'000)
    ->UseManualTime()
    ->Iterations(20)
    ->Unit(benchmark::kMicrosecond);

static void NearestFace(benchmark::State& state)
{
    const int n = int(std::sqrt(double(state.range(0))));
    BenchModel model;
    model.Load({{0, EntityStream::Grid(n)}});
    model.Settle();
    const auto leaves = model.geometry->topggeom->RenderedGeometries();
    // A fixed seed, so each run asks for the same points.
    uint64_t random = 1;
    auto point = [&] {
        auto next = [&] {
            random = random * 6364136223846793005u + 1442695040888963407u;
            // The upper 24 bits over 2^24 lie in [0, 1) and fit a float exactly.
            return float(random >> 40) / float(1 << 24);
        };
        // Drawn one after another, since C++ does not fix the order in which arguments are worked
        // out.
        const float x = next(), y = next(), z = next();
        return engine::Vector3(x * float(n), y * 3, z * float(n));
    };
    // One pass over all leaves, the cost of doing without the index.
    const double asking_all = Took([&] {
        const engine::Vector3 p = point();
        float nearest = 1e9f;
        for (auto& leaf : *leaves)
            nearest = std::min(nearest, leaf->SqrDistanceToPoint(p));
        benchmark::DoNotOptimize(nearest);
    });
    const double start = Seconds();
    for (auto _ : state) {
        const engine::Vector3 p = point();
        auto access = model.geometry->WaitBVHAccess();
        // A box is never farther than what it holds, so a branch whose box is farther than the
        // best leaf so far can be left out.
        benchmark::DoNotOptimize(access->Locate(1e9f, [&](const BVH::Child& node, float) {
            return node.IsLeaf() ? AsGeometry(node).SqrDistanceToPoint(p)
                                 : node.bbox().SqrDistance(p);
        }));
    }
    state.counters["times faster than all"] =
        asking_all / ((Seconds() - start) / double(state.iterations()));
}
BENCHMARK(NearestFace)->Arg(10'000)->Arg(102'400)->Arg(1'000'000);

static void LongestWaitForTheIndex(benchmark::State& state)
{
    constexpr int BATCHES = 1000;
    EntityStream top, squares;
    for (int i = 0; i < BATCHES; i++)
        top.Group(i + 1, 1, {0, double(i), 0});
    for (int i = 0; i < 1000; i++)
        squares.Polygon({{double(i), 0, 0}, {i + 1.0, 0, 0}, {i + 1.0, 0, 1}, {double(i), 0, 1}},
                        {0, 1, 0}, 1 + 5 * i);
    // The time between two reports is that of a batch, and of the readers let in between.
    struct Batches : ILoadingScreen {
        std::atomic<double> longest = 0, last = 0;
        std::atomic<int> done = 0;
        Batches() { Offer<ILoadingScreen>(this); }
        ~Batches() override { TakeBack<ILoadingScreen>(this); }
        void Th_SetBVHTreeEstimate(int, int) override
        {
            const double now = Seconds();
            // The first report has none before it to measure from.
            if (done++ > 0)
                longest = std::max(longest.load(), now - last);
            last = now;
        }
        void Th_BVHTreeComplete() override {}
        void PingCounter(const std::string&, double) override {}
        void ShowWarningBox(const std::string&, const std::string&) override {}
        void RefreshRenderingPage() override {}
        void StartLoadingModel(engine::Ref<engine::SceneObject>) override {}
        void GotOriginalScale(engine::Vector3, engine::Vector3) override {}
        bool Loading() override { return true; }
    };
    for (auto _ : state) {
        // Declared before the model and so destroyed after it: the index may report until the
        // model has ended.
        Batches batches;
        BenchModel model;
        {
            // Nothing goes in until all is queued.
            std::promise<void> go;
            // While a reader holds the lock, the index cannot write. Sync below still returns,
            // since the geometry thread is not held up, and then the batches are let go at once.
            std::thread holder([&] {
                std::shared_lock hold(model.geometry->bvhtree_rwlock);
                go.get_future().wait();
            });
            model.Load({{0, top}, {1, squares}});
            model.Sync();
            go.set_value();
            holder.join();
        }
        double longest = 0;
        int waits = 0;
        // Ends after BATCHES reports, so the index must make at least one for each placed group.
        while (batches.done < BATCHES) {
            // The access is let go within the timing and asked for again at once, so this reader
            // competes with the writer between batches.
            longest =
                std::max(longest, Took([&] { auto access = model.geometry->WaitBVHAccess(); }));
            waits++;
        }
        state.counters["longest wait ms"] = longest * 1000;
        state.counters["longest batch ms"] = batches.longest * 1000;
        state.counters["waits"] = waits;
    }
}
BENCHMARK(LongestWaitForTheIndex)->Iterations(1)->Unit(benchmark::kMillisecond);

// One model for all threads of a run. Thread 0 makes it before the loop and drops it after; the
// library holds the threads together at both ends of the loop, so the others find it there.
static std::unique_ptr<BenchModel> shared_model;
static void TryReadAccess(benchmark::State& state)
{
    if (state.thread_index() == 0)
        shared_model = std::make_unique<BenchModel>();
    // The access ends with the statement, so taking and giving back are both timed.
    for (auto _ : state)
        benchmark::DoNotOptimize(bool(shared_model->geometry->TryReadAccess()));
    if (state.thread_index() == 0)
        shared_model = nullptr;
}
BENCHMARK(TryReadAccess)->Threads(1)->Threads(8)->UseRealTime();

// The yardstick for TryReadAccess: the same try and release on one standard lock.
static void SharedMutex(benchmark::State& state)
{
    static std::shared_mutex mutex;
    for (auto _ : state) {
        std::shared_lock lock(mutex, std::try_to_lock);
        benchmark::DoNotOptimize(lock.owns_lock());
    }
}
BENCHMARK(SharedMutex)->Threads(1)->Threads(8)->UseRealTime();

static void OpenAndClose(benchmark::State& state)
{
    EntityStream top;
    // Every group places definition 1, so the number of places grows while the square stays one.
    for (int i = 1; i <= state.range(0); i++)
        top.Group(i, 1, {double(i), 0, 0});
    BenchModel model;
    model.Load({{0, top}, {1, EntityStream().Square()}});
    model.Settle();
    const auto group = model.geometry->topggeom->children[0];
    double opening = 0, closing = 0;
    for (auto _ : state) {
        // Each round opens and closes the same group, so the next one begins from the same state.
        // The two are summed apart, as the reported time covers both.
        opening += Took([&] {
            model.thread->RNativeOpenGroup(group);
            model.Sync();
        });
        closing += Took([&] {
            model.thread->RNativeCloseGroup(1);
            model.Sync();
        });
    }
    state.counters["open ms"] = opening / double(state.iterations()) * 1000;
    state.counters["close ms"] = closing / double(state.iterations()) * 1000;
}
BENCHMARK(OpenAndClose)->Arg(10'000)->Arg(100'000)->Iterations(5)->Unit(benchmark::kMillisecond);
