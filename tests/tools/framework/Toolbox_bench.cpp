// What two idle hands cost in each frame while the scene grows, and what opening the toolbox costs.

#include <algorithm>
#include <chrono>
#include <cmath>

#include <benchmark/benchmark.h>

#include "ToolTest.h"
#include "engine/physics/Physics.h"

using namespace engine;

ENGINE_COMPONENT(TestTool)

namespace {

using Time = std::chrono::steady_clock;

template <class F>
double Seconds(F work)
{
    const auto start = Time::now();
    work();
    return std::chrono::duration<double>(Time::now() - start).count();
}

struct Run : ToolTest { // its scene, without a test
    using ToolTest::Frames, ToolTest::Heard, ToolTest::PLACE, ToolTest::toolbox, ToolTest::Trigger;
    explicit Run(bool all_icons) : ToolTest(all_icons) {}
    void TestBody() override {}
};

// The hands are read and followed, then the tools have their turn. `tools_us`: that turn alone.
void IdleHands(benchmark::State& state)
{
    Run run(false);
    auto crowd = SceneObject::Create("Crowd");
    const int count = int(state.range(0)), side = int(std::ceil(std::cbrt(count)));
    for (int i = 0; i < count; ++i) { // a block with the hands in its middle, between the boxes
        auto box = SceneObject::Create("Box", crowd->transform);
        box->Add<BoxCollider>()->size = Vector3(0.3f);
        box->transform->SetPosition(Vector3(i % side, i / side % side + 1, i / side / side) -
                                    Vector3(float(side / 2)));
    }
    Run::Frames(3);
    if (Physics::OverlapSphere(Run::PLACE, 1, ~0u, true).empty()) {
        state.SkipWithError("the hands aren't among the boxes");
        return;
    }
    double tools = 0;
    for (auto _ : state) {
        Run::Frames();
        state.SetIterationTime(Seconds([] { Pelmora::_OnNewPosesApplied(); }));
        tools += Seconds([&] { run.toolbox->Run(Pelmora::GetControllers()); });
    }
    run.Trigger(true);
    Run::Frames();
    if (run.Heard().empty())
        state.SkipWithError("the hands held no tool");
    state.counters["tools_us"] = 1e6 * tools / double(state.iterations());
}
BENCHMARK(IdleHands)->Arg(100)->Arg(100000)->Iterations(20000)->UseManualTime()->Unit(
    benchmark::kMicrosecond);

// The icons of the panel are made ready and shown, as when a hand opens it, without label and
// picture. `frame_ms`: the frame after that.
void OpenToolbox(benchmark::State& state)
{
    Run run(true);
    size_t icons = 0;
    double frames = 0;
    for (auto _ : state) {
        const auto start = Time::now();
        run.toolbox->BuildTemporaryMenuOptions([&](const ToolSelectionUI::Icons& shown) {
            state.SetIterationTime(std::chrono::duration<double>(Time::now() - start).count());
            icons = size_t(std::count_if(shown.begin(), shown.end(), [](const Ref<GrayTool>& icon) {
                return icon->object->Active();
            }));
            frames += Seconds([] { Run::Frames(); });
        });
    }
    if (icons == 0)
        state.SkipWithError("the toolbox has no icons");
    state.counters["icons"] = double(icons);
    state.counters["frame_ms"] = 1e3 * frames / double(state.iterations());
}
BENCHMARK(OpenToolbox)->UseManualTime()->Iterations(5000)->Unit(benchmark::kMillisecond);

} // namespace
