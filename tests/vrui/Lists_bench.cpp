// Lists whose lines exist only near what shows: a still frame and a far jump, without what building
// a line costs. And the log console in a flood of messages.

#include <thread>

#include <benchmark/benchmark.h>

#include "core/SceneLoader.h"
#include "engine/frame/Frame.h"
#include "engine/frame/Log.h"
#include "vrui/LazyListTest.h"

using namespace engine;

namespace {

constexpr float LINE = 40;

struct LongList : LazyListRig {
    explicit LongList(int lines)
    {
        for (int i = 0; i < lines; ++i)
            list->AddItem(float(i) * LINE, float(i + 1) * LINE,
                          [this](Ref<RectTransform>, float, float) { return list->object; });
        Draw();
        list->DontDestroy(list->object); // stands for all lines
    }
    ~LongList() { list->ClearItemsList(); }
};

void StillFrame(benchmark::State& state)
{
    LongList list(int(state.range(0)));
    for (auto _ : state) {
        list.list->UpdateOnNextPreCull();
        list.Draw();
    }
}
void FarJump(benchmark::State& state)
{
    const float far = float(state.range(0) - 100) * LINE;
    LongList list(int(state.range(0)));
    bool down = false;
    for (auto _ : state)
        list.ScrollTo((down = !down) ? far : 0);
}
BENCHMARK(StillFrame)->Arg(1000)->Arg(100000)->Arg(1000000);
BENCHMARK(FarJump)->Arg(1000)->Arg(100000)->Arg(1000000);

// 10,000 messages from four threads in one frame; with and without a console that lists them.
void Flood(benchmark::State& state)
{
    constexpr int THREADS = 4, EACH = 2500;
    Ref<SceneObject> console;
    if (state.range(0))
        console = Instantiate(Resource<SceneObject>("PelmoraUI/Log Console"));
    Frame::Step(0);
    for (auto _ : state) {
        std::vector<std::thread> threads;
        for (int t = 0; t < THREADS; ++t)
            threads.push_back(StartThread("logs", [] {
                for (int i = 0; i < EACH; ++i)
                    Log::Info("A line of the usual length, from a thread that has much to say");
            }));
        for (auto& thread : threads)
            thread.join();
        SceneLoader::WaitForAndRunOneShotEvents(0);
    }
    state.SetItemsProcessed(state.iterations() * THREADS * EACH);
    if (console)
        DestroyNow(console);
}
BENCHMARK(Flood)->Arg(0)->Arg(1)->Unit(benchmark::kMillisecond)->UseRealTime();

} // namespace
