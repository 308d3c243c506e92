// What it costs to point at animated groups, to click them, and to let them move.

#include <benchmark/benchmark.h>

#include "dyncomp/AnimationTest.h"
#include "dyncomp/Components.h"
#include "tools/snapping/BenchModel.h"

using namespace engine;
using peers::Block;

// Measures how the cost of clicking, playing, searching and drawing grows with the size of the
// model. Most benchmarks run once with a small and once with a large argument, and report the
// larger run's time as a multiple of the smaller one's. That first time is kept in static
// variables, so the order of the arguments matters. Some build components without a model, some a
// scene with a grid of blocks, and one runs the whole tool as the tests do.
ENGINE_SCENE("Scene 1", BuildSnapTestScene)

namespace {

// What the first, smaller run took, by the benchmark's name.
double Times(benchmark::State& state, const char* what, double took)
{
    // Lives as long as the process, so that later runs can be compared with the first. emplace
    // leaves a known entry as it is: the first run of a name gets took / took = 1, and a later one
    // its ratio to that. Names must therefore differ between benchmarks.
    static std::map<std::string, double> first;
    const auto [known, is_first] = first.emplace(what, took);
    state.counters["ms"] = took * 1e3;
    return took / known->second;
}

std::vector<Block> Grid(int count)
{
    std::vector<Block> blocks;
    for (int i = 0; i < count; ++i)
        blocks.push_back({.at = {double(i % 100), double(i / 100) + 3, 0},
                          .size = 0.5,
                          .animation = peers::Animation{0, 0, 1}});
    return blocks;
}

// Makes the test fixture usable outside a test: the using lines open its protected members, and
// the constructor does the set-up that the test runner would otherwise call. TestBody is pure
// virtual in the base, so it needs a body before an object can be made.
struct Program : AnimationTest { // the tool in its scene
    using AnimationTest::Frames;
    using AnimationTest::Load;
    using AnimationTest::Root;
    using AnimationTest::SettledFrames;
    using AnimationTest::tool;
    Program() { SetUp(); }
    void TestBody() override {}
    Controller& Ctrl() { return Hand(); }
};

} // namespace

