// What it costs to scale and to sculpt in large models.

#include <benchmark/benchmark.h>

#include "tools/snapping/BenchModel.h"
#include "tools/transform/ScaleBox.h"
#include "tools/transform/T_Rotate.h"
#include "tools/transform/T_Scale.h"
#include "tools/transform/T_Smoove.h"
#include "tools/transform/TransformTest.h"

using namespace engine;

ENGINE_SCENE("Scene 1", BuildSnapTestScene)

namespace {

// So many in a row, half a metre each; the ground that they make has a hole nowhere.
void AddTiles(peers::Entities& content, int count)
{
    // The smallest square that holds them all; the last row may stay short. For 1,000 tiles the
    // side is 32, which gives 31 full rows and 8 tiles in the next.
    const int side = int(std::ceil(std::sqrt(double(count))));
    constexpr double SIZE = 0.5;
    for (int i = 0; i < count; ++i) {
        // Multiples of 0.5 are exact in binary, so neighbours get identical corners and no gap can
        // come from rounding.
        const double x = SIZE * (i % side), y = SIZE * (i / side);
        content.AddPolygon(
            {{{x, y, 0}, {x + SIZE, y, 0}, {x + SIZE, y + SIZE, 0}, {x, y + SIZE, 0}}});
    }
}
peers::Model Tiles(int count)
{
    peers::ModelWriter writer;
    AddTiles(writer.AddDefinition("tiles").content, count);
    return writer.Finish();
}
// More than enough: 100,000 tiles lie 317 in a row, 158.5 metres, and the diagonal of that is
// about 224.
constexpr float EVERYTHING = 1000; // metres

// The centre is an edge whose two ends coincide, that is, a single point. The two directions
// across span the level plane in which the tiles lie.
SculptParameters Parameters(const Vector3d& center, float radius, float longest)
{
    return {.center = std::make_shared<const CenterEdges>(std::vector<SymEdge>{{center, center}}),
            .radius = radius,
            .longest = longest,
            .across1 = {1, 0, 0},
            .across2 = {0, 0, 1}};
}

// The program as far up as the tool, which is called as the driver calls it.
template <class Tool>
class Held : public TransformTest<Tool> {
public:
    explicit Held(const peers::Model& model)
    {
        this->SetUp();
        this->Load(model);
        Camera::Main()->SetEnabled(false); // pictures are measured elsewhere
    }
    void TestBody() override {}
    // Seconds for one call of a tool's handler between the start and end of overlay drawing, which
    // are timed with it. The engine takes no step here, so nothing else of a frame is in the
    // figure. Since Took decides how often this runs, the handler must bear being repeated with
    // the hand at rest.
    template <class F>
    double Frame(F&& run)
    {
        return Took([&] {
            OverlayDrawing::BeginDrawing();
            run();
            OverlayDrawing::EndDrawing();
        });
    }
};

struct HeldScale : Held<T_Scale> {
    using Held::Held;
    void Prepare(T_Scale& scale) override
    {
        auto handle = SceneObject::Create("Handle");
        handle->transform->SetLocalScale(Vector3(0.02f));
        scale.scaleBoxPrefab = handle->Add<O_Pointer>();
    }
    double HoverWith(int faces)
    {
        // The second call on the same scene must not add to the faces of the first.
        selection().ClearSelection();
        int left = faces;
        // The count goes down only for faces, because edges fail the first condition and the
        // second isn't evaluated then.
        for (const auto& one : Root().geometry->topggeom->gdef->cdef->FacesEdges())
            if (one->IfFace() && left-- > 0)
                selection().AddToSelection(std::static_pointer_cast<FaceDefinition>(one));
        Hold({-1, 1, -1});
        return Frame([&] { tool->HandleHover(Hand()); });
    }
};

struct HeldRotate : Held<T_Rotate> {
    using Held::Held;
    // Works through the whole gesture: press a few millimetres from the corner at the origin, pull
    // to 1 along X, let go, then stand at (0.07, 0.07), which is 45 degrees away from that
    // direction. The settled frames between let the tool see each change of the trigger, which a
    // press and release without frames would hide.
    std::pair<double, double> TurnAll() // seconds a frame: one copy, and the most
    {
        for (const auto& one : Root().geometry->topggeom->gdef->cdef->FacesEdges())
            if (one->IfFace())
                selection().AddToSelection(std::static_pointer_cast<FaceDefinition>(one));
        Hold({0.002, 0.003, 0.001});
        Trigger(true);
        SettledFrames(2);
        Hold({1, 0.003, 0.001}, 5);
        Trigger(false);
        SettledFrames(2);
        Hold({0.07, 0.003, 0.07});
        auto frame = [&] { tool->HandleDrag(Hand(), {}); };
        tool->MoveScrollWheel(Hand(), true);
        const double one = Frame(frame);
        // Starts at 1 because one notch was already given above, so there are Copies::MOST in all.
        for (int i = 1; i < Copies::MOST; ++i)
            tool->MoveScrollWheel(Hand(), true);
        const double most = Frame(frame);
        tool->Cancel();
        return {one, most};
    }
};

struct HeldSculpt : Held<T_Smoove> {
    using Held::Held;
    double PullAll() // seconds a frame
    {
        // Without splitting, the number of vertices follows from the number of tiles alone, which
        // the comparison in SculptFrame relies on.
        T_Smoove::SetAutoSplitFraction(0);
        Hold({1.002, 0.003, 1.001});
        // The same figure as EVERYTHING, and given before the press, so that the pull starts with
        // the whole ground in reach.
        Type("set radius...", "1000");
        Trigger(true);
        SettledFrames(2);
        Hold({1.002, 0.4, 1.001}, 20);
        // Counted before and after the timed frames: a pull that goes on may refill or replace its
        // buffers but must not gather more of them.
        const int buffers = LiveCount<GpuBuffer>();
        const double took = Frame([&] { tool->HandleDrag(Hand(), {}); });
        EXPECT_EQ(LiveCount<GpuBuffer>(), buffers);
        // This only changes the hand's readings, and no frame runs before Cancel, so the tool is
        // cancelled while it still takes itself to be pulling.
        Trigger(false);
        tool->Cancel();
        return took;
    }
};

} // namespace

