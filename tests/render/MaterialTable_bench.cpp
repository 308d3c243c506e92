// The table of materials, large pictures and the file of the custom warehouse, on a rendered model.

#include <unordered_map>

#include <benchmark/benchmark.h>

#include "ProcessFacts.h"
#include "render/CustomWarehouse.h"
#include "render/MaterialTable.h"
#include "render/TextureOps.h"

using namespace engine;

namespace {

template <class F>
double Seconds(F run)
{
    const auto start = std::chrono::steady_clock::now();
    run();
    return std::chrono::duration<double>(std::chrono::steady_clock::now() - start).count();
}

// ── A JPEG file of 8192 x 8192 pixels ──

const std::vector<uint8_t>& LargeJpeg()
{
    static const auto file = [] {
        const int side = 8192;
        Image image{side, side, Format::RGB24, {}};
        image.pixels.resize(size_t(side) * side * 3);
        uint32_t noise = 1;
        for (size_t i = 0; i < image.pixels.size(); i++) {
            noise = noise * 1664525 + 1013904223;
            image.pixels[i] = uint8_t((i / 3 % side / 40 + i / 3 / side / 50) + noise / (1u << 28));
        }
        return EncodeJpeg(image, 85);
    }();
    return file;
}

void JpegAtBudget(benchmark::State& state) // beside the full decode
{
    const auto& file = LargeJpeg();
    double reduced = 0, full = 0, grown = 0;
    for (auto _ : state) {
        const double before = ResidentBytes();
        std::ofstream("/proc/self/clear_refs") << 5 << std::flush; // the peak begins anew
        std::optional<Image> image;
        const double seconds = Seconds([&] { image = TextureOps::LoadImage(file, 2048); });
        if (!image || image->width != 2048)
            return state.SkipWithError("not reduced to 2048");
        grown = std::max(grown, (StatusBytes("VmHWM:") - before) / double(image->pixels.size()));
        reduced += seconds;
        full += Seconds([&] { benchmark::DoNotOptimize(DecodeImage(file)); });
        state.SetIterationTime(seconds);
    }
    state.counters["of_full_decode"] = reduced / full;
    state.counters["peak_per_result"] = grown; // the result itself included
}
BENCHMARK(JpegAtBudget)->UseManualTime()->Iterations(3)->Unit(benchmark::kMillisecond);

// ── The table ──

class Table : public MaterialTable {
public:
    void TestBody() override {}
    std::shared_ptr<Geometry> CurrentGeometry() const override // asked for once in each hand-over
    {
        handed_over++;
        return MaterialTable::CurrentGeometry();
    }
    static std::vector<std::string> Names(int64_t count, const std::string& kind = "Material ")
    {
        std::vector<std::string> names;
        for (int64_t i = 0; i < count; i++)
            names.push_back(kind + std::to_string(i));
        return names;
    }
    void Fill(const std::vector<std::string>& names)
    {
        materials->SetNames(names);
        for (const auto& name : names)
            if (!materials->GetSourceMaterialByName(name))
                Add(name, Plain(1));
        Frames();
    }

