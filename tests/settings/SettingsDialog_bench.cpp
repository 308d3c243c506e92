// What an open page costs in each frame in which nothing changes: as much over a large model as
// over a small one.

#include <benchmark/benchmark.h>

#include "tools/snapping/BenchModel.h"
#include "tools/snapping/SnapTest.h"
#include "vrui/SettingsDialog.h"

using namespace engine;

namespace {

struct Program : SnapTest {
    using SnapTest::Frames;
    using SnapTest::Hand;
    using SnapTest::Load;
    using SnapTest::MoveTo;
    Program() { SetUp(); }
    void TestBody() override {}
};

double FastestFrame(Program& program, Camera& head) // others use the machine, too
{
    constexpr int TRIES = 500;
    double fastest = INFINITY;
    for (int i = 0; i < TRIES; ++i) {
        const double start = Seconds();
        program.Frames(1);
        Camera::before_cull(head);
        fastest = std::min(fastest, Seconds() - start);
    }
    return fastest;
}

} // namespace

static void FrameWithAnOpenPage(benchmark::State& state) // over a town of that size
{
    static std::map<int, double> small_town; // by page
    for (auto _ : state) {
        Program program;
        program.Load(peers::MakeTown(int(state.range(0))));
        auto head = SceneLoader::FindObjectByName("Head")->Get<Camera>();
        head->SetEnabled(false); // the picture isn't the page's
        for (SettingsPage page :
             {SettingsPage::Scenes, SettingsPage::Tags, SettingsPage::Components,
              SettingsPage::EntityInfo, SettingsPage::Outliner, SettingsPage::Rendering,
              SettingsPage::Options, SettingsPage::Edges}) {
            program.MoveTo({0, 1.2, 0.4});
            program.Frames(2);
            SettingsDialog::Open(program.Hand(), page);
            program.MoveTo({2, 1.2, 0.4}); // beside it: a line under the hand lights up its group
            program.Frames(20);
            const double frame = FastestFrame(program, *head);
            const double before = small_town.emplace(int(page), frame).first->second;
            const std::string name = "page " + std::to_string(int(page));
            state.counters[name + ", us"] = frame * 1e6;
            state.counters[name + ", this town / small one"] = frame / before;
        }
    }
}
BENCHMARK(FrameWithAnOpenPage)->Arg(1)->Arg(10)->Iterations(1)->Unit(benchmark::kSecond);
