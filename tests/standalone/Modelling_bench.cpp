// What the modelling commands cost as models grow. Each benchmark shows a ratio from one run, and
// what it should stay below.

#include <chrono>
#include <random>

#include <benchmark/benchmark.h>

#include "core/EndRun.h"
#include "geometry/SourceMaterial.h"
#include "standalone/C_Copy.h"
#include "standalone/C_Material.h"
#include "standalone/C_MoveBase.h"
#include "standalone/C_Pencil.h"
#include "standalone/LocalModel.h"

namespace {

template <class F>
double Took(F&& run)
{
    const auto start = std::chrono::steady_clock::now();
    run();
    return std::chrono::duration<double>(std::chrono::steady_clock::now() - start).count();
}

// On the working copy of a definition of so many squares; `measure` returns seconds.
double OnSquares(int count, const std::function<double(ContentEdit&)>& measure)
{
    double seconds = 0;
    {
        LocalModel model;
        auto red = std::make_shared<SourceMaterial>();
        red->name = "red";
        model.materials.push_back(red);
        const int side = int(std::lround(std::sqrt(count)));
        model.Edit([&](ContentEdit& cedit) {
            for (int x = 0; x < side; x++)
                for (int z = 0; z < side; z++) {
                    const std::vector<Vector3d> corners{{double(x), 0, double(z)},
                                                        {double(x), 0, z + 1.0},
                                                        {x + 1.0, 0, z + 1.0},
                                                        {x + 1.0, 0, double(z)}};
                    cedit.AddFaceEdgeDefinition(
                        ContentEdit::TryCreateFaceDefinition(FaceDefinition::Loop(corners), {}));
                }
        });
        model.Edit([&](ContentEdit& cedit) { seconds = measure(cedit); });
    }
    EndRun();
    return seconds;
}

// The fastest of several: other programs run beside this one.
double Fastest(const std::function<double()>& measure)
{
    double fastest = measure();
    for (int more = 0; more < 4; more++)
        fastest = std::min(fastest, measure());
    return fastest;
}

void SelectAll(ContentEdit& cedit)
{
    for (auto& face : cedit.EnumFedefs<FaceDefinition>())
        cedit.csel->Add(face);
}

void Ratio(benchmark::State& state, double ratio, double at_most)
{
    state.counters["ratio"] = ratio;
    state.counters["at_most"] = at_most;
}

void LineAcrossAFace(benchmark::State& state)
{
    for (auto _ : state) {
        double index = 0, line = 0;
        OnSquares(int(state.range(0)), [&](ContentEdit& cedit) {
            index = Took([&] { cedit.bvh_vertex_tree(); });
            line = Took([&] {
                C_Pencil({5, 0, 5.3}, {6, 0, 5.6}, C_Pencil::AddFace).UpdateGeometry(cedit);
            });
            return 0;
        });
        Ratio(state, (index + line) / index, 3);
    }
}
BENCHMARK(LineAcrossAFace)->Arg(1000)->Arg(100000)->Iterations(1);

void Copies(benchmark::State& state)
{
    auto copies = [](int count) {
        return OnSquares(1000, [&](ContentEdit& cedit) {
            SelectAll(cedit);
            C_Copy copy(Matrix4x4d::GetTranslationMatrix({0, 3, 0}));
            copy.ncopies = count;
            return Took([&] { copy.UpdateGeometry(cedit); });
        });
    };
    for (auto _ : state)
        Ratio(state, copies(100) / copies(1), 150);
}
BENCHMARK(Copies)->Iterations(1);

void FreehandCurve(benchmark::State& state)
{
    auto curve = [](int pieces) {
        return OnSquares(100, [&](ContentEdit& cedit) {
            cedit.bvh_vertex_tree();
            auto at = [&](int i) {
                const double part = double(i) / pieces;
                return Vector3d{0.1 + 0.8 * part, 0, 0.5 + 0.4 * std::sin(6 * part)};
            };
            return Took([&] {
                for (int i = 0; i < pieces; i++)
                    C_Pencil::AddEdgeOnly(cedit, at(i), at(i + 1));
            });
        });
    };
    for (auto _ : state)
        Ratio(state, Fastest([&] { return curve(1000); }) / Fastest([&] { return curve(100); }),
              15);
}
BENCHMARK(FreehandCurve)->Iterations(1);

void PolygonTest(benchmark::State& state)
{
    // Another outline each time, or the processor learns it.
    auto polygons = [](int corners) {
        std::mt19937 random(1);
        std::uniform_real_distribution<double> radius(5, 5 + 20.0 / corners); // equally jagged
        std::vector<std::vector<LoopVertex>> loops(1000000 / corners);
        for (auto& loop : loops)
            for (int i = 0; i < corners; i++) {
                const double angle = i * 2 * M_PI / corners, r = radius(random);
                loop.push_back({{r * std::cos(angle), 0, r * std::sin(angle)}});
            }
        auto check_all = [&] {
            for (auto& loop : loops)
                if (!C_MoveBase::CheckSimplePolygon(loop, Vector3d::up))
                    std::abort();
        };
        return Fastest([&] { return Took(check_all); }) / double(loops.size());
    };
    for (auto _ : state)
        Ratio(state, polygons(10000) / polygons(100), 200);
}
BENCHMARK(PolygonTest)->Iterations(1);

void PaintedFaces(benchmark::State& state)
{
    auto painted = [](int faces) {
        return OnSquares(faces, [&](ContentEdit& cedit) {
            SelectAll(cedit);
            return Took([&] { C_Material::Paint(cedit, "red"); });
        });
    };
    for (auto _ : state)
        Ratio(state,
              Fastest([&] { return painted(10000); }) / Fastest([&] { return painted(100); }), 120);
}
BENCHMARK(PaintedFaces)->Iterations(1);

} // namespace