    using MaterialTable::Add, MaterialTable::Frames, MaterialTable::Plain;
    using MaterialTable::materials, MaterialTable::refreshes;
    mutable int handed_over = 0;
};

enum Change { SAME, REVERSED, HALF_NEW };

void SetNames(benchmark::State& state)
{
    Table table;
    const auto names = Table::Names(state.range(0));
    auto next = names;
    if (state.range(1) == REVERSED)
        std::reverse(next.begin(), next.end());
    if (state.range(1) == HALF_NEW)
        for (size_t i = 0; i < next.size(); i += 2)
            next[i] = "Another " + std::to_string(i);
    double all = 0, one_map = 0;
    for (auto _ : state) {
        table.Fill(names);
        std::unordered_map<std::string, int> map;
        one_map += Seconds([&] {
            for (size_t i = 0; i < next.size(); i++)
                map[next[i]] = int(i);
        });
        auto sent = next;
        const double seconds = Seconds([&] { table.materials->SetNames(std::move(sent)); });
        all += seconds;
        state.SetIterationTime(seconds);
    }
    state.counters["times_one_map"] = all / one_map;
}
BENCHMARK(SetNames)
    ->ArgsProduct({{1000, 20000}, {SAME, REVERSED, HALF_NEW}})
    ->ArgNames({"names", "change"})
    ->UseManualTime()
    ->Iterations(10)
    ->Unit(benchmark::kMicrosecond);

void ColourChangesInOneRound(benchmark::State& state)
{
    Table table;
    const auto names = Table::Names(state.range(0));
    table.Fill(names);
    auto looks = [&] {
        std::vector<std::shared_ptr<HSMaterial>> all;
        for (const auto& material : table.materials->GetNonDefaultModelMaterials())
            all.push_back(material->variants.Get()->front);
        return all;
    };
    const auto before = looks();
    table.handed_over = table.refreshes = 0;
    uint32_t color = 1;
    for (auto _ : state) {
        color++;
        for (const auto& name : names)
            table.Add(name, Table::Plain(color));
        table.Frames(1);
    }
    const auto after = looks();
    int replaced = 0; // only these make a request to the geometry thread
    for (size_t i = 0; i < before.size(); i++)
        replaced += before[i] != after[i];
    state.counters["hand_overs"] = double(table.handed_over) / double(state.iterations());
    state.counters["refreshes"] = double(table.refreshes) / double(state.iterations());
    state.counters["replaced"] = replaced;
}
BENCHMARK(ColourChangesInOneRound)->Arg(5000)->Iterations(10)->Unit(benchmark::kMillisecond);

// ── The file of the custom warehouse ──

class Warehouse : public MaterialTable {
public:
    explicit Warehouse(int64_t triangles)
    {
        SceneLoader::Register(Resource<CustomWarehouse>("CustomWarehouse"));
        CustomWarehouse::Initialize();
        EntityStream stream;
        const int corners = 102; // 100 triangles each
        for (int i = 0; i < triangles / 100; i++) {
            std::vector<Vector3d> disc;
            for (int c = 0; c < corners; c++) {
                const double angle = -2 * 3.14159265358979 * c / corners;
                disc.emplace_back(i % 100 * 3 + std::cos(angle), 0, i / 100 * 3 + std::sin(angle));
            }
            stream.Polygon(disc, {0, 1, 0}, 1 + i * (corners + 1), -1);
        }
        Update({{0, stream}});
        Frames();
    }
    ~Warehouse() override
    {
        CustomWarehouse::ResetStandardWarehouse();
        DestroyNow(room);
    }
    void TestBody() override {}

private:
    Ref<SceneObject> room = SceneObject::Create("Static Geometry");
    Ref<SceneObject> studio = SceneObject::Create("Studio", room->transform);
};

void EnvironmentFile(benchmark::State& state)
{
    Warehouse warehouse(state.range(0));
    CustomWarehouse::DumpNew(false);
    CustomWarehouse::Reload(false); // the first one also builds the shaders
    double written = 0, read = 0;
    for (auto _ : state) {
        written += Seconds([] { CustomWarehouse::DumpNew(false); });
        read += Seconds([] { CustomWarehouse::Reload(false); });
    }
    state.counters["write_ms"] = written * 1000 / double(state.iterations());
    state.counters["read_ms"] = read * 1000 / double(state.iterations());
    state.counters["file_MB"] =
        double(std::filesystem::file_size(CustomWarehouse::GetNewWarehouseFilename())) / 1e6;
}
BENCHMARK(EnvironmentFile)
    ->Arg(100'000)
    ->Arg(1'000'000)
    ->Iterations(3)
    ->Unit(benchmark::kMillisecond);

} // namespace
