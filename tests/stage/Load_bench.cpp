// What people wait for: the whole road of a large model, from its bytes on the wire to the picture,
// in the real program. Each figure is a ratio to something measured in the same run, so that any
// machine can check it. QUORVANE_STAGE names another program than the one built beside this, such
// as that of a release.

#include <cmath>
#include <fstream>
#include <thread>

#include <sys/resource.h>

#include <benchmark/benchmark.h>

#include "ProcessFacts.h"
#include "engine/platform/Net.h"
#include "geometry/EntityStream.h"
#include "peers/Models.h"
#include "stage/StageProcess.h"

namespace {

using Content =
    std::vector<std::pair<int, RawBytes>>; // definitions by their ids, the top one first

double Now()
{
    return std::chrono::duration<double>(std::chrono::steady_clock::now().time_since_epoch())
        .count();
}

class Headset {
public:
    explicit Headset(std::vector<std::string> settings = {}) : stage(std::move(settings))
    {
        Look(0);
        for (int i = 0; i < 20; i++)
            Frame();
        desktop = engine::TcpSocket::Connect({0x7F000001, uint16_t(stage.Port())});
        reader = std::thread([this] {
            std::vector<uint8_t> bytes(1 << 16);
            std::string text;
            for (int count; (count = desktop->Receive(bytes)) > 0;) {
                text.append(bytes.begin(), bytes.begin() + count);
                for (size_t at; (at = text.find(LAST_REPORT)) != text.npos; loaded++)
                    text.erase(0, at + LAST_REPORT.size());
            }
        });
    }
    ~Headset()
    {
        stage.Kill();
        reader.join();
    }

    double Frame() // its seconds
    {
        const double start = Now();
        stage.Do(R"({"do":"frames","n":1,"wait":false})");
        return Now() - start;
    }
    double StillFrame() // the middle one of many
    {
        std::vector<double> times(31);
        for (double& time : times)
            time = Frame();
        std::nth_element(times.begin(), times.begin() + 15, times.end());
        return times[15];
    }
    void Look(int down) // degrees; from high above, where all of a model is in view
    {
        stage.Do(R"({"do":"head","position":[0,30,0],"rotation":[)" + std::to_string(down) +
                 ",0,0]}");
    }

    struct Wait {
        double seconds = 0, longest_frame = 0;
        int frames = 0;
    };
    static constexpr double DISPLAY = 1 / 72.0; // seconds from frame to frame
    Wait Load(const Content& content, double apart = DISPLAY)
    {
        return Load(ModelOf(content), apart);
    }
    Wait Load(const std::vector<peers::Frame>& model, double apart = DISPLAY)
    {
        const int before = loaded;
        bool reported = false; // the next frame shows all
        return Send(Packed(model), [&] { return std::exchange(reported, loaded > before); }, apart);
    }
    // What follows comes when all else is done, so there is nothing to send but this.
    Wait Update(const Content& content, const char* cmd)
    {
        Settle();
        constexpr int64_t ARGUMENTS = 10'000; // of draws: bytes that each frame sends
        return Send(Packed(UpdateOf(content, cmd)), [&] { return Uploaded() > ARGUMENTS; }, 0);
    }
    struct Traffic { // with the GPU, in bytes
        int64_t sent = 0, read_back = 0;
    };
    // Of a change, beyond that of as many frames without one. The least of a few, since texts of
    // the program itself may have new letters.
    Traffic TrafficOfUpdates(const std::vector<RawBytes>& changes)
    {
        constexpr int64_t MANY = std::numeric_limits<int64_t>::max();
        Traffic still{MANY, MANY}, with_update{MANY, MANY};
        auto frames = [&](Traffic& least) {
            constexpr int ENOUGH = 30;
            for (int i = 0; i < ENOUGH; i++)
                stage.Do(R"({"do":"frames"})");
            const engine::JsonValue counters = stage.Do(R"({"do":"counters"})");
            least = {std::min(least.sent, int64_t(counters.At("uploaded").Number())),
                     std::min(least.read_back, int64_t(counters.At("read_back").Number()))};
        };
        for (const RawBytes& change : changes) {
            Settle();
            frames(still);
            desktop->SendAll(Packed(UpdateOf({{0, change}}, "addentities")));
            frames(with_update);
        }
        return {with_update.sent - still.sent, with_update.read_back - still.read_back};
    }
    // That a camera there draws, in all passes.
    double Triangles(const std::string& position, int down, int around)
    {
        const std::filesystem::path file =
            std::filesystem::temp_directory_path() / (std::to_string(stage.Pid()) + ".png");
        const std::string rotation = std::to_string(down) + "," + std::to_string(around) + ",0";
        stage.Do(R"({"do":"counters"})");
        stage.Do(R"({"do":"picture","size":[64,64],"file":")" + file.string() +
                 R"(","from":{"fov":90,"position":[)" + position + R"(],"rotation":[)" + rotation +
                 "]}}");
        std::filesystem::remove(file);
        return stage.Do(R"({"do":"counters"})").At("triangles").Number();
    }
    double Work() const { return CpuSeconds(stage.Pid()); } // of all threads, in seconds
    void Settle()
    {
        stage.Do(R"({"do":"frames","n":90})"); // shadows take the longest
        Uploaded();
    }
    double Megabytes() const // of memory that is in use
    {
        return StatusBytes("VmRSS:", std::to_string(stage.Pid())) / (1 << 20);
    }

private:
    static constexpr std::string_view LAST_REPORT = "\"model group bytes\"";

