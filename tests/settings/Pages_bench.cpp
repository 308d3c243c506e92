// What the pages about the model's content cost in small and large models. Ratios are measured
// within one run.

#include <benchmark/benchmark.h>

#include "content/vrui/SettingsPages.h"
#include "engine/gpu/Camera.h"
#include "geometry/ContentCount.h"
#include "settings/OutlinerTree.h"
#include "settings/SettingsComponents.h"
#include "tools/snapping/BenchModel.h"

using namespace engine;

static void OpeningTheComponents(benchmark::State& state) // of lines, those that show are made
{
    static double few = 0; // the first run's
    for (auto _ : state) {
        const BenchScene scene(peers::MakeSquare());
        for (int i = 0; i < state.range(0); ++i)
            scene.root->all_external_components.Add({i, "Component " + std::to_string(i), {}, {}});
        auto canvas = RectTransform::Create("Canvas", nullptr);
        canvas->Add<Canvas>();
        auto place =
            RectTransform::Create("Page", canvas->transform)->transform.As<RectTransform>();
        place->SetSize(0, 1000);
        place->SetSize(1, 900);
        SettingsPages().at(SettingsPage::Components).build(place);
        auto page = place->object->Get<SettingsComponents>();
        auto camera = SceneObject::Create("Camera")->Add<Camera>();
        size_t made = 0;
        const double opening = Took([&] {
            page->PreparePanel();
            Camera::before_cull(*camera);
            made = page->lines->EnumCurrentlyRealizedGameObjects().size();
        });
        state.counters["us"] = opening * 1e6;
        state.counters["lines made"] = double(made);
        if (few == 0)
            few = opening;
        state.counters["this many / 100"] = opening / few;
        DestroyNow(camera->object);
        DestroyNow(canvas);
    }
}
BENCHMARK(OpeningTheComponents)->Arg(100)->Arg(10'000)->Iterations(1);

static void OutlinerAfterAnUpdate(benchmark::State& state) // which has changed none of its lines
{
    static double few = 0;
    for (auto _ : state) {
        peers::ModelWriter writer;
        auto &top = writer.AddDefinition("top").content,
             &leaf = writer.AddDefinition("leaf").content;
        leaf.AddPolygon({{{0, 0, 0}, {1, 0, 0}, {1, 1, 0}}});
        for (int i = 0; i < state.range(0); ++i)
            top.AddGroup(1, peers::Placement::At({double(i), 0, 0}));
        const BenchModel model(writer.Finish());
        const auto access = model.geometry->WaitReadAccess();
        OutlinerTree tree;
        tree.Update(*access, model.geometry->topggeom);
        bool changed = false;
        const double update =
            Took([&] { changed |= tree.Update(*access, model.geometry->topggeom); });
        if (changed || int(tree.Lines().size()) != state.range(0) + 1)
            state.SkipWithError("its lines have changed");
        state.counters["us"] = update * 1e6;
        if (few == 0)
            few = update;
        state.counters["this many / 100"] = update / few;
    }
}
BENCHMARK(OutlinerAfterAnUpdate)->Arg(100)->Arg(10'000)->Iterations(1);

static void CountingAfterAChange(benchmark::State& state) // of one definition
{
    for (auto _ : state) {
        const peers::Model town = peers::MakeTown(int(state.range(0)));
        BenchModel model(town);
        auto count = [&] {
            const auto access = model.geometry->WaitReadAccess();
            const double start = Seconds();
            benchmark::DoNotOptimize(CountContent(*access->CurrentCDef()));
            return Seconds() - start;
        };
        const double whole = count();
        model.Receive(town.AsUpdate(1));
        const double again = count();
        state.counters["whole model, us"] = whole * 1e6;
        state.counters["after the change, us"] = again * 1e6;
        state.counters["change / whole"] = again / whole;
    }
}
BENCHMARK(CountingAfterAChange)->Arg(1)->Arg(10)->Iterations(1);

static void CountingAHugeDefinition(benchmark::State& state)
{
    for (auto _ : state) {
        const BenchModel hills(Terrain(500'000));
        const auto access = hills.geometry->WaitReadAccess();
        const double start = Seconds();
        benchmark::DoNotOptimize(CountContent(*access->CurrentCDef()));
        state.counters["ms"] = (Seconds() - start) * 1e3;
    }
}
BENCHMARK(CountingAHugeDefinition)->Iterations(1);
