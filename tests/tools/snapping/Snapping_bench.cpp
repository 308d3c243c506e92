// What a hand's question costs in small and large models. Ratios are measured within one run.

#include <benchmark/benchmark.h>

#include "geometry/NativeTransform.h"
#include "tools/snapping/BenchModel.h"
#include "tools/snapping/GeometrySearch.h"
#include "tools/snapping/LaserFinder.h"
#include "tools/snapping/NearbyVertices.h"

using namespace engine;

namespace {

// Comes to 0.44 in the model's own measure. The search for scale 0.01 reaches a hundred times as
// far, 44.
constexpr double SNAP = 0.022 / 0.05; // the usual distance at scale 1

// Seconds for one search round a place. The access is taken before the clock starts, so the wait
// for it isn't counted, and held until the result is returned.
double SearchTime(const BenchModel& model, const Vector3d& place, double snap)
{
    auto access = model.geometry->WaitBVHAccess();
    const SearchFor wanted{place, snap, 0x50, nullptr};
    return Took([&] { benchmark::DoNotOptimize(SearchGeometry(*access, wanted)); });
}

} // namespace

static void SearchAtACorner(benchmark::State& state)
{
    // Static, so that the runs for 4 and 10 can divide by what the run for 1 left here. That run
    // has to come first, as the arguments are ordered below.
    static double small = 0; // the first run's
    for (auto _ : state) {
        const BenchModel town(peers::MakeTown(int(state.range(0))));
        const Vector3d place = town.Corner();
        const double search = SearchTime(town, place, SNAP);
        state.counters["us"] = search * 1e6;
        state.counters["scale 0.01 / scale 1"] = SearchTime(town, place, SNAP * 100) / search;

        // The yardstick: each leaf is asked in turn for its nearest vertex, its nearest edge and
        // its distance. This time over that of the search tells how many times cheaper the search
        // is.
        const auto leaves = town.Leaves();
        auto access = town.geometry->WaitBVHAccess();
        state.counters["every face and edge / search"] =
            Took([&] {
                double nearest = 1e30;
                for (const auto& leaf : leaves) {
                    Vector3d vertex;
                    SymEdge edge;
                    nearest = std::min({nearest, leaf->ClosestVertex2(place, vertex),
                                        leaf->ClosestEdge2(place, edge),
                                        double(leaf->SqrDistanceToPoint(Vector3(place)))});
                }
                // The minimum is handed over only so that the compiler can't drop the loop; nobody
                // looks at its value.
                benchmark::DoNotOptimize(nearest);
            }) /
            search;
        // Stored before the division below, so that size 1 shows a ratio of exactly 1.
        if (state.range(0) == 1)
            small = search;
        state.counters["this size / size 1"] = search / small;
    }
}
BENCHMARK(SearchAtACorner)->Arg(1)->Arg(4)->Arg(10)->Iterations(1)->Unit(benchmark::kSecond);

static void Lasers(benchmark::State& state) // slanting down over the whole town
{
    for (auto _ : state) {
        const BenchModel town(peers::MakeTown(int(state.range(0))));
        auto access = town.geometry->WaitBVHAccess();
        const double side = 60 * double(state.range(0));
        // Counted here because only Took knows how often it calls the lambda.
        int ray = 0, hits = 0;
        const double one = Took([&] {
            // Fixed steps instead of random numbers: ray 1 gets x = 0.618 and z = 0.755, ray 2
            // gets 0.236 and 0.510, so the nth ray starts alike in each run. The increment is
            // complete before z is worked out, so both use the same number.
            const double x = std::fmod(0.618034 * ++ray, 1), z = std::fmod(0.754878 * ray, 1);
            // The same fractions aim the ray, outwards and down: with a side of 60, ray 1 starts
            // near (7.1, 8, 15.3) and heads for (0.118, -0.3, 0.255).
            const Ray laser{Vector3(side * (x - 0.5), 8, side * (z - 0.5)),
                            Vector3(float(x) - 0.5f, -0.3f, float(z) - 0.5f)};
            hits += LaserFinder::Th_RayTrace(*access, laser, 1000, true, {}) != nullptr;
        });
        state.counters["us"] = one * 1e6;
        // The share of rays that hit something, from 0 to 1. Times of two sizes compare well only
        // where this is similar.
        state.counters["hits"] = double(hits) / ray;
    }
}
BENCHMARK(Lasers)->Arg(1)->Arg(10)->Iterations(1)->Unit(benchmark::kSecond);

