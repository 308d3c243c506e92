// What overlays cost, beside the least that could be done for the same picture (`ratio`).

#include <chrono>

#include <benchmark/benchmark.h>

#include "core/EndRun.h"
#include "tools/overlays/OverlaysTest.h"

using namespace engine;

namespace {

using Time = std::chrono::steady_clock;

// The using line makes these protected members public, as the benchmarks are plain functions and
// not derived classes.
struct Run : OverlaysRun {
    using OverlaysRun::assets, OverlaysRun::Draw, OverlaysRun::Frame, OverlaysRun::Green;
    // Runs before the destructor of OverlaysRun, thus while the scene still stands.
    ~Run() { EndRun(); }
};

template <class F>
double Seconds(F work)
{
    // A steady clock never goes back, so no time can come out negative.
    const auto start = Time::now();
    work();
    return std::chrono::duration<double>(Time::now() - start).count();
}

// Both by turns, so that a busy machine slows both.
template <class F, class G>
void Compare(benchmark::State& state, F own, G least)
{
    // One run of each is left out of the count, since the first pass has to create objects that
    // later ones use again.
    own();
    least();
    double seconds = 0, least_seconds = 0;
    for (auto _ : state) {
        const double once = Seconds(own);
        // Only our own work is reported as the time of the iteration. `least` would otherwise be
        // counted in, which is why the benchmarks compared here use manual time.
        state.SetIterationTime(once);
        seconds += once;
        least_seconds += Seconds(least);
    }
    // Sums over the same iterations, so one slow round weighs no more than its share; 1 would mean
    // that overlays cost no more than the least.
    state.counters["ratio"] = seconds / least_seconds;
    // The argument is the number of pieces in a pass: 1 ms for two passes of 99 pieces is about
    // 5050 ns each.
    state.counters["ns_each"] = 1e9 * seconds / double(state.iterations() * state.range(0));
}

void SteadyMarkers(benchmark::State& state)
{
    Run run;
    // Each round draws three overlays, a pointer, an edge and a label, so 99 pieces are 33 rounds.
    const auto third = int(state.range(0) / 3);
    auto place = [](int i) { return Vector3(i % 100, i / 100, 0) * 100.0f; }; // no labels meet
    auto draw = [&] {
        Run::Draw([&] {
            for (int i = 0; i < third; ++i) {
                const Vector3d p(place(i));
                OverlayDrawing::OverlayPointer(p, Quaternion(1, 0, 0, 0),
                                               run.assets->tinySpherePrefab);
                OverlayDrawing::OverlayEdge(p, p + Vector3d(0, 1, 0), Run::Green(),
                                            {.thickness = 0.005f});
                OverlayDrawing::OverlayTextHint(p, p + Vector3d(1, 0, 0), "12 mm");
            }
        });
    };
    draw();
    // Taken after a first pass, in the order of drawing: the three overlays of round i are at i *
    // 3 to i * 3 + 2.
    const auto overlays = OverlayDrawing::GetOverlays()->EnumActiveOverlays();
    const size_t objects = overlays.size();
    Compare(state, draw, [&] {
        for (int i = 0; i < third; ++i)
            for (size_t k = 0; k < 3; ++k) {
                const Ref<Overlay>& one = overlays[size_t(i) * 3 + k];
                // The least for a marker is to set its place, rotation and scale on an object
                // already known, with no search for it.
                one->transform->SetLocalPosition(place(i));
                one->transform->SetLocalRotation(Quaternion(1, 0, 0, 0));
                one->transform->SetLocalScale(Vector3(1));
                // The third of each round is the label, the only one with a text to set.
                if (k == 2)
                    one.As<O_TextHint>()->ChangeText("12 mm");
            }
    });
    // Overlays added since the first pass; 0 when all later passes found theirs again.
    state.counters["created"] =
        double(OverlayDrawing::GetOverlays()->EnumActiveOverlays().size() - objects);
}
BENCHMARK(SteadyMarkers)->Arg(99)->Arg(9999)->UseManualTime()->Unit(benchmark::kMillisecond);

// Has nothing to be compared with. No pass comes before the timed ones, so the first also pays for
// creating the lines.
void ThinLines(benchmark::State& state)
{
    Run run;
    double seconds = 0;
    for (auto _ : state) {
        const double once = Seconds([&] {
            Run::Draw([&] {
                for (int i = 0; i < state.range(0); ++i)
                    OverlayDrawing::OverlayEdge(Vector3d(i, 0, 0), Vector3d(i, 1, 0), Run::Green());
            });
        });
        state.SetIterationTime(once);
        seconds += once;
    }
    state.counters["ns_each"] = 1e9 * seconds / double(state.iterations() * state.range(0));
}
BENCHMARK(ThinLines)->Arg(100)->Arg(10000)->UseManualTime()->Unit(benchmark::kMillisecond);

void InstancedEdges(benchmark::State& state)
{
    Run run;
    const auto count = size_t(state.range(0));
    // Set aside once, so that the comparison pays for filling in the matrices and not for memory.
    std::vector<Matrix4x4> places(count);
    Ref<O_InstancedEdges> edges;
    Compare(
        state,
        [&] {
            Run::Draw([&] {
                edges = OverlayDrawing::OverlayInstanced(run.assets->instancedEdgesPrefab,
                                                         Run::Green());
                for (size_t i = 0; i < count; ++i)
                    edges->Add(Vector3(float(i), 0, 0), Vector3(float(i), 1, 0));
            });
            // Called by hand, so that handing over the instances is part of the time measured.
            edges->DrawMeshes(*Camera::Main());
            Run::Frame(); // drops what was put into this frame
        },
        [&] {
            for (size_t i = 0; i < count; ++i) {
                const Vector3 x(0, 1, 0), y(1, 0, 0);
                // The columns are three axes and the place; the first axis points along the edge,
                // which here is upwards.
                places[i] = {Vector4(x, 0), Vector4(y, 0), Vector4(glm::cross(x, y), 0),
                             Vector4(float(i), 0, 0, 1)};
            }
            // The same 500 instances a draw that overlays use. The last draw takes what is left,
            // so 1000 edges are two draws.
            for (size_t i = 0; i < count; i += 500)
                DrawInstanced(Resource<Mesh>("Cube"), 0,
                              std::span(places).subspan(i, std::min<size_t>(500, count - i)),
                              Run::Green());
            // Both sides pay for a frame, so it doesn't favour either of them.
            Run::Frame();
        });
}

void SameSelectedFaces(benchmark::State& state)
{
    Run run;
    const auto count = size_t(state.range(0));
    std::vector<Vector3> corners(3 * count), old;
    // Three corners for each triangle: i / 3 sets it apart along x, and the second and third
    // corners are lifted along y and z.
    for (size_t i = 0; i < corners.size(); ++i)
        corners[i] = {float(i / 3), i % 3 == 1 ? 1.0f : 0.0f, i % 3 == 2 ? 1.0f : 0.0f};
    old = corners;
    const auto blue = SelectionAssets::GetSelectedFaceMaterial(SelectionAssets::SELECTION_COLOR);
    auto pass = [&] {
        Run::Draw([&] {
            auto faces =
                OverlayDrawing::OverlayInstanced(run.assets->instancedSelFacesPrefab, blue);
            for (size_t i = 0; i < corners.size(); i += 3)
                faces->Add(corners[i], corners[i + 1], corners[i + 2]);
        });
    };
    // Sends the faces once; every timed pass then adds the same ones and measures how fast that is
    // noticed.
    pass();
    Run::Frame();
    // Noticing that nothing has changed takes at least one look at each corner. The limit is on
    // the squared distance, so 1e-10 stands for a distance of 1e-5.
    Compare(state, pass, [&] {
        size_t different = 0;
        for (size_t i = 0; i < corners.size(); ++i) {
            const Vector3 apart = corners[i] - old[i];
            different += glm::dot(apart, apart) >= 1e-10f;
        }
        // Nothing else uses the sum, and without this the compiler could drop the whole loop.
        benchmark::DoNotOptimize(different);
    });
    // Bytes sent by the frame after all those equal passes; 0 as long as they are known to be
    // equal.
    state.counters["uploaded"] = double(Run::Frame().uploaded);
}

void ThickEdges(benchmark::State& state)
{
    Run run;
    const auto count = size_t(state.range(0));
    std::vector<Vector3> ends(2 * count);
    for (size_t i = 0; i < ends.size(); ++i)
        ends[i] = {float(i / 2), float(i % 2), 0};
    const auto buffer = Owned(GpuBuffer::Create(int(ends.size()), sizeof(Vector3), STORAGE));
    Ref<O_InstancedThickEdges> edges;
    // The overlay is fetched in one pass and then filled directly, so the time holds no search for
    // it.
    Run::Draw([&] {
        edges = OverlayDrawing::OverlayInstanced(
            run.assets->instancedThickEdgesPrefab,
            SelectionAssets::GetSelectedEdgeMaterial(SelectionAssets::SELECTION_COLOR));
    });
    Compare(
        state,
        [&] {
            // Begins the list anew; without it each round would add its edges to those of the
            // round before.
            edges->StartAdding();
            for (size_t i = 0; i < ends.size(); i += 2)
                edges->Add(ends[i], ends[i + 1]);
            edges->DrawMeshes(*Camera::Main());
        },
        [&] { buffer->Write(ends.data(), 0, int(ends.size())); });
    // Draws again with nothing changed: the seconds for 100 calls, times a million, over 100, are
    // microseconds a call.
    state.counters["still_us"] = 1e6 * Seconds([&] {
                                     for (int i = 0; i < 100; ++i)
                                         edges->DrawMeshes(*Camera::Main());
                                 }) /
                                 100;
}

// The small size is chosen by the caller to suit the batches: 2730 faces are 8190 corners, one
// full batch, and 16,000 thick edges are one draw.
void TwoSizes(benchmark::internal::Benchmark* benchmark, int64_t small)
{
    benchmark->Arg(small)->Arg(1'000'000)->UseManualTime()->Unit(benchmark::kMillisecond);
}
// Registered while the program's globals are set up, as BENCHMARK does it. The value only gives
// the lambda something to initialise.
const bool SIZES = [] {
    TwoSizes(benchmark::RegisterBenchmark("InstancedEdges", InstancedEdges), 1000);
    TwoSizes(benchmark::RegisterBenchmark("SameSelectedFaces", SameSelectedFaces), 2730);
    TwoSizes(benchmark::RegisterBenchmark("ThickEdges", ThickEdges), 16000);
    return true;
}();

} // namespace
