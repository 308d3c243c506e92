// What it costs to save, export and read models, and to look at a folder full of pictures.

#include <benchmark/benchmark.h>
#include <malloc.h>

#include "files/FileOpenDialog.h"
#include "files/FilesTest.h"
#include "files/ModelFileReader.h"
#include "files/WriteDae.h"
#include "peers/Pictures.h"
#include "tools/snapping/BenchModel.h"
#include "vrui/PopupDialogsContainer.h"

using namespace engine;

ENGINE_SCENE("Scene 1", BuildSnapTestScene)

namespace {

// Uses the test fixture as a plain object. No test runner calls SetUp here, so the constructor
// does, and TestBody is there because a test class stays abstract without it. The using lines open
// protected members to the benchmarks.
struct Program : FilesTest {
    using FilesTest::folder;
    using FilesTest::Frames;
    using FilesTest::Hand;
    using FilesTest::Open;
    using FilesTest::Root;
    using FilesTest::Save;
    using FilesTest::Write;
    Program() { SetUp(); }
    void TestBody() override {}
};

template <class F>
double Once(F&& run) // seconds
{
    const double start = Seconds();
    run();
    return Seconds() - start;
}

template <class F>
double Best(F&& run) // of several: what else the machine does is left out
{
    // Five runs in all, and the shortest counts.
    double best = Once(run);
    for (int i = 0; i < 4; ++i)
        best = std::min(best, Once(run));
    return best;
}

// How many times the first, smaller run's.
double Times(const char* what, double took)
{
    // Lives as long as the process. The first call for a name stores its time and returns 1, and
    // later ones are divided by that, so the smaller size has to run first.
    static std::map<std::string, double> first;
    return took / first.emplace(what, took).first->second;
}

void SaveATown(benchmark::State& state) // of size N, so of N * N towns
{
    for (auto _ : state) {
        peers::Model town = peers::MakeTown(int(state.range(0)));
        // Without the texture frames, the times are about the geometry and not about pictures.
        std::erase_if(town.frames,
                      [](const peers::Frame& frame) { return frame.record["cmd"] == "texture"; });
        // A yardstick from the same machine: the save is also given as a multiple of this, which
        // says more than seconds do.
        const double definitions = Once([&] { const BenchModel alone(town); });
        Program program;
        program.Open(program.Write("town.quorvane", town));
        const Path saved = program.folder / "saved.quorvane";
        const double save = Once([&] { program.Save(saved); });
        // Reads the file that was just saved, so the export can't come before the save.
        const double exported = Once([&] { WriteDae(program.folder / "town.dae").Convert(saved); });
        state.counters["save, s"] = save;
        state.counters["of making definitions"] = save / definitions;
        state.counters["save, times the first"] = Times("save", save);
        state.counters["export, times the first"] = Times("export", exported);
    }
}
// From 1 to 10 the town grows a hundredfold, so a cost in step with its size shows as about 100
// times the first.
BENCHMARK(SaveATown)->Arg(1)->Arg(10)->Iterations(1)->Unit(benchmark::kSecond);

void LongestFrameOfASave(benchmark::State& state) // with large pictures that nobody has changed
{
    constexpr int PICTURES = 50, SIDE = 2048;
    for (auto _ : state) {
        // Encoded once and used for each of the 50 materials, before any time is taken.
        const auto picture = peers::Png(SIDE, SIDE, [](int x, int y) {
            return peers::Pixel{uint8_t(x), uint8_t(y), uint8_t(x ^ y)};
        });
        peers::ModelWriter writer;
        auto& top = writer.AddDefinition("").content;
        for (int i = 0; i < PICTURES; ++i) {
            const int material =
                writer.AddMaterial("Picture " + std::to_string(i), 0xffffff, 1,
                                   {.pixel_width = SIDE, .pixel_height = SIDE, .bytes = picture});
            const double x = i;
            // One triangle for each material, side by side along x, so that each picture is in use
            // in the model.
            top.AddPolygon({peers::Loop{{x, 0, 0}, {x + 1, 0, 0}, {x, 1, 0}}},
                           {material, peers::MappingAlong({1, 0, 0}, {0, 1, 0}, 1)});
        }
        Program program;
        program.Open(program.Write("pictures.quorvane", writer.Finish()));
        // Runs single frames until done says so, and returns the longest in seconds.
        auto longest = [&](const std::function<bool()>& done) {
            double worst = 0;
            while (!done())
                worst = std::max(worst, Once([&] { program.Frames(1); }));
            return worst;
        };
        // Counts down to 0, so 200 frames without a save give the measure to compare with.
        int left = 200;
        const double before = longest([&] { return left-- == 0; });
        std::atomic<bool> saved = false;
        // The save runs on the background thread while this one goes on with frames. The flag is
        // set last, and the loop below waits for it, so the references stay good.
        program.Root().geometry->bkgnd_thread->RWaitForSync(
            [&, geometry = program.Root().geometry] {
                FileSaver(geometry).Th_SaveFile(program.folder / "saved.quorvane");
                saved = true;
            });
        const double during = longest([&] { return saved.load(); });
        state.counters["before, ms"] = before * 1e3;
        // Near 1 means that the save doesn't hold up the frames.
        state.counters["times before"] = during / before;
    }
}
BENCHMARK(LongestFrameOfASave)->Iterations(1)->Unit(benchmark::kSecond);

void ParseALargeFile(benchmark::State& state)
{
    // Records of one mebibyte each, about 500 in all.
    constexpr size_t RECORDS = 500, SIZE = 1 << 20;
    for (auto _ : state) {
        Program program;
        peers::Model model = peers::MakeSquare();
        const peers::Json record{{"cmd", "texture"}, {"name", "large"}};
        // Put before the last frame, which stays the last.
        for (size_t i = 0; i < RECORDS; ++i)
            model.frames.insert(model.frames.end() - 1,
                                peers::Frame{record, peers::Bytes(SIZE, uint8_t(i))});
        const Path path = program.Write("large.quorvane", model);
        // Lets go of the model, so that its records don't count as memory in use below.
        model = {};
        // Merely reads the bytes, 64 KiB at a time: the least that parsing could cost.
        auto read = [&] {
            FileReader file(path);
            std::vector<uint8_t> piece(1 << 16);
            while (file.Read(piece) > 0) {
            }
        };
        const double bytes = Best(read);
        // Blocks from the heap plus those that malloc maps on their own, as it may do with large
        // ones. Divided by SIZE, the result counts in records.
        auto in_use = [] { return double(mallinfo2().uordblks + mallinfo2().hblkhd) / SIZE; };
        const double before = in_use();
        double most = before;
        const double records = Best([&] {
            ModelFileReader file(path);
            // Measured while the record is still held, so at least that one is in the number. A
            // reader that kept what it has read would climb towards 500.
            while (const auto record = file.Next())
                most = std::max(most, in_use());
        });
        state.counters["times reading"] = records / bytes;
        state.counters["memory, largest records"] = most - before;
    }
}
BENCHMARK(ParseALargeFile)->Iterations(1)->Unit(benchmark::kSecond);

void BrowseAFolder(benchmark::State& state) // with so many pictures
{
    for (auto _ : state) {
        Program program;
        QCommand listing;
        listing.history = {"c", "C:/pics", "pics"};
        // Three texts for each entry: an empty one, the path and the name. The history above has
        // the same form.
        for (int i = 0; i < state.range(0); ++i)
            for (const std::string& text :
                 {std::string(), "C:/pics/" + std::to_string(i), std::to_string(i) + ".png"})
                listing.names.push_back(text);
        FileOpenDialog::OpenFileOpenDialog(&program.Hand(), "Picture", {}, {}, {});
        program.Frames(3);
        // Counted once the dialog stands, so the difference is what the listing adds.
        const int before = LiveCount<SceneObject>();
        FileOpenDialog::CommandListFiles(listing);
        program.Frames(3);
        state.counters["objects"] = LiveCount<SceneObject>() - before;
    }
}
// The two sizes show whether the objects grow with the number of files or stay near what fits in
// view.
BENCHMARK(BrowseAFolder)->Arg(100)->Arg(10'000)->Iterations(1)->Unit(benchmark::kSecond);

} // namespace