static void MainThreadsPart(benchmark::State& state)
{
    for (auto _ : state) {
        BenchScene scene(peers::MakeTown(int(state.range(0))));
        const Vector3d place = scene.Corner();
        Controller& hand = *Controller::GetController(1);
        // Points from (1, 0, 0) to (4, 0.9, 0.6) away from the corner, so that none coincides with
        // the place asked about.
        for (int i = 0; i < 4; ++i) {
            auto touched = std::make_shared<InputPoint>();
            touched->SetPosition(place + Vector3d(1 + i, 0.3 * i, 0.2 * i));
            Selection::Current().AddInputPoint(std::move(touched));
        }
        // The first question starts the search and the wait lets it end, as in SnapTest::PickAt.
        // Without them the timed calls would have no answer to work with.
        SnappingTool::FindClosest(hand, 0x50, place);
        inner::WaitUntilIdle(60);
        SnappingTool::AdjustOpt options;
        state.counters["us"] =
            1e6 * Took([&] {
                auto pick = SnappingTool::FindClosest(hand, 0x50, place);
                benchmark::DoNotOptimize(SnappingTool::AutoAdjustStart(pick, options));
            });
    }
}
BENCHMARK(MainThreadsPart)->Arg(1)->Arg(4)->Arg(10)->Iterations(1)->Unit(benchmark::kSecond);

static void Neighbourhood(benchmark::State& state) // so many corners within 22 mm
{
    for (auto _ : state) {
        peers::ModelWriter writer;
        auto& content = writer.AddDefinition("dust").content;
        const int edges = int(state.range(0)) / 2;
        // The root spreads the edges evenly over a disc: of 50, the first stands 0.0015 from the
        // middle and the last 0.0149. Its far end, 0.01 higher, is 0.018 away, so both corners of
        // each edge lie within 0.022.
        for (int i = 0; i < edges; ++i) {
            const double turn = 2.399963 * i, away = 0.015 * std::sqrt((i + 0.5) / edges);
            const peers::Point from{away * std::cos(turn), away * std::sin(turn), 0};
            content.AddEdge(from, {from.x, from.y, 0.01});
        }
        const BenchModel dust(writer.Finish());
        auto access = dust.geometry->WaitBVHAccess();
        state.counters["us"] =
            1e6 * Took([&] {
                benchmark::DoNotOptimize(NearbyVertices::Th_FindPoints(
                    *access, {0, 0, 0}, 0x40, NearbyVertices::EMode::Vertex, 0.022f));
            });
    }
}
BENCHMARK(Neighbourhood)->Arg(100)->Arg(1'000'000)->Iterations(1)->Unit(benchmark::kSecond);

static void DesktopsSelection(benchmark::State& state) // and the picks of one edit
{
    for (auto _ : state) {
        peers::ModelWriter writer;
        auto& content = writer.AddDefinition("tiles").content;
        std::vector<int> ids;
        for (int i = 0; i < 10'000; ++i) {
            const double x = 2 * (i % 100), y = 2 * (i / 100);
            ids.push_back(content.AddPolygon({{{x, y, 0}, {x + 1, y, 0}, {x, y + 1, 0}}}));
        }
        // The model keeps its 10,000 triangles in both runs; only the selection gets shorter.
        ids.resize(size_t(state.range(0)));
        BenchScene scene(writer.Finish());
        auto& selection = Selection::Current();
        // Divided by the number of ids, so a cost that grows evenly gives the same figure for 100
        // and 10,000.
        state.counters["us each"] = 1e6 / double(ids.size()) * Took([&] {
                                        selection.SetSelection(ids, {});
                                        benchmark::DoNotOptimize(selection.PickMessages({}));
                                    });
        state.counters["selected"] = selection.currently_selected.Count();
        selection.ClearSelection();
    }
}
BENCHMARK(DesktopsSelection)->Arg(100)->Arg(10'000)->Iterations(1)->Unit(benchmark::kSecond);
