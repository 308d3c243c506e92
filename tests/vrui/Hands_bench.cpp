// What a frame's update of both hands costs, each inside 20 colliders with trackers, while the rest
// of the scene grows. `ratio`: to the two searches among the colliders alone.

#include <chrono>

#include <benchmark/benchmark.h>

#include "core/EndRun.h"
#include "engine/frame/Frame.h"
#include "engine/physics/Physics.h"
#include "vrui/TestManager.h"

using namespace engine;

namespace {

struct Crowd {
    static constexpr int NEAR = 20;
    Ref<SceneObject> root = SceneObject::Create("Crowd");
    TestManager* manager;

    explicit Crowd(int colliders)
    {
        auto made = std::make_unique<TestManager>();
        manager = made.get();
        Pelmora::_UseManager(std::move(made));
        Pelmora::GetControllers();
        for (int hand : {0, 1})
            manager->objects[hand]->transform->SetPosition({float(hand), 1, 0});
        for (int i = 0; i < colliders; ++i) {
            auto object = SceneObject::Create("Box", root->transform);
            const auto box = object->Add<BoxCollider>();
            box->size = Vector3(0.3f);
            if (i < 2 * NEAR) {
                object->transform->SetPosition({float(i % 2), 1 + 0.001f * float(i), 0});
                // Any component will do.
                Controller::HoverTracker(box).onMoveOver.Add([](Controller&) {});
            } else {
                object->transform->SetPosition(
                    {float(i % 100), float(i / 100 % 100), 5.0f + float(i / 10000)});
            }
        }
        Frame::Step(1 / 72.0);
        Pelmora::_OnNewPosesApplied();
    }
    ~Crowd()
    {
        DestroyNow(root);
        for (auto& object :
             {manager->objects[0], manager->objects[1], manager->head_transform->object})
            DestroyNow(object);
        EndRun();
        Frame::Step(0);
    }
};

void UpdateHands(benchmark::State& state)
{
    using Time = std::chrono::steady_clock;
    Crowd crowd(int(state.range(0)));
    Time::duration update{}, queries{};
    for (auto _ : state) {
        const auto begin = Time::now();
        Pelmora::_OnNewPosesApplied();
        const auto middle = Time::now();
        for (float hand : {0.0f, 1.0f})
            benchmark::DoNotOptimize(Physics::OverlapSphere({hand, 1, 0}, 0.02f, ~0u, true));
        queries += Time::now() - middle;
        update += middle - begin;
        state.SetIterationTime(std::chrono::duration<double>(middle - begin).count());
    }
    state.counters["ratio"] = double(update.count()) / double(queries.count());
}
BENCHMARK(UpdateHands)->Arg(100)->Arg(10000)->Arg(100000)->UseManualTime();

} // namespace
