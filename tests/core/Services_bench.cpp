// The ways between threads, and the look-up that everyone uses.

#include <deque>
#include <thread>

#include <benchmark/benchmark.h>

#include "core/SceneLoader.h"
#include "core/TwoEndedQueue.h"
#include "engine/scene/Template.h"

namespace {

constexpr int ITEMS = 1'000'000;

void TwoEndedQueueBetweenThreads(benchmark::State& state)
{
    for (auto _ : state) {
        TwoEndedQueue<int> queue;
        std::thread producer([&] {
            for (int i = 0; i < ITEMS; ++i)
                queue.Enqueue(i);
        });
        for (int i = 0; i < ITEMS; ++i)
            benchmark::DoNotOptimize(queue.BlockDequeue());
        producer.join();
    }
    state.SetItemsProcessed(state.iterations() * ITEMS);
}

// What it is measured against: a locked deque, moved out in batches.
void DequeBetweenThreads(benchmark::State& state)
{
    for (auto _ : state) {
        std::mutex lock;
        std::condition_variable arrived;
        std::deque<int> queue;
        std::thread producer([&] {
            for (int i = 0; i < ITEMS; ++i) {
                {
                    std::lock_guard hold(lock);
                    queue.push_back(i);
                }
                arrived.notify_one();
            }
        });
        for (int taken = 0; taken < ITEMS;) {
            std::deque<int> batch;
            {
                std::unique_lock hold(lock);
                arrived.wait(hold, [&] { return !queue.empty(); });
                batch.swap(queue);
            }
            for (int item : batch)
                benchmark::DoNotOptimize(item);
            taken += static_cast<int>(batch.size());
        }
        producer.join();
    }
    state.SetItemsProcessed(state.iterations() * ITEMS);
}

void PostFromEightThreads(benchmark::State& state)
{
    constexpr int THREADS = 8, ACTIONS = 100'000;
    for (auto _ : state) {
        int ran = 0;
        std::vector<std::thread> threads;
        for (int i = 0; i < THREADS; ++i)
            threads.emplace_back([&] {
                for (int action = 0; action < ACTIONS / THREADS; ++action)
                    SceneLoader::OneShotEvent([&ran] { ++ran; });
            });
        for (auto& thread : threads)
            thread.join();
        SceneLoader::WaitForAndRunOneShotEvents();
        if (ran != ACTIONS)
            state.SkipWithError("not everything ran in one drain");
    }
    state.SetItemsProcessed(state.iterations() * ACTIONS);
}

struct Registered : engine::DataAsset {};
engine::Ref<Registered> static_pointer;

void GetFromLocator(benchmark::State& state)
{
    SceneLoader::Register(engine::Ref<Registered>(new Registered));
    for (auto _ : state)
        benchmark::DoNotOptimize(SceneLoader::Get<Registered>());
}

void GetFromStaticPointer(benchmark::State& state)
{
    for (auto _ : state) {
        benchmark::DoNotOptimize(&static_pointer);
        benchmark::DoNotOptimize(engine::Ref<Registered>(static_pointer));
    }
}

BENCHMARK(TwoEndedQueueBetweenThreads)->UseRealTime();
BENCHMARK(DequeBetweenThreads)->UseRealTime();
BENCHMARK(PostFromEightThreads)->UseRealTime();
BENCHMARK(GetFromLocator);
BENCHMARK(GetFromStaticPointer);

} // namespace
