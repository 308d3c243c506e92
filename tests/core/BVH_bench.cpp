// The spatial index: how much faster than asking each leaf, what insertion costs in every order,
// and how searches on many threads get on while the tree changes.

#include "core/BVH.h"

#include <ctime>
#include <random>
#include <thread>

#include <benchmark/benchmark.h>

using engine::Vector3;

namespace {

struct Leaf : BVHNodeBase {
    explicit Leaf(const BBox& box) : BVHNodeBase(box) {}
};

enum Order { RANDOM, ROW, WALL, ONE_PLACE };

std::vector<std::shared_ptr<BVHNodeBase>> Leaves(int count, Order order)
{
    std::mt19937 random(1);
    const float side = std::cbrt(count) * 0.01f;
    auto uniform = [&] { return random() / 4294967296.0f * side; };
    const int width = static_cast<int>(std::sqrt(count));
    std::vector<std::shared_ptr<BVHNodeBase>> leaves;
    for (int i = 0; i < count; ++i) {
        Vector3 at(0);
        if (order == RANDOM)
            at = {uniform(), uniform(), uniform()};
        else if (order == ROW)
            at.x = i * 0.005f;
        else if (order == WALL)
            at = {i % width * 0.005f, i / width * 0.005f, 0};
        leaves.push_back(std::make_shared<Leaf>(BBox(at, at + 0.005f)));
    }
    return leaves;
}

struct Filled {
    std::vector<std::shared_ptr<BVHNodeBase>> leaves;
    BVH tree;
    explicit Filled(int count, Order order = RANDOM) : leaves(Leaves(count, order))
    {
        for (const auto& leaf : leaves)
            tree.AddObject(leaf);
    }
};

Vector3 SomePoint(std::mt19937& random, int count)
{
    const float side = std::cbrt(count) * 0.01f;
    auto uniform = [&] { return random() / 4294967296.0f * side; };
    const float x = uniform(), y = uniform(), z = uniform();
    return {x, y, z};
}

constexpr float FAR = std::numeric_limits<float>::infinity();

void Search(const BVH& tree, Vector3 p)
{
    benchmark::DoNotOptimize(tree.Locate(
        FAR, [p](const BVH::Child& node, float) { return node.bbox().SqrDistance(p); }));
}

void Locate(benchmark::State& state)
{
    const int count = static_cast<int>(state.range(0));
    const Filled filled(count);
    std::mt19937 random(2);
    for (auto _ : state)
        Search(filled.tree, SomePoint(random, count));
}

void AskEach(benchmark::State& state)
{
    const int count = static_cast<int>(state.range(0));
    const auto leaves = Leaves(count, RANDOM);
    std::mt19937 random(2);
    for (auto _ : state) {
        const Vector3 p = SomePoint(random, count);
        float least = FAR;
        for (const auto& leaf : leaves)
            least = std::min(least, leaf->bbox().SqrDistance(p));
        benchmark::DoNotOptimize(least);
    }
}

void Insert(benchmark::State& state, Order order)
{
    const auto leaves = Leaves(static_cast<int>(state.range(0)), order);
    for (auto _ : state) {
        auto tree = std::make_unique<BVH>();
        for (const auto& leaf : leaves)
            tree->AddObject(leaf);
        state.PauseTiming();
        state.counters["height"] = tree->Height();
        tree.reset();
        state.ResumeTiming();
    }
}

void InsertAtOnce(benchmark::State& state, Order order)
{
    const int count = static_cast<int>(state.range(0));
    const auto leaves = Leaves(count, order);
    for (auto _ : state) {
        auto tree = std::make_unique<BVH>();
        BVH::ObjectsAdder(*tree).AddObjects(count, [&](int i) { return leaves[i]; });
        state.PauseTiming();
        state.counters["height"] = tree->Height();
        constexpr int SEARCHES = 100'000;
        std::mt19937 random(2);
        const auto start = std::chrono::steady_clock::now();
        for (int i = 0; i < SEARCHES; ++i)
            Search(*tree, leaves[random() % count]->bbox().Center() + 0.01f);
        const std::chrono::duration<double, std::nano> all =
            std::chrono::steady_clock::now() - start;
        state.counters["ns a search"] = all.count() / SEARCHES;
        tree.reset();
        state.ResumeTiming();
    }
}

double ProcessorSeconds()
{ // of the calling thread
    timespec used{};
    clock_gettime(CLOCK_THREAD_CPUTIME_ID, &used);
    return used.tv_sec + used.tv_nsec * 1e-9;
}

// On so many threads, while one more inserts and removes. On a busy machine the threads don't all
// run all the time: then compare how much each second of a processor gets done.
void SearchWhileItChanges(benchmark::State& state)
{
    constexpr int COUNT = 1000000;
    static Filled filled(COUNT);
    for (auto _ : state) {
        std::atomic<bool> done = false;
        std::atomic<double> searches = 0, seconds = 0;
        double changes = 0;
        std::vector<std::thread> threads;
        for (int i = 0; i < state.range(0); ++i)
            threads.emplace_back([&, i] {
                std::mt19937 random(i);
                int own = 0;
                for (; !done; ++own)
                    Search(filled.tree, SomePoint(random, COUNT));
                searches += own;
                seconds += ProcessorSeconds();
            });
        threads.emplace_back([&] {
            std::mt19937 random(99);
            for (; !done; ++changes) {
                auto& leaf = filled.leaves[random() % COUNT];
                filled.tree.RemoveObject(*leaf);
                const Vector3 at = SomePoint(random, COUNT);
                leaf = std::make_shared<Leaf>(BBox(at, at + 0.005f));
                filled.tree.AddObject(leaf);
            }
        });
        std::this_thread::sleep_for(std::chrono::seconds(2));
        done = true;
        for (auto& thread : threads)
            thread.join();
        state.counters["searches"] = searches.load();
        state.counters["in_a_processor_second"] = searches.load() / seconds.load();
        state.counters["changes"] = changes;
    }
}

} // namespace

BENCHMARK(Locate)->Arg(10000)->Arg(100000)->Arg(1000000);
BENCHMARK(AskEach)->Arg(10000)->Arg(100000)->Arg(1000000);
BENCHMARK_CAPTURE(Insert, random, RANDOM)
    ->RangeMultiplier(10)
    ->Range(10000, 1000000)
    ->Unit(benchmark::kMillisecond);
BENCHMARK_CAPTURE(Insert, in_a_row, ROW)
    ->RangeMultiplier(10)
    ->Range(10000, 1000000)
    ->Unit(benchmark::kMillisecond);
BENCHMARK_CAPTURE(Insert, as_a_wall, WALL)
    ->RangeMultiplier(10)
    ->Range(10000, 1000000)
    ->Unit(benchmark::kMillisecond);
BENCHMARK_CAPTURE(Insert, at_one_place, ONE_PLACE)
    ->RangeMultiplier(10)
    ->Range(10000, 1000000)
    ->Unit(benchmark::kMillisecond);
BENCHMARK_CAPTURE(InsertAtOnce, random, RANDOM)->Arg(1000000)->Unit(benchmark::kMillisecond);
BENCHMARK_CAPTURE(InsertAtOnce, as_a_wall, WALL)->Arg(1000000)->Unit(benchmark::kMillisecond);
BENCHMARK(SearchWhileItChanges)->Arg(1)->Arg(7)->Iterations(1)->Repetitions(3)->UseRealTime();