    static std::vector<uint8_t> Packed(const std::vector<peers::Frame>& frames)
    {
        std::vector<uint8_t> bytes;
        for (const auto& frame : frames) {
            const peers::Bytes packed = peers::Pack(frame);
            bytes.insert(bytes.end(), packed.begin(), packed.end());
        }
        return bytes;
    }
    static std::vector<peers::Frame> UpdateOf(const Content& content, const char* cmd)
    {
        std::vector<peers::Frame> frames;
        for (const auto& frame : peers::MakeSquare().AsUpdate())
            if (frame.record["cmd"] != "setentities")
                frames.push_back(frame);
        for (auto& [id, raw] : content)
            frames.insert(frames.end() - 1,
                          {{{"cmd", cmd}, {"id", id}}, {raw.data(), raw.data() + raw.size()}});
        return frames;
    }
    static std::vector<peers::Frame> ModelOf(const Content& content)
    {
        std::vector<peers::Frame> frames;
        for (auto& frame : peers::MakeSquare().frames) {
            if (frame.record["cmd"] == "clearmodel")
                frame.record["transform"] = {0, 0, 0, 40000, 40000, 100};
            if (frame.record["cmd"] != "setentities") {
                frames.push_back(frame);
                continue;
            }
            for (auto& [id, raw] : content)
                frames.push_back({{{"cmd", "setentities"}, {"id", id}, {"name", "large"}},
                                  {raw.data(), raw.data() + raw.size()}});
        }
        return frames;
    }
    // Frames come at that pace until one shows the whole picture.
    template <class Shown>
    Wait Send(const std::vector<uint8_t>& bytes, Shown shown, double apart)
    {
        Wait wait;
        const double start = Now();
        std::thread sender([&] { desktop->SendAll(bytes); });
        for (;;) {
            const double frame = Frame();
            wait.frames++;
            wait.longest_frame = std::max(wait.longest_frame, frame);
            if (shown())
                break;
            std::this_thread::sleep_for(std::chrono::duration<double>(apart - frame));
        }
        sender.join();
        wait.seconds = Now() - start;
        return wait;
    }
    int64_t Uploaded() // since the last time
    {
        return int64_t(stage.Do(R"({"do":"counters"})").At("uploaded").Number());
    }

    StageProcess stage;
    std::unique_ptr<engine::TcpSocket> desktop;
    std::thread reader;
    std::atomic<int> loaded = 0;
};

double CopyingToNewMemory(const RawBytes& bytes)
{
    const double start = Now();
    std::vector<uint8_t> copy(bytes.data(), bytes.data() + bytes.size());
    benchmark::DoNotOptimize(copy.data());
    return Now() - start;
}

RawBytes Grid(int faces)
{
    return EntityStream::Grid(int(std::lround(std::sqrt(faces))));
}

} // namespace

