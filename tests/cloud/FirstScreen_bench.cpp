// The page of the files on this headset: they are read and sorted each time that it shows. Lines
// are made only where one looks.

#include <benchmark/benchmark.h>

#include "cloud/LocalFiles.h"
#include "core/EndRun.h"
#include "engine/TestFolder.h"

using namespace engine;

static void ListOfFiles(benchmark::State& state)
{
    TestFolder folder;
    const Path models = folder.path / "documents" / "Quorvane";
    for (int64_t i = 0; i < state.range(0); ++i) {
        std::filesystem::create_directories(models);
        SaveFile(models / ("Model " + std::to_string(i * 7919 % 10007) + ".quorvane"), {});
    }
    auto page = SceneObject::Create("Files")->Add<LocalFiles>();
    for (auto _ : state)
        benchmark::DoNotOptimize(page->FindLocalFiles());
    DestroyNow(page->object);
    EndRun();
}
BENCHMARK(ListOfFiles)->Arg(10)->Arg(1000)->Unit(benchmark::kMicrosecond);
