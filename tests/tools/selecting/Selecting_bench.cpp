// What it costs to select much, or little in much.

#include <benchmark/benchmark.h>

#include "engine/scene/Template.h"
#include "tools/selecting/PickedItems.h"
#include "tools/selecting/SelectionWalks.h"
#include "tools/selecting/T_Select.h"
#include "tools/snapping/BenchModel.h"

using namespace engine;

namespace {

std::vector<std::shared_ptr<FaceDefinition>> Faces(const Geometry& geometry)
{
    std::vector<std::shared_ptr<FaceDefinition>> faces;
    for (const auto& one : geometry.topggeom->gdef->cdef->FacesEdges())
        if (one->IfFace())
            faces.push_back(std::static_pointer_cast<FaceDefinition>(one));
    return faces;
}

} // namespace

static void BoxesByTouch(benchmark::State& state) // of a metre, and round the whole town
{
    static double small_one = 0, small_all = 0; // the first run's
    for (auto _ : state) {
        const BenchModel town(peers::MakeTown(int(state.range(0))));
        auto access = town.geometry->WaitBVHAccess();
        auto search = [&](Vector3d min, Vector3d max) {
            return Took([&] {
                benchmark::DoNotOptimize(SelectionSearch::SelectByTouch(*access, {min, max, {}}));
            });
        };
        const Vector3d corner = town.Corner();
        const double one = search(corner, corner + Vector3d::one);
        const double all = search({-1e4, -1e4, -1e4}, {1e4, 1e4, 1e4});
        if (state.range(0) == 1)
            small_one = one, small_all = all;
        state.counters["us"] = one * 1e6;
        state.counters["this size / size 1"] = one / small_one;
        state.counters["the whole town, ms"] = all * 1e3;
        state.counters["whole: this size / size 1"] = all / small_all;
    }
}
BENCHMARK(BoxesByTouch)->Arg(1)->Arg(10)->Iterations(1)->Unit(benchmark::kSecond);

