// What it costs to sweep and drape much, and to draw long lines. Ratios are measured within one
// run.

#include <benchmark/benchmark.h>

#include "tools/drawing/DrapePathFinder.h"
#include "tools/drawing/PathStarts.h"
#include "tools/drawing/Sweep.h"
#include "tools/snapping/BenchModel.h"

using namespace engine;

static void WhereAPathMayStart(benchmark::State& state) // of so many picked faces
{
    static double few = 0;
    for (auto _ : state) {
        const BenchModel hills(Terrain(10'000, true));
        PathStarts::Shape shape;
        std::vector<Vector3d> corners;
        for (const auto& one : hills.geometry->topggeom->gdef->cdef->FacesEdges())
            if (one->IfFace() && shape.items.size() < size_t(state.range(0))) {
                shape.items.push_back({std::static_pointer_cast<FaceDefinition>(one)});
                for (const Vector3d& corner : one->EnumVertices())
                    corners.push_back(corner);
            }
        shape.subspace = AffineSubspace::UnionOfPoints(corners);
        const auto shared = std::make_shared<const PathStarts::Shape>(std::move(shape));
        size_t found = 0;
        const double took = Took([&] {
            const auto search = PathStarts::Start(hills.geometry, shared);
            inner::WaitUntilIdle(600);
            found = 0;
            (*search.TryGetAnswer())->ForEachEdge([&](const SymEdge&) { ++found; });
        });
        if (state.range(0) == 100)
            few = took;
        state.counters["ms"] = took * 1e3;
        state.counters["found"] = double(found);
        state.counters["so many / 100"] = took / few;
    }
}
BENCHMARK(WhereAPathMayStart)->Arg(100)->Arg(10'000)->Iterations(1)->Unit(benchmark::kSecond);

static void DrapeOverATown(benchmark::State& state) // 200 edges
{
    static double small = 0;
    for (auto _ : state) {
        const BenchModel town(peers::MakeTown(int(state.range(0))));
        DrapePathFinder::Shape shape;
        for (int i = 0; i < 200; ++i) {
            const double x = 5 + i % 20 * 2.5, z = 5 + i / 20 * 5;
            shape.edges.push_back({{x, 50, z}, {x + 2, 50, z + 1}});
        }
        DrapePathFinder finder(town.geometry, shape, {5, 50, 5});
        size_t pieces = 0;
        bool with_walls = false;
        const double took = Took([&] {
            finder.Project({Vector3d::down, with_walls = !with_walls});
            inner::WaitUntilIdle(600);
            pieces = finder.LastFound()->edges.size();
            finder.Project({Vector3d::down, with_walls = !with_walls});
            inner::WaitUntilIdle(600);
            pieces = finder.LastFound()->edges.size();
        });
        const double each = took / 2 / double(pieces);
        if (state.range(0) == 1)
            small = each;
        state.counters["pieces"] = double(pieces);
        state.counters["us a piece"] = each * 1e6;
        state.counters["this size / size 1"] = each / small;
    }
}
BENCHMARK(DrapeOverATown)->Arg(1)->Arg(10)->Iterations(1)->Unit(benchmark::kSecond);

static void FrameOfAnExtrusion(benchmark::State& state) // of so many edges
{
    static double few = 0;
    for (auto _ : state) {
        const BenchScene scene(Terrain(100));
        OverlayDrawing::SetOverlays(std::make_unique<OverlayList>("Editing"));
        const auto& assets = SelectionAssets::Current();
        std::vector<SymEdge> edges;
        for (int i = 0; i < state.range(0); ++i)
            edges.push_back({{0.1 * i, 0, 0}, {0.1 * i + 0.1, 0, 0}});
        const Vector3d to{0, 1, 0};
        const Sweep::Target path[] = {
            {{{}, to}, to, AffineSpace::Plane::FromPointAndNormal(to, Vector3d::up)}};
        auto draw = [&](const std::vector<Sweep::ExtrudedEdge>& quads) {
            const auto faces = OverlayDrawing::OverlayInstanced(assets.instancedFacesPrefab,
                                                                assets.looks.defaultMaterial);
            const auto lines = OverlayDrawing::OverlayInstanced(assets.instancedEdgesPrefab,
                                                                assets.looks.defaultMaterial);
            for (const auto& quad : quads)
                OverlayDrawing::OverlayRectangle(*faces, Vector3(quad.v1), Vector3(quad.v2),
                                                 Vector3(quad.v3), Vector3(quad.v4), lines);
        };
        auto frame = [&](const auto& quads) {
            return Took([&] {
                OverlayDrawing::BeginDrawing();
                draw(quads());
                OverlayDrawing::EndDrawing();
            });
        };
        const auto ready = Sweep::GenerateNewFaces(edges, path, Sweep::CapMode::Flat);
        const double took =
            frame([&] { return Sweep::GenerateNewFaces(edges, path, Sweep::CapMode::Flat); });
        if (state.range(0) == 100)
            few = took;
        state.counters["us"] = took * 1e6;
        state.counters["so many / 100"] = took / few;
        state.counters["to the lists alone"] = took / frame([&]() -> const auto& { return ready; });
        OverlayDrawing::SetOverlays(nullptr);
    }
}
BENCHMARK(FrameOfAnExtrusion)->Arg(100)->Arg(10'000)->Iterations(1)->Unit(benchmark::kSecond);

static void FrameOfAFreehandLine(benchmark::State& state) // of so many points
{
    static double few = 0;
    for (auto _ : state) {
        const BenchScene scene(Terrain(100));
        OverlayDrawing::SetOverlays(std::make_unique<OverlayList>("Editing"));
        std::vector<Vector3d> points;
        for (int i = 0; i < state.range(0); ++i)
            points.push_back({0.01 * i, std::sin(0.1 * i), 0});
        const auto mat = SelectionAssets::Current().looks.defaultMaterial;
        const double took = Took([&] {
            OverlayDrawing::BeginDrawing();
            OverlayDrawing::OverlayLoop(points, mat, {.closed = false});
            OverlayDrawing::EndDrawing();
        });
        if (state.range(0) == 100)
            few = took;
        state.counters["us"] = took * 1e6;
        state.counters["so many / 100"] = took / few;
        OverlayDrawing::SetOverlays(nullptr);
    }
}
BENCHMARK(FrameOfAFreehandLine)->Arg(100)->Arg(10'000)->Iterations(1)->Unit(benchmark::kSecond);
