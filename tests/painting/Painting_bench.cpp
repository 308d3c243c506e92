// What it costs to point at a component that stands in many places, and to have many materials.

#include <benchmark/benchmark.h>

#include "painting/EditMaterialDialog.h"
#include "painting/MaterialsDialog.h"
#include "painting/PaintedPlaces.h"
#include "painting/PaintingTest.h"
#include "tools/snapping/BenchModel.h"

using namespace engine;

ENGINE_SCENE("Scene 1", BuildSnapTestScene)

namespace {

struct Program : PaintingTest {
    using PaintingTest::Frames;
    using PaintingTest::Hand;
    using PaintingTest::Load;
    using PaintingTest::MoveTo;
    using PaintingTest::Root;
    using PaintingTest::selection;
    using PaintingTest::Trigger;

    explicit Program(const peers::Model& model)
    {
        SetUp();
        Load(model);
    }
    void TestBody() override {}
    void Reach(Ref<Transform> element, float part) // from its left to its right
    {
        const Rect area = element.As<RectTransform>()->Area();
        MoveTo(Vector3d(
            element->PointToWorld({area.x + part * area.width, area.y + area.height / 2, 0})));
        Frames(1);
    }
};

// How many times the first, smaller run's.
double Times(const char* what, double took)
{
    static std::map<std::string, double> first;
    return took / first.emplace(what, took).first->second;
}

void HighlightInAllPlaces(benchmark::State& state)
{
    for (auto _ : state) {
        peers::ModelWriter writer;
        auto& top = writer.AddDefinition("top").content;
        auto& panel = writer.AddDefinition("panel");
        panel.content.AddPolygon({{{0, 0, 0}, {0.5, 0, 0}, {0.5, 0, 0.5}, {0, 0, 0.5}}});
        for (int i = 0; i < state.range(0); ++i)
            top.AddGroup(panel.id, peers::Placement::At({double(i % 40), double(i / 40), 0}),
                         {.component = true});
        Program program(writer.Finish());
        const auto access = program.Root().geometry->WaitReadAccess();
        const auto group = program.Root().geometry->topggeom->children.at(0);
        const auto& face =
            dynamic_cast<const FaceDefinition&>(*group->gdef->cdef->FacesEdges().at(0));
        const auto color = program.selection().looks.unlitMaterial;
        auto measure = [&](auto draw) {
            return Took([&] {
                OverlayDrawing::BeginDrawing();
                draw();
                OverlayDrawing::EndDrawing();
            });
        };
        const double at_once = measure([&] {
            PolygonBuilder shape;
            PaintedPlaces::Draw(shape, face, true, PaintedPlaces::Of(group));
            shape.BuildMesh(color);
        });
        const double one_by_one = measure([&] {
            for (const auto& place : PaintedPlaces::Of(group))
                OverlayDrawing::OverlayFace(face, color,
                                            {.sides = true, .transform = place->matrix()});
        });
        state.counters["ms"] = at_once * 1e3;
        state.counters["of one by one"] = at_once / one_by_one;
    }
}
BENCHMARK(HighlightInAllPlaces)->Arg(1)->Arg(1000)->Iterations(1)->Unit(benchmark::kSecond);

void OpenThePanel(benchmark::State& state) // with so many materials
{
    for (auto _ : state) {
        Program program(peers::MakeSamples({.more_materials = int(state.range(0))}));
        const int before = LiveCount<SceneObject>();
        auto open = [&] {
            PopupDialogsContainer::OpenDialog<MaterialsDialog>({.ctrl = &program.Hand()});
            program.Frames(2);
        };
        open();
        state.counters["objects"] = LiveCount<SceneObject>() - before;
        const double took = Took(open);
        state.counters["ms"] = took * 1e3;
        state.counters["times the first"] = Times("open", took);
    }
}
BENCHMARK(OpenThePanel)->Arg(10)->Arg(10'000)->Iterations(1)->Unit(benchmark::kSecond);

void DragASlider(benchmark::State& state) // with so many materials; one step and its frame
{
    for (auto _ : state) {
        Program program(peers::MakeSamples({.more_materials = int(state.range(0))}));
        T_Bucket::ActionTakeMaterial(SceneLoader::Get<Materials>()->GetSourceMaterialByName("Red"));
        PopupDialogsContainer::OpenDialog<MaterialsDialog>({.ctrl = &program.Hand()});
        const auto editor = EditMaterialDialog::OpenMaterialEditor(&program.Hand(), nullptr, {});
        program.Frames(3);
        const auto slider = editor->sliderG->slider->transform;
        program.Reach(slider, 0.2f);
        program.Trigger(true);
        program.Frames(2);
        int step = 0;
        const double took =
            Took([&] { program.Reach(slider, 0.2f + 0.005f * float(++step % 100)); });
        state.counters["ms"] = took * 1e3;
        state.counters["times the first"] = Times("slider", took);
        state.counters["pressed"] = editor->Canvas()->AnyCtrlPressed();
        program.Trigger(false);
    }
}
BENCHMARK(DragASlider)->Arg(10)->Arg(10'000)->Iterations(1)->Unit(benchmark::kSecond);

void HoverOverSpheres(benchmark::State& state)
{
    for (auto _ : state) {
        Program program(peers::MakeSamples({.more_materials = 60}));
        const auto panel =
            PopupDialogsContainer::OpenDialog<MaterialsDialog>({.ctrl = &program.Hand()});
        program.Frames(3);
        const auto spheres = panel->spheresContent->object->Below<MaterialSphere>();
        size_t next = 0;
        const double wanders =
            Took([&] { program.Reach(spheres.at(++next % spheres.size())->transform, 0.5f); });
        const double rests = Took([&] { program.Frames(1); });
        state.counters["ms"] = wanders * 1e3;
        state.counters["at rest, ms"] = rests * 1e3;
    }
}
BENCHMARK(HoverOverSpheres)->Iterations(1)->Unit(benchmark::kSecond);

} // namespace