static void FrameOfABoxAtRest(benchmark::State& state) // with so many faces selected
{
    static double few = 0;
    for (auto _ : state) {
        const BenchScene scene(Terrain(100'000));
        OverlayDrawing::SetOverlays(std::make_unique<OverlayList>("Editing"));
        auto faces = Faces(*scene.geometry);
        faces.resize(size_t(state.range(0)));
        for (const auto& face : faces)
            Selection::Current().AddToSelection(face);
        BoxSelection box(TrAxes(), {-3, -3, -3});
        const BoxSelection::Looks looks{Resource<Material>("Selecting/Whole Box"),
                                        Resource<Material>("Selecting/Touching Box"),
                                        Resource<O_PointerWithColor>("Selecting/Box Start")};
        auto frame = [&] {
            OverlayDrawing::BeginDrawing();
            box.Drag(EBoxSelectMode::ByTouch, *Controller::GetController(1), {}, looks);
            OverlayDrawing::EndDrawing();
            SnappingTool::UpdateSelectionDisplay(Selection::SELECTION_COLOR);
        };
        for (int i = 0; i < 3; ++i) {
            frame();
            inner::WaitUntilIdle(60);
        }
        const double took = Took(frame);
        if (state.range(0) == 10)
            few = took;
        state.counters["us"] = took * 1e6;
        state.counters["so many / 10"] = took / few;
        Selection::Current().ClearSelection();
        SnappingTool::UpdateSelectionDisplay(Selection::SELECTION_COLOR);
        OverlayDrawing::SetOverlays(nullptr);
    }
}
BENCHMARK(FrameOfABoxAtRest)->Arg(10)->Arg(100'000)->Iterations(1)->Unit(benchmark::kSecond);

static void FrameOfAMovingBox(benchmark::State& state) // over a terrain of so many faces
{
    for (auto _ : state) {
        const BenchScene scene(Terrain(int(state.range(0))));
        OverlayDrawing::SetOverlays(std::make_unique<OverlayList>("Editing"));
        BoxSelection box(TrAxes(), {-3, -30, -3});
        const BoxSelection::Looks looks{Resource<Material>("Selecting/Whole Box"),
                                        Resource<Material>("Selecting/Touching Box"),
                                        Resource<O_PointerWithColor>("Selecting/Box Start")};
        const float side = std::sqrt(float(state.range(0)) / 2);
        double longest = 0;
        for (float left = 12; left > 0; --left) {
            scene.manager->objects[1]->transform->SetPosition({side - left, 30, side});
            Frame::Step(1 / 72.0);
            Pelmora::_OnNewPosesApplied();
            OverlayDrawing::BeginDrawing();
            const double begin = Seconds();
            box.Drag(EBoxSelectMode::ByTouch, *Controller::GetController(1), {}, looks);
            OverlayDrawing::EndDrawing();
            SnappingTool::UpdateSelectionDisplay(Selection::SELECTION_COLOR);
            longest = std::max(longest, Seconds() - begin);
            inner::WaitUntilIdle(60);
        }
        state.counters["ms"] = longest * 1e3;
        state.counters["selected"] = Selection::Current().currently_selected.Count();
        Selection::Current().ClearSelection();
        SnappingTool::UpdateSelectionDisplay(Selection::SELECTION_COLOR);
        OverlayDrawing::SetOverlays(nullptr);
    }
}
BENCHMARK(FrameOfAMovingBox)->Arg(1000)->Arg(100'000)->Iterations(1)->Unit(benchmark::kSecond);

static void SelectAllConnected(benchmark::State& state) // on a terrain of so many faces
{
    static double small = 0;
    for (auto _ : state) {
        const BenchScene scene(Terrain(int(state.range(0))));
        const auto start = Selection::TurnToSelection(Faces(*scene.geometry).at(0));
        double picture_waits = 0; // in all
        int times = 0;
        const double took = Took([&] {
            Selection::Current().ClearSelection();
            const double press = Seconds();
            SelectionWalks::SelectAdjacents({start}, true);
            const double searches = Seconds();
            inner::WaitUntilIdle(60);
            const double found = Seconds();
            SceneLoader::WaitForAndRunOneShotEvents(0);
            picture_waits += searches - press + Seconds() - found;
            ++times;
        });
        if (state.range(0) == 1000)
            small = took;
        state.counters["ms"] = took * 1e3;
        state.counters["picture waits ms"] = picture_waits / times * 1e3;
        const double shown = Seconds();
        OverlayDrawing::SetOverlays(std::make_unique<OverlayList>("Editing"));
        SnappingTool::UpdateSelectionDisplay(Selection::SELECTION_COLOR);
        state.counters["drawing ms"] = (Seconds() - shown) * 1e3;
        const double menu = Seconds();
        benchmark::DoNotOptimize(SelectionCommands::AnySelectedEdge());
        benchmark::DoNotOptimize(T_Select::GetSelectedEdgeOptions(false));
        state.counters["menu ms"] = (Seconds() - menu) * 1e3;
        state.counters["selected"] = Selection::Current().currently_selected.Count();
        state.counters["so many / 1000"] = took / small;
        Selection::Current().ClearSelection();
        SnappingTool::UpdateSelectionDisplay(Selection::SELECTION_COLOR);
        OverlayDrawing::SetOverlays(nullptr);
    }
}
BENCHMARK(SelectAllConnected)->Arg(1000)->Arg(100'000)->Iterations(1)->Unit(benchmark::kSecond);

static void LinesForEdges(benchmark::State& state) // what the menu asks of so many selected edges
{
    static double few = 0;
    for (auto _ : state) {
        const BenchScene scene(Terrain(20'000));
        SelectionWalks::EdgeSet edges;
        for (const auto& face : Faces(*scene.geometry))
            SelectionWalks::SelectAdjacentEdges(*face, edges);
        const double took = Took([&] {
            auto& selection = Selection::Current();
            selection.ClearSelection(); // picks keep the faces that they have found
            for (auto edge = edges.begin(); selection.currently_selected.Count() < state.range(0);
                 ++edge)
                selection.AddToSelection(edge->v1, edge->v2);
            benchmark::DoNotOptimize(SelectionCommands::AnySelectedEdge());
            benchmark::DoNotOptimize(T_Select::GetSelectedEdgeOptions(false));
        });
        if (state.range(0) == 100)
            few = took;
        state.counters["ms"] = took * 1e3;
        state.counters["so many / 100"] = took / few;
        Selection::Current().ClearSelection();
    }
}
BENCHMARK(LinesForEdges)->Arg(100)->Arg(10'000)->Iterations(1)->Unit(benchmark::kSecond);