static void ClickAmongSiblings(benchmark::State& state)
{
    for (auto _ : state) {
        std::vector<::Group> siblings;
        for (int i = 0; i < int(state.range(0)); ++i) {
            std::vector<std::string> attrs{"_name",   "s" + std::to_string(i), "x", "0",
                                           "onclick", "animate(x,0,10)"};
            // Ten formulas for each sibling, by turns "x+3" and one that reads the width of the
            // group around. With 10,000 siblings that makes 100,000 formulas beside the one
            // component that is clicked.
            for (int k = 0; k < 10; ++k) {
                const std::string name = "f" + std::to_string(k);
                attrs.insert(attrs.end(), {name, "1", "_" + name + "_formula",
                                           k % 2 ? "parent!width*2+x" : "x+3"});
            }
            siblings.push_back(MakeComponent(attrs));
        }
        // Takes a copy of the list, so siblings[0] below is still the group that now has this
        // parent. Its width is what "parent!width" reads.
        const ::Group around = MakeComponent({"width", "10"}, siblings);
        auto click = [&] {
            // Keeps the compiler from dropping a call whose result isn't used.
            benchmark::DoNotOptimize(
                AnimationContext::IsComplexAnimation(siblings[0], [](auto&) {}));
        };
        click(); // the first one also gets its memory from the system
        state.counters["times the first"] = Times(state, "click", Took(click));
    }
}
BENCHMARK(ClickAmongSiblings)->Arg(100)->Arg(10'000)->Iterations(1)->Unit(benchmark::kSecond);

static void FrameOfAPlay(benchmark::State& state) // with so many formulas that follow
{
    for (auto _ : state) {
        const BenchScene scene(peers::MakeBlocks(Grid(int(state.range(0)))));
        const auto& blocks = scene.geometry->topggeom->children;
        // The first block is named "a" and its click moves x; the others each have a formula that
        // follows a!x. They get their attributes before the context is built from them.
        for (size_t i = 0; i < blocks.size(); ++i)
            blocks[i]->gdef->dyn_comp_attrs = std::make_shared<DynCompAttrs>(
                i == 0 ? std::vector<std::string>{"_name", "a", "x", "0", "onclick",
                                                  "animatecustom(x,1e9,0,0,0,10)"}
                       : std::vector<std::string>{"x", "0", "_x_formula", "a!x*2+1"});
        auto context = AnimationContext::IsComplexAnimation(blocks[0], [](auto&) {});
        auto play = ComplexAnimation(Animator::FindAnimator(blocks[0]), *context, [](auto&) {});
        // Counted after the play has been made, so that "made" below tells what the single
        // HandleDrag creates and not what the start of the play does.
        const int meshes = LiveCount<Mesh>(), objects = LiveCount<SceneObject>();
        state.counters["times the first"] =
            Times(state, "frame", Took([&] { play->HandleDrag(*Controller::GetController(1)); }));
        state.counters["made"] = LiveCount<Mesh>() - meshes + LiveCount<SceneObject>() - objects;
        // The play is let go before the animators that it moves are deactivated.
        play = nullptr;
        Animator::DeactivateAll();
    }
}
BENCHMARK(FrameOfAPlay)->Arg(10)->Arg(1000)->Iterations(1)->Unit(benchmark::kSecond);

static void SearchAndHover(benchmark::State& state) // among so many places
{
    for (auto _ : state) {
        const BenchScene scene(peers::MakeBlocks(Grid(int(state.range(0)))));
        const Controller& hand = *Controller::GetController(1);
        const auto finder = std::make_shared<AnimationFinder>();
        auto search = [&] {
            finder->TryFind(hand, 0.03f);
            inner::WaitUntilIdle(60);
        };
        // Not measured, so that finding the definitions doesn't count towards the search.
        search(); // finds the definitions
        state.counters["search, times the first"] = Times(state, "search", Took(search));
        // The main thread's part alone, while the worker has enough to do.
        const double hover = Took([&] { finder->TryFind(hand, 0.03f); });
        // The hover above has left the worker busy; it must finish before the scene goes at the
        // end of this round.
        inner::WaitUntilIdle(60);
        state.counters["hover, us"] = hover * 1e6;
        // Set in the first run alone, which therefore gives 1. Times isn't used here, because it
        // would overwrite the search's "ms" with the hover's.
        static double first_hover = hover;
        state.counters["hover, times the first"] = hover / first_hover;
    }
}
BENCHMARK(SearchAndHover)->Arg(100)->Arg(10'000)->Iterations(1)->Unit(benchmark::kSecond);

static void DrawBoxes(benchmark::State& state) // in a still frame
{
    for (auto _ : state) {
        const BenchScene scene(peers::MakeBlocks(Grid(int(state.range(0)))));
        const Controller& hand = *Controller::GetController(1);
        const auto finder = std::make_shared<AnimationFinder>();
        finder->TryFind(hand, 0.03f);
        inner::WaitUntilIdle(60);
        auto camera = SceneObject::Create("Camera")->Add<Camera>();
        const AnimationFinder::Looks looks{
            Resource<Mesh>("Cube"), Resource<Material>("Overlays/Tint"), {}};
        // As many matrices as there are boxes. Copying them is the measure for the drawing, so the
        // ratio depends less on how fast the machine is.
        std::vector<Matrix4x4> matrices(size_t(state.range(0)), Matrix4x4(1));
        double draw = 0, copy = 0;
        constexpr int FRAMES = 200;
        for (int i = 0; i < FRAMES; ++i) {
            Frame::Step(1 / 72.0);
            finder->DrawOthers();
            double start = Seconds();
            finder->DrawAnimationBoxes(*camera, looks);
            const double drawn = Seconds();
            const auto copied = matrices;
            benchmark::DoNotOptimize(copied.data());
            // The first frame is left out of both sums, as it may include work that later frames
            // don't repeat.
            if (i > 0) {
                copy += Seconds() - drawn;
                draw += drawn - start;
            }
        }
        state.counters["us"] = draw / FRAMES * 1e6;
        state.counters["times copying"] = draw / copy;
        DestroyNow(camera->object);
    }
}
BENCHMARK(DrawBoxes)->Arg(10'000)->Iterations(1)->Unit(benchmark::kSecond);

static void FrameInWhichAPlayStarts(benchmark::State& state) // in a town of that size
{
    for (auto _ : state) {
        Program program;
        program.Load(peers::MakeTown(int(state.range(0))));
        // Searches the tree of groups with a list instead of recursion and stops at the first one
        // with an animation. The town must have one, or door stays null and is passed on to
        // StartAnimation.
        std::vector<::Group> open{program.Root().geometry->topggeom};
        ::Group door;
        while (!open.empty() && !door) {
            const auto next = open.back();
            open.pop_back();
            if (next->gdef->animation)
                door = next;
            open.insert(open.end(), next->children.begin(), next->children.end());
        }
        // Shared by the whole process, so it is set back to true at the end of the round.
        Display::seen = false;
        program.SettledFrames(400); // the shadows are there
        auto frame = [&] {
            const double start = Seconds();
            program.Frames(1);
            return Seconds() - start;
        };
        // Measured before the click, in the same scene, to have something to hold the slowest
        // frame against.
        const double still = frame();
        program.tool->plays.StartAnimation(true, door, program.Ctrl());
        program.tool->plays.StartUsingTool(program.Ctrl());
        double slowest = 0;
        for (int i = 0; i < 5; ++i) // until the slot's faces have arrived
            slowest = std::max(slowest, frame());
        state.counters["still, ms"] = still * 1e3;
        state.counters["slowest of the first five, ms"] = slowest * 1e3;
        program.SettledFrames(60);
        Display::seen = true;
    }
}
BENCHMARK(FrameInWhichAPlayStarts)->Arg(1)->Arg(10)->Iterations(1)->Unit(benchmark::kSecond);

static void NumberInALongWord(benchmark::State& state)
{
    for (auto _ : state) {
        // The worst kind of word for a reader of numbers, as an "e" may begin an exponent but no
        // digit ever comes. A hundred times the length should take about a hundred times as long;
        // a reader that started over at each letter would take about ten thousand times.
        const std::u16string word(size_t(state.range(0)), u'e');
        state.counters["times the first"] = Times(
            state, "word",
            Took([&] { benchmark::DoNotOptimize(DoubleOrString::FromString(word).AsDouble()); }));
        // Must come after Times, which sets the same counter; what remains to be read is the
        // ratio.
        state.counters["ms"] = 0;
    }
}
BENCHMARK(NumberInALongWord)->Arg(1000)->Arg(100'000)->Iterations(1)->Unit(benchmark::kSecond);