static void SculptInATown(benchmark::State& state) // half a metre of it
{
    static double small = 0;
    for (auto _ : state) {
        const BenchModel town(peers::MakeTown(int(state.range(0))));
        // Only leaves of the group that is open now may supply the start, though the town's leaves
        // come from other groups as well.
        const auto group = town.geometry->current_ggeom();
        std::shared_ptr<FaceEdgeDefinition> start;
        Vector3d center;
        double nearest = 1e30;
        for (const auto& leaf : town.Leaves())
            if (leaf->group_geom == group)
                for (const Vector3d& vertex : leaf->EnumVertices())
                    if (const double away = Vector3d::Distance2(vertex, {10, 3, 10});
                        away < nearest) {
                        nearest = away;
                        center = vertex;
                        start = leaf->GetFaceEdgeDefinition();
                    }
        SculptSearch search(town.geometry, {start}, {});
        const SculptParameters parameters = Parameters(center, 0.5f, 0.1675f);
        const double took = Took([&] { search.Th_Compute(parameters); });
        if (state.range(0) == 1)
            small = took;
        state.counters["us"] = took * 1e6;
        // Tells whether both towns gave the search a similar amount to do; only then does the
        // ratio of times speak for the size of the town.
        state.counters["vertices"] = double(search.Found()->vertices.size());
        state.counters["this size / size 1"] = took / small;
    }
}
BENCHMARK(SculptInATown)->Arg(1)->Arg(10)->Iterations(1)->Unit(benchmark::kSecond);

