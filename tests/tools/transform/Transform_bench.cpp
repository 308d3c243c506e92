// What it costs to take much into the hand, and to carry it.

#include <benchmark/benchmark.h>

#include "tools/snapping/BenchModel.h"
#include "tools/transform/MovedGeometry.h"
#include "tools/transform/MovedGroups.h"

namespace {

// Takes the first faces in the order of the definition and skips edges. When there are fewer than
// count, the result is shorter.
std::vector<Picks::Pick> Faces(const Geometry& geometry, size_t count)
{
    std::vector<Picks::Pick> picks;
    for (const auto& one : geometry.topggeom->gdef->cdef->FacesEdges())
        if (one->IfFace() && picks.size() < count)
            picks.push_back(
                Selection::TurnToSelection(std::static_pointer_cast<FaceDefinition>(one)));
    return picks;
}

// Makes side × side unit squares whose corners coincide with those of their neighbours. A side of
// 150 gives 22,500 faces, enough for the 10,000 that the larger run picks.
peers::Model Tiles(int side) // next to each other, so that all have neighbours
{
    peers::ModelWriter writer;
    auto& content = writer.AddDefinition("tiles").content;
    for (int i = 0; i < side; ++i)
        for (int j = 0; j < side; ++j) {
            const double x = i, y = j;
            content.AddPolygon({{{x, y, 0}, {x + 1, y, 0}, {x + 1, y + 1, 0}, {x, y + 1, 0}}});
        }
    return writer.Finish();
}

} // namespace

static void TakeFaces(benchmark::State& state)
{
    // Outlives the run: the run with 100 faces stores its time here and the one with 10,000 is
    // divided by it. So the smaller size has to be registered first. A cost that grows in step
    // with the faces would show as about 100.
    static double few = 0;
    for (auto _ : state) {
        const BenchScene scene(Tiles(150));
        const auto picks = Faces(*scene.geometry, size_t(state.range(0)));
        // Scene and picks are made outside, so "ms" holds only the two ways of taking faces; the
        // benchmark's own time includes the building as well.
        const double took = Took([&] {
            benchmark::DoNotOptimize(MovedGeometry::Touching(picks));
            benchmark::DoNotOptimize(MovedGeometry::Only(picks));
        });
        if (state.range(0) == 100)
            few = took;
        state.counters["ms"] = took * 1e3;
        state.counters["to 100 faces"] = took / few;
    }
}
// One iteration for each size, since every iteration builds the whole scene anew.
BENCHMARK(TakeFaces)->Arg(100)->Arg(10'000)->Iterations(1)->Unit(benchmark::kSecond);

static void CarryFaces(benchmark::State& state) // one frame's preview
{
    static double few = 0;
    for (auto _ : state) {
        const BenchScene scene(Tiles(150));
        // Made before the clock starts: a frame of carrying reuses what was taken at the press.
        const auto moved = MovedGeometry::Touching(Faces(*scene.geometry, size_t(state.range(0))));
        OverlayDrawing::SetOverlays(std::make_unique<OverlayList>("Editing"));
        const auto& assets = SelectionAssets::Current();
        const auto mat = assets.looks.defaultMaterial;
        const Matrix4x4d place = Matrix4x4d::GetTranslationMatrix({0, 1, 0});
        const double took = Took([&] {
            OverlayDrawing::BeginDrawing();
            auto edges = OverlayDrawing::OverlayInstanced(assets.instancedEdgesPrefab, mat);
            auto faces = OverlayDrawing::OverlayInstanced(assets.instancedFacesPrefab, mat);
            // Parts that move whole are drawn through the instanced overlays at the new place. The
            // loop after it handles the rest, each of which needs its own placed polygon.
            moved.DrawWholeFaces(*faces, *edges, place);
            for (const MovedPart& part : moved.parts)
                if (!part.MovesWhole())
                    OverlayDrawing::OverlayGeneralPolygon(*faces, *edges, *part.PlacedFace(place));
            OverlayDrawing::EndDrawing();
        });
        if (state.range(0) == 100)
            few = took;
        state.counters["ms"] = took * 1e3;
        state.counters["to 100 faces"] = took / few;
        // Takes away the list that this iteration set, so that the next one starts with its own.
        OverlayDrawing::SetOverlays(nullptr);
    }
}
BENCHMARK(CarryFaces)->Arg(100)->Arg(10'000)->Iterations(1)->Unit(benchmark::kSecond);
