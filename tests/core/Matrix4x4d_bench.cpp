// Our matrices against GLM's in double precision: they should take at most 1.2 times as long.

#include "core/Matrix4x4d.h"

#include <random>

#include <benchmark/benchmark.h>

namespace {

constexpr int COUNT = 1000000;

// The same seed gives both matrix types the same numbers, so that the timings compare equal work.
template <class Matrix>
std::vector<Matrix> SomeMatrices()
{
    std::mt19937 random(1);
    std::vector<Matrix> matrices(COUNT);
    for (Matrix& m : matrices)
        for (int i = 0; i < 16; ++i) {
            // Values lie in [0, 1), with 1 added on the diagonal, where i is 0, 5, 10 or 15.
            const double value = random() / 4294967296.0 + (i % 5 == 0);
            // Both branches fill column by column; for i = 6 that is row 2 of column 1. Ours takes
            // the row first, GLM the column.
            if constexpr (std::is_same_v<Matrix, Matrix4x4d>)
                m(i % 4, i / 4) = value;
            else
                m[i / 4][i % 4] = value;
        }
    return matrices;
}

template <class Matrix, class Operation>
void Run(benchmark::State& state, Operation operation)
{
    const std::vector<Matrix> matrices = SomeMatrices<Matrix>();
    for (auto _ : state)
        for (const Matrix& m : matrices) {
            auto result = operation(m);
            // Keeps the compiler from dropping a result that nobody uses.
            benchmark::DoNotOptimize(result);
        }
    state.SetItemsProcessed(state.iterations() * COUNT);
}

const Matrix4x4d OURS = Matrix4x4d::GetTranslationRotationMatrix({1, 2, 3}, {0.5, 0.5, 0.5, 0.5});
// Made from OURS, so it has to stay below it: constants in one file are initialized from top to
// bottom.
const glm::dmat4 THEIRS(engine::Matrix4x4{OURS});

void Product(benchmark::State& state)
{
    Run<Matrix4x4d>(state, [](const Matrix4x4d& m) { return OURS * m; });
}
void ProductOfGlm(benchmark::State& state)
{
    Run<glm::dmat4>(state, [](const glm::dmat4& m) { return THEIRS * m; });
}
void Inverse(benchmark::State& state)
{
    Run<Matrix4x4d>(state, [](const Matrix4x4d& m) { return Matrix4x4d::Inverse(m); });
}
void InverseOfGlm(benchmark::State& state)
{
    Run<glm::dmat4>(state, [](const glm::dmat4& m) { return glm::inverse(m); });
}
void MultiplyPoint(benchmark::State& state)
{
    Run<Matrix4x4d>(state, [](const Matrix4x4d& m) { return m.MultiplyPoint({1, 2, 3}); });
}
void MultiplyPointOfGlm(benchmark::State& state)
{
    Run<glm::dmat4>(state, [](const glm::dmat4& m) {
        const glm::dvec4 image = m * glm::dvec4(1, 2, 3, 1);
        // Dividing by w makes this a full projective transformation, even though w stays near
        // neither 0 nor 1 for these matrices.
        return glm::dvec3(image) / image.w;
    });
}

} // namespace

BENCHMARK(Product);
BENCHMARK(ProductOfGlm);
BENCHMARK(Inverse);
BENCHMARK(InverseOfGlm);
BENCHMARK(MultiplyPoint);
BENCHMARK(MultiplyPointOfGlm);
