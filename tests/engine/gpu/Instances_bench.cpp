// Recording instanced draws, against copying their matrices.

#include <benchmark/benchmark.h>

#include "engine/frame/Frame.h"
#include "engine/gpu/Camera.h"
#include "engine/scene/Template.h"

using namespace engine;

// The lower bound for RecordInstances: the same number of matrices, only copied.
static void CopyMatrices(benchmark::State& state)
{
    const std::vector<Matrix4x4> places(state.range(0), Matrix4x4(1));
    std::vector<Matrix4x4> copy(places.size());
    for (auto _ : state) {
        std::copy(places.begin(), places.end(), copy.begin());
        // Makes the compiler assume that the copy is read, or it could drop the loop.
        benchmark::ClobberMemory();
    }
}
BENCHMARK(CopyMatrices)->Arg(500)->Arg(50'000);

static void RecordInstances(benchmark::State& state)
{
    const std::vector<Matrix4x4> places(state.range(0), Matrix4x4(1));
    Ref<Mesh> mesh = Resource<Mesh>("Cube");
    Ref<Material> material = Material::Create(Resource<Shader>("Unlit"));
    for (auto _ : state) {
        for (int i = 0; i < 10; i++)
            DrawInstanced(mesh, 0, places, material);
        // The frame that uses up the recorded draws runs with the clock stopped, so only the
        // recording counts.
        state.PauseTiming();
        Frame::Step(1 / 72.0);
        state.ResumeTiming();
    }
    // An item is one DrawInstanced call, not one matrix.
    state.SetItemsProcessed(state.iterations() * 10);
}
BENCHMARK(RecordInstances)->Arg(500)->Arg(50'000);
