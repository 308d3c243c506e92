// Faces with 4 corners are what models are made of; the others are as bad as it gets.

#include <benchmark/benchmark.h>

#include "RandomFace.h"
#include "core/Triangulator4.h"
#include "core/TriangulatorTess.h"

namespace {

const RandomFace& Face(bool large)
{
    static std::mt19937 random(1);
    static const RandomFace big(random, 100, 20);
    static const RandomFace small = [] {
        RandomFace face(random, 0, 8);
        face.loops = {{{0, 0}, {2, 0}, {2, 1}, {0, 1}}};
        return face;
    }();
    return large ? big : small;
}

void Tess(benchmark::State& state, bool large)
{
    std::vector<std::vector<Vector3d>> loops;
    for (const auto& loop : Face(large).loops) {
        loops.emplace_back();
        for (Vector2d p : loop)
            loops.back().emplace_back(p.x, p.y, 0);
    }
    const std::vector<TriangulatorTess::Loop> spans(loops.begin(), loops.end());
    TriangulatorTess tess;
    for (auto _ : state)
        benchmark::DoNotOptimize(tess.TriangulateFace(Vector3d::forward, spans));
    state.SetItemsProcessed(state.iterations());
}

void Sweep(benchmark::State& state, bool large)
{
    std::vector<std::vector<engine::Vector2>> loops;
    for (const auto& loop : Face(large).loops)
        loops.emplace_back(loop.begin(), loop.end());
    for (auto _ : state) {
        Triangulator4 triangulator(loops[0]);
        for (size_t i = 1; i < loops.size(); ++i)
            triangulator.AddHole(loops[i]);
        benchmark::DoNotOptimize(triangulator.Triangulate());
    }
    state.SetItemsProcessed(state.iterations());
}

} // namespace

BENCHMARK_CAPTURE(Tess, 4_corners, false);
BENCHMARK_CAPTURE(Tess, 100_holes_of_20, true);
BENCHMARK_CAPTURE(Sweep, 4_corners, false);
BENCHMARK_CAPTURE(Sweep, 100_holes_of_20, true);
