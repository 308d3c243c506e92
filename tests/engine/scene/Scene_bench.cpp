// What does nothing costs nothing; a reader pays for its own ancestors alone; a copy costs little
// more than making the same by hand.
#include <benchmark/benchmark.h>

#include "engine/frame/Frame.h"
#include "engine/scene/Template.h"

using namespace engine;

namespace {

class Idle : public Component { // no overridden callbacks
public:
    int number = 0;
    std::string text;
    Ref<SceneObject> other;
};
BOOST_DESCRIBE_STRUCT(Idle, (Component), (number, text, other))
ENGINE_COMPONENT(Idle)

Ref<SceneObject> MakeDialog(int objects)
{
    // The first nine cells hang on the root itself; each tenth step begins a new row. With 300
    // that makes the root, 299 cells and 29 rows, 329 objects in all.
    auto root = SceneObject::Create("dialog");
    auto row = root;
    for (int i = 1; i < objects; i++) {
        if (i % 10 == 0)
            row = SceneObject::Create("row", root->transform);
        auto cell = SceneObject::Create("cell", row->transform)->Add<Idle>();
        cell->text = "text";
        // Points back to the root, so a copy has a reference to redirect in each cell.
        cell->other = root;
    }
    return root;
}

void IdleFrame(benchmark::State& state)
{
    auto root = SceneObject::Create("root");
    for (int i = 0; i < state.range(0); i++)
        SceneObject::Create("o", root->transform)->Add<Idle>();
    // The first frame after creation runs outside the timing, leaving only steady frames to be
    // measured.
    Frame::Step(0);
    for (auto _ : state)
        Frame::Step(1 / 72.0);
    DestroyNow(root);
    Frame::Step(0);
}
// A thousand times the objects should take about the same time per frame, if idle ones cost
// nothing.
BENCHMARK(IdleFrame)->Arg(100)->Arg(100'000);

void EndSiblingsOneByOne(benchmark::State& state) // and the roots of a scene
{
    for (auto _ : state) {
        state.PauseTiming();
        auto root = SceneObject::Create("root");
        for (int i = 0; i < state.range(0); i++)
            SceneObject::Create("o", root->transform);
        // The second half needs a scene of its own, made active so that the new roots land in it
        // and go with its unloading.
        Scene& scene = Scenes::LoadAdditive("Roots");
        Scenes::SetActive(scene);
        for (int i = 0; i < state.range(0); i++)
            SceneObject::Create("o");
        state.ResumeTiming();
        for (auto& child : root->transform->Children())
            DestroyNow(child->object);
        Scenes::Unload(scene);
        state.PauseTiming();
        DestroyNow(root);
        Frame::Step(0);
        state.ResumeTiming();
    }
}
// Four times the objects should take about four times as long. About sixteen times would mean that
// each end searches through all its siblings.
BENCHMARK(EndSiblingsOneByOne)->Arg(20'000)->Arg(80'000)->Unit(benchmark::kMillisecond);
ENGINE_SCENE("Roots", [](Scene&) {})

void MoveRootReadLeaf(benchmark::State& state)
{
    auto root = SceneObject::Create("root");
    Ref<Transform> leaf = root->transform;
    for (int i = 0; i < 5; i++)
        leaf = SceneObject::Create("chain", leaf)->transform;
    for (int i = 0; i < state.range(0); i++)
        SceneObject::Create("o", root->transform);
    float x = 0;
    for (auto _ : state) {
        // A new x each time, so the leaf's place, five levels further down, can't be answered from
        // the last read.
        root->transform->SetLocalPosition({x += 1, 0, 0});
        benchmark::DoNotOptimize(leaf->Position());
    }
    DestroyNow(root);
    Frame::Step(0);
}
// The 100'000 siblings are moved along with the root but never read, so both sizes should take
// about the same time.
BENCHMARK(MoveRootReadLeaf)->Arg(0)->Arg(100'000);

// The measure for InstantiateDialog, which makes the same dialog of 300 by copying. Ending it is
// kept out of the timing in both.
void MakeByHand(benchmark::State& state)
{
    for (auto _ : state) {
        auto dialog = MakeDialog(300);
        state.PauseTiming();
        DestroyNow(dialog);
        Frame::Step(0);
        state.ResumeTiming();
    }
}
BENCHMARK(MakeByHand);
void InstantiateDialog(benchmark::State& state)
{
    auto source = MakeDialog(300);
    for (auto _ : state) {
        auto dialog = Instantiate(source);
        state.PauseTiming();
        DestroyNow(dialog);
        Frame::Step(0);
        state.ResumeTiming();
    }
    DestroyNow(source);
    Frame::Step(0);
}
BENCHMARK(InstantiateDialog);

} // namespace