static void SculptFlatFaces(benchmark::State& state) // all in reach, none divided
{
    static double few = 0;
    for (auto _ : state) {
        const BenchModel tiles(Tiles(int(state.range(0))));
        SculptSearch search(tiles.geometry, {tiles.Leaves().front()->GetFaceEdgeDefinition()}, {});
        // The centre is a corner of the tiles, since both coordinates are multiples of 0.5. A
        // longest of 0 goes with faces that are left undivided.
        const SculptParameters parameters = Parameters({1, 0, 1}, EVERYTHING, 0);
        const double took = Took([&] { search.Th_Compute(parameters); });
        if (state.range(0) == 1000)
            few = took;
        state.counters["ms"] = took * 1e3;
        state.counters["vertices"] = double(search.Found()->vertices.size());
        // The larger run has 100 times the faces, so about 100 here means that the time grows in
        // step with them, and far more means that it grows faster.
        state.counters["to 1,000 faces"] = took / few;
    }
}
BENCHMARK(SculptFlatFaces)->Arg(1000)->Arg(100'000)->Iterations(1)->Unit(benchmark::kSecond);

static void SculptFrame(benchmark::State& state) // the main thread's part
{
    static double few = 0;
    for (auto _ : state) {
        // Built anew for each size, outside the time: PullAll returns only the seconds of its drag
        // frames.
        HeldSculpt held(Tiles(int(state.range(0))));
        const double took = held.PullAll();
        if (state.range(0) == 1000)
            few = took;
        state.counters["ms"] = took * 1e3;
        state.counters["to 1,000 vertices"] = took / few;
    }
}
BENCHMARK(SculptFrame)->Arg(1000)->Arg(100'000)->Iterations(1)->Unit(benchmark::kSecond);

static void HoverOverScaledFaces(benchmark::State& state)
{
    for (auto _ : state) {
        HeldScale held(Tiles(10'000));
        // Declared in this order, so the 100 faces are measured first, in the same scene. A ratio
        // near 1 means that hovering doesn't depend on how much is selected.
        const double few = held.HoverWith(100), many = held.HoverWith(10'000);
        state.counters["us"] = many * 1e6;
        state.counters["to 100 faces"] = many / few;
    }
}
BENCHMARK(HoverOverScaledFaces)->Iterations(1)->Unit(benchmark::kSecond);

static void CopiesInARing(benchmark::State& state) // a hundred of 10,000 faces
{
    for (auto _ : state) {
        HeldRotate held(Tiles(10'000));
        const auto [one, most] = held.TurnAll();
        state.counters["ms"] = most * 1e3;
        // If each copy cost the same, this would come near Copies::MOST; sharing work between the
        // copies keeps it lower.
        state.counters["to one copy"] = most / one;
    }
}
BENCHMARK(CopiesInARing)->Iterations(1)->Unit(benchmark::kSecond);

static void BoxRoundAGroup(benchmark::State& state) // of 100 groups with 1,000 faces each
{
    for (auto _ : state) {
        peers::ModelWriter writer;
        auto& top = writer.AddDefinition("top").content;
        auto& outer = writer.AddDefinition("outer");
        auto& inner = writer.AddDefinition("inner");
        // The 1,000 faces are stored once, and a hundred groups place this one definition, so
        // there are 100,000 placed faces to go round.
        AddTiles(inner.content, 1000);
        for (int i = 0; i < 100; ++i)
            outer.content.AddGroup(inner.id, peers::Placement::At({i * 3.0, i * 2.0, 0}, i, 1));
        top.AddGroup(outer.id, peers::Placement::At({0, 0, 0}, 0, 1));
        const BenchScene scene(writer.Finish());
        auto access = scene.geometry->WaitReadAccess();
        const auto group = scene.geometry->topggeom->children.at(0);
        // Made before the clock starts, so that only the box is measured.
        const std::vector<Picks::Pick> picks{Selection::_TurnToSelection(*access, group, nullptr)};
        const double took = Took([&] {
            benchmark::DoNotOptimize(ScaleBox::Around(picks, Matrix4x4d::identity, *access));
        });
        // The yardstick: take each corner of each inner group through its matrix once. It keeps
        // only the high side, because it is there for its time and not for a complete box.
        const double loop = Took([&] {
            Vector3d high;
            for (const auto& child : group->children)
                for (const auto& one : child->gdef->cdef->FacesEdges())
                    one->ForEachVertex([&](const Vector3d& vertex) {
                        const Vector3d placed = child->matrix().MultiplyPoint(vertex);
                        high = {std::max(high.x, placed.x), std::max(high.y, placed.y),
                                std::max(high.z, placed.z)};
                    });
            benchmark::DoNotOptimize(high);
        });
        state.counters["ms"] = took * 1e3;
        state.counters["to a plain loop"] = took / loop;
    }
}
BENCHMARK(BoxRoundAGroup)->Iterations(1)->Unit(benchmark::kSecond);
