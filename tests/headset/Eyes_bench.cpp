// What a second eye costs: the same frame of a town, for the test headset and for a scripted one
// with a single eye. Nobody looks, so this is the program's own work.

#include <algorithm>
#include <chrono>

#include <benchmark/benchmark.h>

#include "headset/TestHeadset.h"
#include "peers/Peer.h"
#include "stage/StageProcess.h"

namespace {

struct Town {
    StageProcess stage;
    peers::Peer peer;

    explicit Town(std::vector<std::string> arguments) : stage(std::move(arguments))
    {
        Frames(200);
        peer.Connect("127.0.0.1", stage.Port());
        peer.SendModel(peers::MakeTown());
        while (!peer.Wait({{"cmd", "stat"}, {"ev", "model group bytes"}}, 0))
            Frames(1);
        Frames(500); // shadows, and what only the load needed
    }
    void Frames(int n) { stage.Do(R"({"do":"frames","n":)" + std::to_string(n) + "}"); }
    double Seconds() // of one frame
    {
        constexpr int FRAMES = 50;
        const auto start = std::chrono::steady_clock::now();
        stage.Do(R"({"do":"frames","wait":false,"n":)" + std::to_string(FRAMES) + "}");
        return std::chrono::duration<double>(std::chrono::steady_clock::now() - start).count() /
               FRAMES;
    }
};

void TwoEyes(benchmark::State& state)
{
    TestHeadset headset(TestHeadset::Json{{"head", {{"at", {0, 1.6, 1.6}}, {"turn", {0, -35}}}},
                                          {"render", false}});
    unsetenv("XR_ENABLE_API_LAYERS"); // judges take their time
    Town two({"--set", "xr=openxr"}), one({"--set", "eye_size=400x440"});
    one.stage.Do(R"({"do":"head","position":[0,1.6,-1.6],"rotation":[35,0,0]})");
    std::vector<double> ratios;
    double milliseconds = 0;
    for (auto _ : state) {
        const double both = two.Seconds();
        ratios.push_back(both / one.Seconds());
        milliseconds = both * 1000;
    }
    std::ranges::sort(ratios);
    state.counters["times one eye"] = ratios[ratios.size() / 2];
    state.counters["ms"] = milliseconds;
}
BENCHMARK(TwoEyes)->Iterations(21)->Unit(benchmark::kMillisecond);

} // namespace
