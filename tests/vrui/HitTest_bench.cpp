// What a dialog's hit test costs, beside a plain loop over the same rectangles with the same
// probes. Both look for the graphic under a tip that moves over the whole panel.

#include <benchmark/benchmark.h>

#include "content/vrui/Parts.h"
#include "engine/frame/Frame.h"
#include "vrui/DialogRenderer.h"
#include "vrui/PopupDialogCanvas.h"

using namespace engine;

namespace {

constexpr float WIDTH = 1000, HEIGHT = 700;

struct Panel {
    Ref<RectTransform> canvas;
    Ref<DialogRenderer> renderer;
    std::vector<Rect> places; // from the lower left corner

    explicit Panel(int graphics)
    {
        auto root = SceneObject::Create("Dialog");
        root->transform->SetPosition({0, 1.3f, 0.5f});
        root->transform->SetRotation(Euler({20, 30, 0}));
        canvas = parts::InMiddle(
            RectTransform::Create("Canvas", root->transform)->transform.As<RectTransform>(),
            {WIDTH, HEIGHT});
        canvas->SetLocalScale(Vector3(parts::UNIT));
        canvas->object->Add<Canvas>();
        auto pdc = canvas->object->Add<PopupDialogCanvas>();
        const int columns = int(std::ceil(std::sqrt(float(graphics))));
        const Vector2 cell(WIDTH / float(columns), HEIGHT / float(columns));
        for (int i = 0; i < graphics; ++i) {
            const Vector2 at = cell * Vector2(i % columns, i / columns);
            auto rect = parts::AddRect(canvas, "Graphic");
            rect->SetAnchors({0, 0}, {0, 0});
            rect->SetOffsets(at, at + cell * 0.8f);
            rect->object->Add<RectGraphic>();
            places.push_back({at.x, at.y, cell.x * 0.8f, cell.y * 0.8f});
        }
        DialogRenderer::UpdateDialogRenderers(*pdc, true);
        renderer = canvas->object->Get<DialogRenderer>();
    }
    ~Panel() { DestroyNow(canvas->Parent()->object); }

    Vector2 Tip(int step) const
    {
        return {float(step * 37 % int(WIDTH)), float(step * 53 % int(HEIGHT))};
    }
};

} // namespace

static void HitTest(benchmark::State& state)
{
    Panel panel(int(state.range(0)));
    int step = 0;
    std::vector<Hit> hits;
    for (auto _ : state) {
        const Vector2 tip = panel.Tip(++step) - Vector2(WIDTH, HEIGHT) / 2.0f;
        hits.clear();
        panel.renderer->CustomRaycast(panel.canvas->PointToWorld(Vector3(tip, 0)), hits);
        benchmark::DoNotOptimize(hits.data());
    }
}
BENCHMARK(HitTest)->Arg(50)->Arg(500)->Arg(5000);

static void PlainLoop(benchmark::State& state)
{
    Panel panel(int(state.range(0)));
    constexpr std::array<Vector2, 5> PROBES{Vector2(0, 0), Vector2(0, 15), Vector2(0, -15),
                                            Vector2(25, 0), Vector2(-25, 0)};
    int step = 0;
    std::vector<size_t> hits;
    for (auto _ : state) {
        const Vector2 tip = panel.Tip(++step);
        hits.clear();
        for (size_t i = 0; i < panel.places.size(); ++i)
            for (const Vector2& probe : PROBES) {
                const Vector2 at = tip + probe - Vector2(panel.places[i].x, panel.places[i].y);
                if (at.x >= 0 && at.y >= 0 && at.x <= panel.places[i].width &&
                    at.y <= panel.places[i].height) {
                    hits.push_back(i);
                    break;
                }
            }
        benchmark::DoNotOptimize(hits.data());
    }
}
BENCHMARK(PlainLoop)->Arg(50)->Arg(500)->Arg(5000);
