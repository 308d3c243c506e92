// What a frame costs in which a tool carries something, and what a thousand uses leave behind.

#include <benchmark/benchmark.h>

#include "tools/snapping/BenchModel.h"
#include "tools/transform/T_Move.h"
#include "tools/transform/T_MoveFreehand.h"
#include "tools/transform/TransformTest.h"

using namespace engine;

namespace {

// A test fixture used as a plain object: nothing runs it as a test, and TestBody is there only
// because the base demands one. The names are brought in by using, or called through this, because
// the base depends on Tool and isn't searched for them otherwise.
template <class Tool>
struct Program : TransformTest<Tool> {
    using Base = TransformTest<Tool>;
    using Base::Frames;
    using Base::Hand;
    using Base::SettledFrames;
    using Base::tool;

    // SetUp is called from the body, when the object already counts as a Program, so virtual calls
    // made on the way reach the Prepare below.
    explicit Program(const peers::Model& model)
    {
        this->SetUp();
        this->Load(model);
    }
    void TestBody() override {}
    void Prepare(Tool& made) override
    {
        made.groupsMoveMeshPrefab = made.groupsCopyMeshPrefab = this->GroupCopy();
    }
    // Leaves the trigger pressed, so that each later DragFrame carries what was taken. It throws
    // if the tool isn't in use, since the times of an idle hand would look like very good ones.
    void TakeSelected(const std::vector<int>& ids)
    {
        this->selection().SetSelection(ids, {});
        this->Hold({0, 3, 0});
        this->Trigger(true);
        SettledFrames(5); // the copy has come
        if (!this->InUse())
            throw std::runtime_error("nothing was taken");
    }
    int FirstGroup() { return this->Root().geometry->topggeom->children.at(0)->gdef->group_id; }
    void DragFrame()
    {
        // One millimetre further in each frame, so that no frame can reuse the last one's place: x
        // runs from 0.001 to 0.499, falls to 0 at frame 500 and starts again.
        this->MoveTo({0.001 * (++frame % 500), 1.5, 3}); // before the eyes
        Frames(1);
    }
    double SecondsOfDragFrame() // the tool's part: nothing is drawn
    {
        const auto camera = Camera::Main();
        camera->SetEnabled(false);
        std::vector<double> times(300);
        for (double& time : times) {
            const double start = Seconds();
            DragFrame();
            time = Seconds() - start;
        }
        camera->SetEnabled(true);
        // Puts the time with index 30 of 300 where sorting would, so about a tenth of the frames
        // were faster. Such a low rank leaves out the frames that something else held up, and
        // isn't as chancy as the minimum.
        std::nth_element(times.begin(), times.begin() + 30, times.end());
        return times[30]; // others use the machine, too
    }
    DrawCounters Drawn(int frames)
    {
        for (int i = 0; i < 10; ++i) // the first ones prepare what lasts
            DragFrame();
        // The result is dropped on purpose: what the ten frames before have counted must not be
        // added to the frames asked for.
        TakeDrawCounters();
        for (int i = 0; i < frames; ++i)
            DragFrame();
        return TakeDrawCounters();
    }

private:
    int frame = 0;
};

// As the one group of the model, 7; two triangles each.
peers::Model TiledGroup(int side)
{
    peers::ModelWriter writer;
    writer.clear_values = {0, 0, 1, 0};
    auto& top = writer.AddDefinition("top").content;
    auto& tiles = writer.AddDefinition("tiles");
    for (double x = 0; x < side; ++x)
        for (double y = 0; y < side; ++y)
            tiles.content.AddPolygon(
                {{{x, y, 0}, {x, y + 1, 0}, {x + 1, y + 1, 0}, {x + 1, y, 0}}});
    // Set right before the group is added, so that the group gets the 7 that CarryGroup selects.
    // At a tenth of the size, 10 squares a side make a group 1 long and 316 make one 31.6 long,
    // with 99,856 squares.
    top.next_id = 7;
    top.AddGroup(tiles.id, peers::Placement::At({0, 0, 0}, 0, 0.1));
    return writer.Finish();
}

template <class Tool>
void CarryGroup(benchmark::State& state) // of so many squares along a side
{
    constexpr int FRAMES = 100;
    // Each Tool has its own, as statics of a template do, so T_Move and T_MoveFreehand are each
    // compared with their own run of 10 squares a side.
    static double few = 0;
    for (auto _ : state) {
        Program<Tool> program(TiledGroup(int(state.range(0))));
        program.TakeSelected({7});
        const double took = program.SecondsOfDragFrame();
        if (few == 0)
            few = took;
        state.counters["ms"] = took * 1e3;
        state.counters["to few faces"] = took / few;
        // An average over the frames. If it grew with the number of squares, the mesh would be
        // going to the graphics card again while it is carried.
        state.counters["bytes sent"] = double(program.Drawn(FRAMES).uploaded) / FRAMES;
    }
}
BENCHMARK(CarryGroup<T_Move>)->Arg(10)->Arg(316)->Iterations(1)->Unit(benchmark::kSecond);
BENCHMARK(CarryGroup<T_MoveFreehand>)->Arg(10)->Arg(316)->Iterations(1)->Unit(benchmark::kSecond);

template <class Tool>
void CarryInTown(benchmark::State& state)
{
    static double small = 0;
    for (auto _ : state) {
        Program<Tool> program(peers::MakeTown(int(state.range(0))));
        // One group is carried in either town, so the ratio shows what the surroundings add.
        program.TakeSelected({program.FirstGroup()});
        const double took = program.SecondsOfDragFrame();
        if (small == 0)
            small = took;
        state.counters["ms"] = took * 1e3;
        state.counters["to a small town"] = took / small;
    }
}
BENCHMARK(CarryInTown<T_Move>)->Arg(1)->Arg(10)->Iterations(1)->Unit(benchmark::kSecond);
BENCHMARK(CarryInTown<T_MoveFreehand>)->Arg(1)->Arg(10)->Iterations(1)->Unit(benchmark::kSecond);

void CopyFaces(benchmark::State& state) // ten, so many times
{
    for (auto _ : state) {
        peers::ModelWriter writer;
        writer.clear_values = {0, 0, 1, 0};
        auto& content = writer.AddDefinition("tiles").content;
        std::vector<int> ids;
        for (double x = 0; x < 20; x += 2)
            ids.push_back(
                content.AddPolygon({{{x, 0, 0}, {x, 1, 0}, {x + 1, 1, 0}, {x + 1, 0, 0}}}));
        Program<T_Move> program(writer.Finish());
        program.TakeSelected(ids);
        // One notch of the wheel for each time, while the ten faces are still held.
        for (int i = 0; i < state.range(0); ++i)
            program.tool->MoveScrollWheel(program.Hand(), true);
        // Of a single frame. Comparing the runs for 1 and 10 tells whether the draws grow with the
        // copies.
        state.counters["draws"] = program.Drawn(1).draws;
    }
}
BENCHMARK(CopyFaces)->Arg(1)->Arg(10)->Iterations(1)->Unit(benchmark::kSecond);

} // namespace
