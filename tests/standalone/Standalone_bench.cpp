// What edits of a local model cost, large and small. Ratios are measured within one run.

#include <chrono>
#include <random>

#include <benchmark/benchmark.h>
#include <malloc.h>

#include "core/EndRun.h"
#include "geometry/EntityStream.h"
#include "geometry/GeomBkgndThread.h"
#include "standalone/LocalModel.h"

namespace {

template <class F>
double Took(F&& run)
{
    const auto start = std::chrono::steady_clock::now();
    run();
    return std::chrono::duration<double>(std::chrono::steady_clock::now() - start).count();
}

Vector3d Place(int i)
{
    return {double(i % 317) * 2, 0, double(i / 317) * 2};
}

// A field of separate squares, loaded as a file is.
struct Field {
    LocalModel model;
    double load_time;

    explicit Field(int faces)
    {
        model.feed->takes_notes = false;
        EntityStream stream;
        for (int i = 0; i < faces; i++) {
            const Vector3d at = Place(i);
            stream.Polygon(
                {at, at + Vector3d{1, 0, 0}, at + Vector3d{1, 0, 1}, at + Vector3d{0, 0, 1}},
                {0, 1, 0}, 1 + i * 5);
        }
        const RawBytes content = stream;
        auto& thread = *model.geometry->bkgnd_thread;
        load_time = Took([&] {
            thread.RStartUpdate(std::vector<int>{0});
            thread.RSetEntities(0, content, {}, 0, "", {});
            thread.RFlush(false);
            model.Settle();
        });
    }
    ~Field() = default;

    void ReplaceFace(int i)
    {
        model.Edit([&](ContentEdit& cedit) {
            auto old = cedit.TryGetOriginalFedefById(5 + i * 5);
            if (!old)
                throw std::logic_error("no such face");
            cedit.RemoveFaceEdgeDefinition(old);
            cedit.AddFaceEdgeDefinition(ContentEdit::Duplicate(*old));
        });
    }
};

void OneFaceReplaced(benchmark::State& state)
{
    for (auto _ : state) {
        Field field(100'000);
        field.ReplaceFace(1); // the first time warms up
        const double edit = Took([&] {
            field.ReplaceFace(50'000);
            field.model.Undo();
        });
        state.counters["load_ms"] = field.load_time * 1000;
        state.counters["edit_and_undo_ms"] = edit * 1000;
        state.counters["part_of_load"] = field.load_time / edit; // at least 50
    }
    EndRun();
}

void VertexIndex(benchmark::State& state)
{
    auto build = [](int faces) {
        Field field(faces);
        const CDefRef cdef = field.model.Opened();
        return Took([&] {
            ContentEdit cedit(cdef, field.model, field.model.default_material);
            benchmark::DoNotOptimize(&cedit.bvh_vertex_tree());
        });
    };
    for (auto _ : state) {
        double small = 1e9;
        for (int i = 0; i < 5; i++)
            small = std::min(small, build(1000));
        const double large = build(100'000);
        state.counters["small_ms"] = small * 1000;
        state.counters["large_ms"] = large * 1000;
        state.counters["ratio"] = large / small; // at most 200
    }
    EndRun();
}

void VertexFound(benchmark::State& state)
{
    constexpr int VERTICES = 100'000;
    std::vector<EdgeRef> edges;
    VertexBVH index;
    for (int i = 0; i < VERTICES / 2; i++) {
        edges.push_back(ContentEdit::NewEdgeDefinition(Place(i), Place(i) + Vector3d::right));
        index.AddFedef(edges.back());
    }
    std::mt19937 random(1);
    for (auto _ : state) {
        constexpr int SEARCHES = 100'000, SCANS = 200;
        const double by_index = Took([&] {
            for (int i = 0; i < SEARCHES; i++)
                benchmark::DoNotOptimize(index.TryGetVertex(Place(int(random() % edges.size()))));
        });
        const double one_by_one = Took([&] {
            for (int i = 0; i < SCANS; i++) {
                const Vector3d place = Place(int(random() % edges.size()));
                bool found = false;
                for (auto& edge : edges)
                    found |= Vector3d::Distance2(edge->v1, place) < POINT_EPSILON2 ||
                             Vector3d::Distance2(edge->v2, place) < POINT_EPSILON2;
                benchmark::DoNotOptimize(found);
            }
        });
        state.counters["ns"] = by_index / SEARCHES * 1e9;
        state.counters["faster"] = (one_by_one / SCANS) / (by_index / SEARCHES); // at least 500
    }
}

void UndoMemory(benchmark::State& state)
{
    auto used = [](int faces) {
        Field field(faces);
        field.ReplaceFace(0);
        malloc_trim(0);
        const size_t before = mallinfo2().uordblks;
        for (int i = 1; i <= 100; i++) {
            field.ReplaceFace(i);
            field.model.Undo(); // the steps lie in the queue, the list is as long as it was
            field.model.Redo();
        }
        return double(mallinfo2().uordblks - before);
    };
    for (auto _ : state) {
        const double small = used(1000), large = used(100'000);
        state.counters["small_kB"] = small / 1000;
        state.counters["large_kB"] = large / 1000;
        state.counters["ratio"] = large / small; // 0.9 to 1.1
    }
    EndRun();
}

// What a frame does with the geometry: it tries, and never waits.
void FramesDuringALongEdit(benchmark::State& state)
{
    for (auto _ : state) {
        Field field(1000);
        std::atomic<bool> done = false;
        auto& model = field.model;
        model.geometry->bkgnd_thread->RWaitForSync([&] {
            OpEditor editor({}, model, model.default_material);
            editor.PerformLoop();
            for (int i = 0; i < 10'000; i++)
                editor.CEdit().AddEdgeIfNotPresent(Place(i) + Vector3d::up,
                                                   Place(i) + Vector3d::one);
            editor.Apply(*NewRecord<KApplyGeometry>());
            done = true;
        });
        double longest = 0;
        int frames = 0, skipped = 0;
        for (; frames < 72 || !done; frames++) {
            longest = std::max(longest, Took([&] {
                                   if (auto access = model.geometry->TryBVHAccess())
                                       benchmark::DoNotOptimize(access->GetBoundsOrZero());
                                   else
                                       skipped++;
                               }));
            std::this_thread::sleep_for(std::chrono::milliseconds(1));
        }
        model.Settle();
        state.counters["frames"] = frames;
        state.counters["skipped"] = skipped;
        state.counters["longest_ms"] = longest * 1000;
    }
    EndRun();
}

} // namespace

BENCHMARK(OneFaceReplaced)->Iterations(1)->Unit(benchmark::kMillisecond);
BENCHMARK(VertexIndex)->Iterations(1)->Unit(benchmark::kMillisecond);
BENCHMARK(VertexFound)->Iterations(1)->Unit(benchmark::kMillisecond);
BENCHMARK(UndoMemory)->Iterations(1)->Unit(benchmark::kMillisecond);
BENCHMARK(FramesDuringALongEdit)->Iterations(1)->Unit(benchmark::kMillisecond);
