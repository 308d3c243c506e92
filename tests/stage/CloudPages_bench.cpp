// What the cloud's pages cost while they are open: people of whom nobody changes, and a search that
// has found much.

#include <benchmark/benchmark.h>

#include "stage/CloudPageTest.h"

namespace {

constexpr int FRAMES = 200;

class OpenPages : public CloudPageTest {
public:
    void TestBody() override {}

    void ListPeople(int count)
    {
        JoinSession();
        for (int i = 1; i < count; ++i) { // besides oneself
            const Json person{
                {"cmd", "connected"}, {"id", i + 1}, {"v", "Somebody"}, {"flags", 10}};
            cloud.Do({{"do", "text"}, {"to", 1}, {"text", person}});
        }
        OpenPage("Collaborators");
        FramesUntil([&] { return FindText("Somebody").has_value(); });
        Frames(FRAMES);
    }
    void ListModels(int count)
    {
        Json hits = Json::array();
        for (int i = 0; i < count; ++i)
            hits.push_back({{"name", "Chair " + std::to_string(i)}, {"author", "Ben"}});
        cloud.Do({{"do", "page"}, {"path", "/wh/search"}, {"body", {{"results", hits}}}});
        Load(peers::MakeBox());
        OpenPage("Warehouse");
        Press(*Find("S30"));
        Press(*Find("S28"));
        FramesUntil([&] { return FindText("Chair 1").has_value(); });
        Tip(*FindText("Chair 1"));
    }
    void Scroll() { Hand({{"stick", {0, -1}}}); }

    int CreatedObjects()
    {
        stage.Do(R"({"do":"counters"})");
        Frames(FRAMES);
        return stage.Do(R"({"do":"counters"})").At("created").Int();
    }
    double Frame() // the seconds of a usual one
    {
        std::vector<double> times(FRAMES);
        for (double& time : times) {
            const auto start = std::chrono::steady_clock::now();
            Frames(1);
            time = std::chrono::duration<double>(std::chrono::steady_clock::now() - start).count();
        }
        std::nth_element(times.begin(), times.begin() + FRAMES / 2, times.end());
        return times[FRAMES / 2];
    }
};

void PeopleWhoStay(benchmark::State& state)
{
    for (auto _ : state) {
        OpenPages pages;
        pages.ListPeople(int(state.range(0)));
        state.counters["created objects"] = pages.CreatedObjects();
        state.counters["ms a frame"] = pages.Frame() * 1e3;
    }
}
BENCHMARK(PeopleWhoStay)->Arg(2)->Arg(30)->Iterations(1)->Unit(benchmark::kSecond);

void ScrollingModels(benchmark::State& state)
{
    static double few = 0;
    for (auto _ : state) {
        OpenPages pages;
        pages.ListModels(int(state.range(0)));
        pages.Scroll();
        const double frame = pages.Frame();
        if (state.range(0) == 100)
            few = frame;
        state.counters["ms a frame"] = frame * 1e3;
        state.counters["so many / 100"] = frame / few;
    }
}
BENCHMARK(ScrollingModels)->Arg(100)->Arg(5000)->Iterations(1)->Unit(benchmark::kSecond);

} // namespace