static void LoadingSquares(benchmark::State& state)
{
    const RawBytes grid = Grid(int(state.range(0)));
    for (auto _ : state) {
        Headset headset;
        headset.Look(-90);
        const double empty = headset.StillFrame();
        headset.Look(90);
        auto wait = headset.Load({{0, grid}});
        for (int i = 0; i < 120; i++) // until all its shadows are there
            wait.longest_frame = std::max(wait.longest_frame, headset.Frame());
        headset.Settle();
        const double still = headset.StillFrame();
        headset.Look(-90);
        headset.Frame();
        const double away = headset.StillFrame();
        state.SetIterationTime(wait.seconds);
        state.counters["load in copies of its bytes"] = wait.seconds / CopyingToNewMemory(grid);
        state.counters["longest frame ms"] = wait.longest_frame * 1000;
        state.counters["longest frame in still frames"] = wait.longest_frame / still;
        state.counters["frame looking away in empty ones"] = away / empty;
    }
}
BENCHMARK(LoadingSquares)
    ->Arg(10'000)
    ->Arg(1'000'000)
    ->Iterations(1)
    ->UseManualTime()
    ->Unit(benchmark::kMillisecond);

// In work of all threads, so that a busy machine can tell it, too. Another program reads the same
// squares from a text file. What frames cost without the model doesn't count.
static void WorkOfLoadingSquares(benchmark::State& state)
{
    const int side = 1000;
    const std::filesystem::path file =
        std::filesystem::temp_directory_path() / ("squares-" + std::to_string(getpid()) + ".obj");
    {
        std::ofstream text(file);
        for (int z = 0; z <= side; z++)
            for (int x = 0; x <= side; x++)
                text << "v " << x << " 0 " << z << "\n";
        for (int z = 0; z < side; z++)
            for (int x = 1; x <= side; x++) {
                const int corner = z * (side + 1) + x, next_row = corner + side + 1;
                text << "f " << corner << " " << corner + 1 << " " << next_row + 1 << " "
                     << next_row << "\n";
            }
    }
    const RawBytes grid = Grid(side * side);
    double all_reading = 0, all_loading = 0;
    for (auto _ : state) {
        auto work_of_others = [] {
            rusage used{};
            getrusage(RUSAGE_CHILDREN, &used);
            return double(used.ru_utime.tv_sec + used.ru_stime.tv_sec) +
                   double(used.ru_utime.tv_usec + used.ru_stime.tv_usec) * 1e-6;
        };
        const double before_reading = work_of_others();
        if (std::system(("assimp info " + file.string() + " --raw > /dev/null").c_str()) != 0)
            return state.SkipWithError("assimp can't read the squares");
        const double reading = work_of_others() - before_reading;

        Headset headset;
        headset.Look(-90);
        headset.Settle();
        constexpr int STILL = 100;
        double start = headset.Work();
        for (int i = 0; i < STILL; i++)
            headset.Frame();
        const double frame = (headset.Work() - start) / STILL;
        start = headset.Work();
        constexpr double FEW_FRAMES = 0.1; // a busy machine would draw many
        const auto wait = headset.Load({{0, grid}}, FEW_FRAMES);
        const double loading = headset.Work() - start - frame * wait.frames;
        state.SetIterationTime(loading);
        all_reading += reading;
        all_loading += loading;
        state.counters["in readings"] = all_loading / all_reading;
    }
    std::filesystem::remove(file);
}
BENCHMARK(WorkOfLoadingSquares)->Iterations(3)->UseManualTime()->Unit(benchmark::kMillisecond);

// So many times so many towns, at full size.
static peers::Model LifeSizeTown(int64_t size)
{
    peers::Model town = peers::MakeTown(int(size));
    constexpr int SCALE = 3; // among the values of "clearmodel"
    town.frames.at(0).record["v"][SCALE] = 1;
    return town;
}

static void TownAroundThePerson(benchmark::State& state)
{
    const peers::Model town = LifeSizeTown(state.range(0));
    for (auto _ : state) {
        Headset headset;
        auto from_above = [&] { return headset.Triangles("0,900,0", 90, 0); };
        auto from_the_middle = [&] {
            double sum = 0;
            for (int around = 0; around < 360; around += 45)
                sum += headset.Triangles("9,1.7,-9", 0, around) / 8;
            return sum;
        };
        headset.Load(town.frames);
        headset.Settle();
        state.counters["% drawn in the middle"] = 100 * from_the_middle() / from_above();
    }
}
BENCHMARK(TownAroundThePerson)->Arg(1)->Arg(10)->Iterations(1)->Unit(benchmark::kMillisecond);

// A house without a floor, some metres above the town. Each face brings its own edges.
static EntityStream House(int number, double height, EntityStream stream = {})
{
    const double x = 3.0 * number, y = 20, top = y + height;
    int id = 100'000'000 + 100 * number;
    auto face = [&](std::vector<Vector3d> corners, const Vector3d& normal) {
        stream.Polygon(std::move(corners), normal, id);
        id += 5;
    };
    face({{x, top, 0}, {x + 2, top, 0}, {x + 2, top, 2}, {x, top, 2}}, {0, 1, 0});
    face({{x, y, 0}, {x + 2, y, 0}, {x + 2, top, 0}, {x, top, 0}}, {0, 0, -1});
    face({{x, y, 2}, {x, top, 2}, {x + 2, top, 2}, {x + 2, y, 2}}, {0, 0, 1});
    face({{x, y, 0}, {x, top, 0}, {x, top, 2}, {x, y, 2}}, {-1, 0, 0});
    face({{x + 2, y, 0}, {x + 2, y, 2}, {x + 2, top, 2}, {x + 2, top, 0}}, {1, 0, 0});
    return stream;
}

static std::vector<double> IdsOfHouse(int number, int faces)
{
    std::vector<double> ids(5 * faces);
    std::iota(ids.begin(), ids.end(), 100'000'000 + 100 * number);
    return ids;
}

// What the GPU gets when one face changes. Faces that were loaded first have the whole town behind
// them.
static void EditsInATown(benchmark::State& state)
{
    constexpr int TRIES = 5;
    peers::Model town = LifeSizeTown(state.range(0));
    for (auto& frame : town.frames)
        if (frame.record["cmd"] == "setentities" && frame.record["id"] == 0)
            for (int i = 0; i < 2 * TRIES; i++) {
                const RawBytes house = House(i, 2);
                frame.raw.insert(frame.raw.begin(), house.begin(), house.end());
            }
    for (auto _ : state) {
        Headset headset({"--set", "unity_edge_profiles=" + std::to_string(state.range(1))});
        headset.Load(town.frames);
        auto measure = [&](const std::string& name, auto edit) {
            std::vector<RawBytes> edits;
            for (int i = 0; i < TRIES; i++)
                edits.push_back(edit(i));
            const Headset::Traffic traffic = headset.TrafficOfUpdates(edits);
            state.counters["KB sent, " + name] = double(traffic.sent) / 1000;
            state.counters["bytes read back, " + name] = double(traffic.read_back);
        };
        measure("added", [](int i) {
            return EntityStream().Removing({}).Polygon({{0, 5, 0}, {1, 5, 0}, {1, 5, 1}}, {0, 1, 0},
                                                       200'000'000 + 10 * i);
        });
        measure("early one removed",
                [](int i) { return EntityStream().Removing(IdsOfHouse(i, 1)); });
        measure("early one pulled", [](int i) {
            return House(TRIES + i, 3, EntityStream().Removing(IdsOfHouse(TRIES + i, 5)));
        });
    }
}
BENCHMARK(EditsInATown)
    ->ArgNames({"towns", "outlines"})
    ->ArgsProduct({{1}, {0, 1}})
    ->Args({10, 0}) // outlines of so many would take minutes without a graphics card
    ->Iterations(1)
    ->Unit(benchmark::kMillisecond);

static void SmallGroupsBesideALargeOne(benchmark::State& state)
{
    const RawBytes large = Grid(250'000), small = Grid(4);
    EntityStream groups;
    for (int i = 0; i < 20'000; i++)
        groups.Group(i + 1, 2, {i % 200 * 3.0, 1, i / 200 * 3.0});
    EntityStream both = groups;
    both.Group(20'001, 1);
    for (auto _ : state) {
        auto load = [](const Content& content) { return Headset().Load(content).seconds; };
        const double apart = load({{0, large}}) + load({{0, groups}, {2, small}});
        const double together = load({{0, both}, {1, large}, {2, small}});
        state.SetIterationTime(together);
        state.counters["in both apart"] = together / apart;
    }
}
BENCHMARK(SmallGroupsBesideALargeOne)
    ->Iterations(1)
    ->UseManualTime()
    ->Unit(benchmark::kMillisecond);

// In sight, the three frames that draw the whole model until it shows are the larger part.
static void OneFaceAdded(benchmark::State& state)
{
    Headset headset({"--set", "unity_edge_profiles=" + std::to_string(state.range(0))});
    headset.Look(state.range(1) ? 90 : -90);
    const double load = headset.Load({{0, Grid(500'000)}}).seconds;
    int id = 10'000'000;
    double all = 0;
    for (auto _ : state) {
        EntityStream face;
        face.Removing({}).Polygon({{0, 1, 0}, {1, 1, 0}, {1, 1, 1}}, {0, 1, 0}, id += 10);
        const double one = headset.Update({{0, face}}, "addentities").seconds;
        all += one;
        state.SetIterationTime(one);
    }
    state.counters["loads in"] = load / (all / double(state.iterations()));
}
BENCHMARK(OneFaceAdded)
    ->ArgNames({"outlines", "in sight"})
    ->ArgsProduct({{0, 1}, {1, 0}})
    ->Iterations(5)
    ->UseManualTime()
    ->Unit(benchmark::kMillisecond);

static void MemoryOfClosedModels(benchmark::State& state)
{
    const RawBytes large = Grid(540'000), square = Grid(1);
    for (auto _ : state) {
        Headset headset;
        const double start = headset.Megabytes();
        for (int i = 0; i < 3; i++) {
            headset.Load({{0, large}});
            headset.Settle();
            state.counters["MB with the model"] = headset.Megabytes();
            headset.Load({{0, square}});
            headset.Settle();
        }
        state.counters["MB at the start"] = start;
        state.counters["MB when closed"] = headset.Megabytes();
        state.counters["times the start"] = headset.Megabytes() / start;
    }
}
BENCHMARK(MemoryOfClosedModels)->Iterations(1)->Unit(benchmark::kMillisecond);
