// What a hand's question costs in small and large models. Ratios are measured within one run.

#include <chrono>

#include <benchmark/benchmark.h>

#include "core/EndRun.h"
#include "core/Offered.h"
#include "engine/frame/Drive.h"
#include "engine/frame/Frame.h"
#include "geometry/GeomBkgndThread.h"
#include "geometry/NativeTransform.h"
#include "geometry/Recorder.h"
#include "geometry/SourceMaterial.h"
#include "peers/Models.h"
#include "tools/snapping/GeometrySearch.h"
#include "tools/snapping/NearbyVertices.h"
#include "tools/snapping/SnappingTool.h"
#include "vrui/HandsTest.h"

using namespace engine;

namespace {

constexpr double SNAP = 0.022 / 0.05; // the usual distance at scale 1

double Seconds()
{
    return std::chrono::duration<double>(std::chrono::steady_clock::now().time_since_epoch())
        .count();
}
template <class F>
double Took(F&& run) // seconds each time
{
    int times = 0;
    const double start = Seconds();
    do {
        run();
        ++times;
    } while (Seconds() - start < 0.2);
    return (Seconds() - start) / times;
}

struct BenchModel {
    std::shared_ptr<Recorder> feed = std::make_shared<Recorder>();
    std::shared_ptr<Geometry> geometry;

    explicit BenchModel(const peers::Model& model)
    {
        feed->takes_notes = false;
        auto material = std::make_shared<SourceMaterial>();
        material->is_default_material = true;
        geometry = Geometry::Create(feed, material);
        auto& thread = *geometry->bkgnd_thread;
        const GeomBkgndThread::MaterialTable materials(1000, material);
        for (const auto& [record, raw] : model.frames) {
            const std::string cmd = record.at("cmd");
            if (cmd == "start_update")
                thread.RStartUpdate(record.value("id_list", std::vector<int>()),
                                    record.value("v", std::vector<double>()),
                                    GroupGeometry::Visibility::Hidden, materials);
            else if (cmd == "setentities")
                thread.RSetEntities(record.value("id", 0), RawBytes(raw), {}, 0, "", {});
            else if (cmd == "modelcomplete")
                thread.RFlush(false);
        }
        inner::WaitUntilIdle(600);
    }
    ~BenchModel()
    {
        geometry->bkgnd_thread->RShutdown();
        geometry->Dispose();
        geometry = nullptr;
        inner::WaitUntilIdle(600);
        EndRun();
    }

    std::vector<std::shared_ptr<AbstractGeometry>> Leaves() const
    {
        std::vector<std::shared_ptr<AbstractGeometry>> leaves;
        geometry->WaitBVHAccess()->LocateSelect([&](BVHNodeBase& node) -> std::optional<bool> {
            if (node.IsLeaf())
                leaves.push_back(node.Shared<AbstractGeometry>());
            return true;
        });
        return leaves;
    }
    // Next to a corner of a house: of the face that lies nearest to the town's first house.
    Vector3d Corner() const
    {
        Vector3d corner;
        double nearest = 1e30;
        for (const auto& leaf : Leaves())
            for (const Vector3d& vertex : leaf->EnumVertices())
                if (const double away = Vector3d::Distance2(vertex, {10, 3, 10}); away < nearest) {
                    nearest = away;
                    corner = vertex;
                }
        return corner + Vector3d(0.004, 0.003, -0.002);
    }
    double SearchTime(const Vector3d& place, double snap) const
    {
        auto access = geometry->WaitBVHAccess();
        const SearchFor wanted{place, snap, 0x50, nullptr};
        return Took([&] { benchmark::DoNotOptimize(SearchGeometry(*access, wanted)); });
    }
};

// With the assets and a hand, so that tools could ask.
struct BenchScene : BenchModel {
    Ref<Model> root;
    TestManager* manager;

    explicit BenchScene(const peers::Model& model) : BenchModel(model)
    {
        root = SceneObject::Create("Model")->Add<Model>();
        root->geometry = geometry;
        SceneLoader::Register(root);
        for (const char* folder : {"render", "tools/snapping"})
            for (auto asset : GetFolder(folder).assets)
                SceneLoader::Register(asset);
        root->SetAxesTransform({});
        Offer<SelectionAssets>(&Selection::Current());
        Selection::Current().ChangedTopLevelScale(1);
        auto made = std::make_unique<TestManager>();
        manager = made.get();
        Pelmora::_UseManager(std::move(made));
        Frame::Step(1 / 72.0);
        Pelmora::_OnNewPosesApplied();
    }
    ~BenchScene()
    {
        root->geometry = nullptr;
        DestroyNow(root->object);
    }
};

} // namespace

static void SearchAtACorner(benchmark::State& state)
{
    static double small = 0; // the first run's
    for (auto _ : state) {
        const BenchModel town(peers::MakeTown(int(state.range(0))));
        const Vector3d place = town.Corner();
        const double search = town.SearchTime(place, SNAP);
        state.counters["us"] = search * 1e6;
        state.counters["scale 0.01 / scale 1"] = town.SearchTime(place, SNAP * 100) / search;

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
                benchmark::DoNotOptimize(nearest);
            }) /
            search;
        if (state.range(0) == 1)
            small = search;
        state.counters["this size / size 1"] = search / small;
    }
}
BENCHMARK(SearchAtACorner)->Arg(1)->Arg(4)->Arg(10)->Iterations(1)->Unit(benchmark::kSecond);

static void MainThreadsPart(benchmark::State& state)
{
    for (auto _ : state) {
        BenchScene scene(peers::MakeTown(int(state.range(0))));
        const Vector3d place = scene.Corner();
        Controller& hand = *Controller::GetController(1);
        for (int i = 0; i < 4; ++i) {
            auto touched = std::make_shared<InputPoint>();
            touched->SetPosition(place + Vector3d(1 + i, 0.3 * i, 0.2 * i));
            Selection::Current().AddInputPoint(std::move(touched));
        }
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
        ids.resize(size_t(state.range(0)));
        BenchScene scene(writer.Finish());
        auto& selection = Selection::Current();
        state.counters["us each"] = 1e6 / double(ids.size()) * Took([&] {
                                        selection.SetSelection(ids, {});
                                        benchmark::DoNotOptimize(selection.PickMessages({}));
                                    });
        state.counters["selected"] = selection.currently_selected.Count();
        selection.ClearSelection();
    }
}
BENCHMARK(DesktopsSelection)->Arg(100)->Arg(10'000)->Iterations(1)->Unit(benchmark::kSecond);
