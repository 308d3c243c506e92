// Pictures and colliders of large models, each beside the least that could be done.

#include <benchmark/benchmark.h>

#include "engine/physics/Physics.h"
#include "render/AddRemoveFaces.h"
#include "render/TextureOps.h"

using namespace engine;

namespace {

void PlainRows(benchmark::State& state) // one halving included
{
    const int64_t side = state.range(0);
    const std::vector<uint8_t> rows(static_cast<size_t>(side * side * 4), 77);
    for (auto _ : state)
        benchmark::DoNotOptimize(TextureOps::LoadPlainRows(
            {side, side, 0, rows}, static_cast<int>(side / 2), "benchmark"));
}
BENCHMARK(PlainRows)->Arg(1024)->Arg(4096)->Unit(benchmark::kMillisecond);

void CopyPixels(benchmark::State& state)
{
    const std::vector<uint8_t> rows(static_cast<size_t>(state.range(0) * state.range(0) * 4), 77);
    for (auto _ : state) {
        auto copy = rows;
        benchmark::DoNotOptimize(copy.data());
    }
}
BENCHMARK(CopyPixels)->Arg(1024)->Arg(4096)->Unit(benchmark::kMillisecond);

void AddSquares(AddRemoveFaces& faces, int64_t triangles)
{
    for (int i = 0; i < triangles / 2; i++) {
        const int v = faces.GetBaseVertex(), t = faces.GetBaseTriangles();
        const Vector3 at(float(i % 1000), float(i % 7), float(i / 1000));
        for (Vector3 corner : {Vector3(0, 0, 0), {1, 0, 0}, {1, 0, 1}, {0, 0, 1}})
            faces.AddVertex({corner + at, 0}, 0);
        faces.AddTriangle(v, v + 1, v + 2, 0);
        faces.AddTriangle(v, v + 2, v + 3, 0);
        bool new_page;
        faces.AddFace(v, t, new_page);
    }
    faces.Done();
}

void PrepareColliders(benchmark::State& state) // with their trees
{
    AddRemoveFaces faces;
    AddSquares(faces, state.range(0));
    for (auto _ : state) {
        faces.mdata.Th_TrianglesChanged(0);
        faces.mdata.Th_Prepare(faces);
    }
}
BENCHMARK(PrepareColliders)->Arg(100'000)->Arg(1'000'000)->Unit(benchmark::kMillisecond);

void PrepareAfterChangeInLastPage(benchmark::State& state)
{
    AddRemoveFaces faces;
    AddSquares(faces, state.range(0));
    faces.mdata.Th_Prepare(faces);
    for (auto _ : state) {
        faces.mdata.Th_TrianglesChanged(faces.GetBaseTriangles() - 1);
        faces.mdata.Th_Prepare(faces);
    }
}
BENCHMARK(PrepareAfterChangeInLastPage)->Arg(1'000'000)->Unit(benchmark::kMillisecond);

void TreesOfTheSamePieces(benchmark::State& state)
{
    AddRemoveFaces faces;
    AddSquares(faces, state.range(0));
    faces.mdata.Th_Prepare(faces);
    for (auto _ : state)
        for (const auto& piece : faces.mdata.Pieces())
            benchmark::DoNotOptimize(CollisionTree::Build(piece.vertices, piece.indices));
}
BENCHMARK(TreesOfTheSamePieces)->Arg(100'000)->Arg(1'000'000)->Unit(benchmark::kMillisecond);

// As a preparation does: all trees stay until the next round, so their memory is taken anew.
void KeptTreesOfTheSamePieces(benchmark::State& state)
{
    AddRemoveFaces faces;
    AddSquares(faces, state.range(0));
    faces.mdata.Th_Prepare(faces);
    std::vector<std::shared_ptr<const CollisionTree>> trees;
    for (auto _ : state) {
        trees.clear();
        for (const auto& piece : faces.mdata.Pieces())
            trees.push_back(CollisionTree::Build(piece.vertices, piece.indices));
    }
}
BENCHMARK(KeptTreesOfTheSamePieces)->Arg(100'000)->Arg(1'000'000)->Unit(benchmark::kMillisecond);

} // namespace
