// How fast faces and edges become uploads, and how much is sent when little has changed. Figures
// that name an aim stand beside a yardstick that was measured in the same run.

#include <benchmark/benchmark.h>

#include "ProcessFacts.h"
#include "engine/frame/Frame.h"
#include "engine/scene/Template.h"
#include "geometry/AbstractGeometry.h"
#include "geometry/ComponentDefinition.h"
#include "geometry/SourceMaterial.h"
#include "render/AddRemoveEdges.h"
#include "render/DrawnModel.h"
#include "render/ModelFeed.h"

using namespace engine;

namespace {

// Seconds, read from the steady clock, which never runs backwards, so the difference of two
// readings cannot be negative.
double Now()
{
    return std::chrono::duration<double>(std::chrono::steady_clock::now().time_since_epoch())
        .count();
}
// Runs the callable once on this thread and returns the wall time in seconds. Whatever the
// callable owns is destroyed before the second reading, so the freeing of its locals is part of
// the time.
template <class F>
double Seconds(F run)
{
    double start = Now();
    run();
    return Now() - start;
}

// Stands in for the GPU buffers: it adds up sizes and keeps no bytes, so a flush into it costs no
// graphics work and no memory for the data.
class CountingBuffers : public IMeshBuffers {
public:
    // The two totals live differently. Flush sets sent back to zero, so it covers the latest flush
    // alone, while allocated keeps growing until a caller clears it.
    size_t allocated = 0, sent = 0;
    // The factors are bytes per item: 44 a vertex, 13 a triangle, 26 an edge. A quad of 4 vertices
    // and 2 triangles thus takes 4 * 44 + 2 * 13 = 202 bytes.
    void AllocateVertices(int n) override { allocated += size_t(n) * 44; }
    void AllocateTriangles(int n) override { allocated += size_t(n) * 13; }
    void AllocateEdges(int n) override { allocated += size_t(n) * 26; }
    bool HasMemory() override { return true; }
    void Write(MeshBuffer, size_t, std::span<const uint8_t> bytes) override
    {
        sent += bytes.size();
    }
    void SetTriangles(const std::vector<MeshRun>&) override {}
    void SetEdges(const std::vector<MeshRun>&) override {}
    void Show() override {}
    // Plays the main thread's part for one adder. The emptiness flag and the bounds are required
    // outputs that nobody reads here.
    void Flush(IAdder& adder)
    {
        bool nonempty;
        BBox bounds;
        sent = 0;
        adder.MainThreadFlush(*this, nonempty, bounds);
    }
};

// A group with its faces ready to feed. The order of the fields matters: feed is built from
// meshes, so meshes has to be declared, and therefore initialised, before it.
struct PlacedGroup {
    std::shared_ptr<BigMeshes> meshes = std::make_shared<BigMeshes>();
    ModelFeed feed{meshes, nullptr};
    std::vector<std::shared_ptr<SourceMaterial>> materials;
    std::shared_ptr<GroupGeometry> group;
    FaceEdgeList faces;
    AbstractGeometryList leaves;

    PlacedGroup(int count, int corners)
    {
        for (int i = 0; i < 20; ++i) {
            materials.push_back(std::make_shared<SourceMaterial>());
            materials[i]->SetHSMaterial(std::make_shared<HSMaterial>(Color{i / 20.0f, 1, 1, 1}));
        }
        auto gdef = std::make_shared<GroupDefinition>();
        gdef->cdef = std::make_shared<ComponentDefinition>();
        group = std::make_shared<GroupGeometry>(std::weak_ptr<Geometry>(), gdef,
                                                Matrix4x4d::GetTranslationMatrix({1, 2, 3}),
                                                materials[0], false, false, false);
        std::vector<Vector3d> loop(corners);
        // Lays regular polygons of radius 1 on the ground plane in rows of 1000, one unit apart.
        // Face 1234 is centred on x = 234, z = 1. Materials go round in turn, so neighbouring
        // faces never share one.
        for (int i = 0; i < count; ++i) {
            for (int k = 0; k < corners; ++k) {
                double a = 2 * 3.14159265358979 * k / corners;
                loop[k] = {i % 1000 + std::cos(a), 0, i / 1000 + std::sin(a)};
            }
            faces.push_back(std::make_shared<FaceDefinition>(
                i, FaceDefinition::Loop(loop), std::vector<FaceDefinition::Loop>(),
                AffineSpace::Plane::FromPointAndNormal(loop[0], {0, 1, 0}), materials[i % 20],
                materials[i % 20]));
        }
        // One slot for each face, filled by Feed. Until then there is no drawn_name to read from a
        // leaf.
        leaves.resize(faces.size());
    }
    void Feed() { feed.Th_FeedGroup(group)->MakeGeometries(leaves, faces, 0); }
    // The faces of the mesh at index 1, which the callers ask for only after Feed.
    AddRemoveFaces& Mesh() { return *meshes->th_bigmeshes.at(1)->faces; }
};

// Against copying the same bytes to new memory.
void FeedQuads(benchmark::State& state)
{
    int count = int(state.range(0));
    double feeding = 0, copying = 0;
    for (auto _ : state) {
        // A new model for each pass, so the lists always grow from nothing. Building it stays out
        // of the result, because only the time given to SetIterationTime counts.
        PlacedGroup model(count, 4);
        double time = Seconds([&] { model.Feed(); });
        feeding += time;
        state.SetIterationTime(time);

        std::vector<uint8_t> source(size_t(count) * 214, 1);
        copying += Seconds([&] {
            std::vector<std::unique_ptr<uint8_t[]>> pages; // as the lists grow
            constexpr size_t PAGE = 8192 * 44;
            // Copies page by page, the last one cut short. For 10,000 quads, 2,140,000 bytes fill
            // five pages of 360,448 and leave 337,760 for the sixth. The pages are not cleared
            // first, so each byte is written only once.
            for (size_t at = 0; at < source.size(); at += PAGE) {
                pages.push_back(std::make_unique_for_overwrite<uint8_t[]>(PAGE));
                std::memcpy(pages.back().get(), &source[at], std::min(PAGE, source.size() - at));
            }
            benchmark::DoNotOptimize(pages);
        });
    }
    // Seconds over all passes become nanoseconds for one quad: 0.2 s for one pass of a million
    // quads gives 200.
    state.counters["ns_a_quad"] = feeding / state.iterations() / count * 1e9;
    state.counters["times_copying"] = feeding / copying;
}
BENCHMARK(FeedQuads)->Arg(10'000)->Arg(1'000'000)->UseManualTime()->Unit(benchmark::kMillisecond);

void FeedPolygonsTriangulatedBefore(benchmark::State& state)
{
    PlacedGroup model(1, int(state.range(0)));
    // Every entry points to the same FaceDefinition, so anything it stores on first use is worked
    // out once, not 100,000 times.
    model.faces.resize(100'000, model.faces[0]);
    model.leaves.resize(model.faces.size());
    for (auto _ : state) {
        model.Feed();
        // Takes the faces out again off the clock. Otherwise each pass would add another 100,000
        // to a mesh that is already full.
        state.PauseTiming();
        for (auto& leaf : model.leaves)
            model.feed.Th_Remove(leaf->drawn_name);
        model.feed.Th_Flush();
        CountingBuffers().Flush(model.Mesh());
        state.ResumeTiming();
    }
}
BENCHMARK(FeedPolygonsTriangulatedBefore)->Arg(5)->Arg(48)->Unit(benchmark::kMillisecond);

// What is sent must not depend on the size of the mesh.
void ChangeOneFace(benchmark::State& state)
{
    // The argument counts triangles and a quad has two, so 10,000 means 5,000 quads.
    PlacedGroup model(int(state.range(0)) / 2, 4);
    model.Feed();
    model.feed.Th_Flush();
    CountingBuffers gpu;
    // Sends the whole mesh before measuring starts. Left to the first pass, that upload would be
    // counted as the cost of adding one face.
    gpu.Flush(model.Mesh());
    FaceEdgeList one{model.faces[0]};
    AbstractGeometryList leaf(1);
    double added = 0, animated = 0, hidden = 0;
    // Keeps the largest upload of any pass, in thousands of bytes, so a single pass that sends too
    // much shows up instead of vanishing in an average.
    auto flush = [&](double& sent) {
        model.feed.Th_Flush();
        gpu.Flush(model.Mesh());
        sent = std::max(sent, gpu.sent / 1000.0);
    };
    for (auto _ : state) {
        model.feed.Th_FeedGroup(model.group)->MakeGeometries(leaf, one, 0);
        flush(added);
        model.feed.Th_SetAnimation(leaf[0]->drawn_name, 5);
        flush(animated);
        model.feed.Th_HideTemporarily(leaf[0]->drawn_name);
        flush(hidden);
        state.PauseTiming();
        // Puts the mesh back as it was, so that every pass changes the same state. Its upload goes
        // to a variable of its own and leaves the three figures alone.
        model.feed.Th_UnhideAll();
        model.feed.Th_Remove(leaf[0]->drawn_name);
        double unused = 0;
        flush(unused);
        state.ResumeTiming();
    }
    state.counters["KB_added"] = added;
    state.counters["KB_animated"] = animated;
    state.counters["KB_hidden"] = hidden;
}
BENCHMARK(ChangeOneFace)
    ->Arg(10'000)
    ->Arg(1'000'000)
    ->Iterations(50)
    ->Unit(benchmark::kMicrosecond);

// Against moving the same bytes by one face.
void RemoveFirstFace(benchmark::State& state)
{
    constexpr int QUADS = 500'000;
    double removing = 0, moving = 0;
    for (auto _ : state) {
        PlacedGroup model(QUADS, 4);
        model.Feed();
        model.feed.Th_Flush();
        CountingBuffers().Flush(model.Mesh());
        // 202 bytes a quad are its vertices and triangles, 101,000,000 bytes in all. Source and
        // target overlap, which is why this is memmove and not memcpy.
        std::vector<uint8_t> bytes(size_t(QUADS) * 202, 1);
        moving += Seconds([&] {
            std::memmove(bytes.data(), bytes.data() + 202, bytes.size() - 202);
            benchmark::DoNotOptimize(bytes);
        });
        // Closing up alone: what is sent afterwards is the whole mesh, once.
        model.feed.Th_Remove(model.leaves[0]->drawn_name);
        double time = Seconds([&] { model.Mesh().Compact(); });
        removing += time;
        state.SetIterationTime(time);
    }
    state.counters["times_memmove"] = removing / moving;
}
// The number of passes is fixed because each one builds and feeds half a million quads off the
// clock, work that the library would not see when choosing a number itself.
BENCHMARK(RemoveFirstFace)->Iterations(5)->UseManualTime()->Unit(benchmark::kMillisecond);

// Replaces the last thousand edges of a short and of a long list, so that the two times show
// whether the cost follows the change or the length. The count must be at least 1000, or the first
// index would be negative.
void ChangeNewestThousandEdges(benchmark::State& state)
{
    int count = int(state.range(0));
    AddRemoveEdges edges;
    std::vector<int> ids;
    for (int i = 0; i < count; ++i)
        ids.push_back(edges.AddEdge(Vector3(i, 0, 0), Vector3(i, 1, 0), EdgeColor::Black));
    edges.Done();
    CountingBuffers gpu;
    gpu.Flush(edges);
    for (auto _ : state) {
        for (int i = count - 1000; i < count; ++i)
            edges.Remove(ids[i]);
        // Adding returns new ids, which must replace the old ones, since the next pass removes by
        // them.
        for (int i = count - 1000; i < count; ++i)
            ids[i] = edges.AddEdge(Vector3(i, 0, 0), Vector3(i, 1, 0), EdgeColor::Black);
        edges.Done();
        gpu.Flush(edges);
    }
}
BENCHMARK(ChangeNewestThousandEdges)->Arg(100'000)->Arg(5'000'000)->Unit(benchmark::kMicrosecond);

// Against filling a hash map with the same keys.
void BuildOutlines(benchmark::State& state)
{
    // Four edges a face, in a square grid rounded down: 100,000 gives 25,000 faces, a side of 158,
    // and so 99,856 edges actually added.
    int faces = int(state.range(0)) / 4, side = int(std::sqrt(faces));
    double building = 0, filling = 0;
    using Key = std::array<float, 6>;
    struct Hash {
        size_t operator()(const Key& key) const
        {
            // Hashes the 24 raw bytes. Equal keys must have equal bytes, which holds here because
            // the coordinates are whole numbers from zero up and no negative zero occurs.
            return std::hash<std::string_view>()(
                {reinterpret_cast<const char*>(key.data()), sizeof key});
        }
    };
    // Walks round each square, so an inner edge is seen twice, in opposite directions, and an edge
    // on the rim once.
    auto for_each_edge = [&](auto see) {
        for (int x = 0; x < side; ++x)
            for (int z = 0; z < side; ++z) {
                Vector3 corners[] = {{x, 0, z}, {x + 1, 0, z}, {x + 1, 0, z + 1}, {x, 0, z + 1}};
                for (int k = 0; k < 4; ++k)
                    see(corners[k], corners[(k + 1) % 4]);
            }
    };
    ProfileBuilder builder;
    for (auto _ : state) {
        double time = Seconds([&] {
            builder.Start();
            for_each_edge([&](Vector3 a, Vector3 b) { builder.AddEdge(a, b, {0, 1, 0}, 0); });
            benchmark::DoNotOptimize(builder.Collect());
        });
        building += time;
        state.SetIterationTime(time);
        filling += Seconds([&] {
            std::unordered_map<Key, int, Hash> map;
            for_each_edge([&](Vector3 a, Vector3 b) {
                // Puts the end with the larger coordinate first, so both directions give one key:
                // (0,0,0) to (1,0,0) is swapped, the reverse is kept. This relies on edges along
                // an axis; for a slanted one both directions could be swapped.
                if (a.x < b.x || a.z < b.z)
                    std::swap(a, b);
                ++map[{a.x, a.y, a.z, b.x, b.y, b.z}];
            });
            benchmark::DoNotOptimize(map);
        });
    }
    state.counters["times_hash_map"] = building / filling;
}
BENCHMARK(BuildOutlines)
    ->Arg(100'000)
    ->Arg(1'000'000)
    ->UseManualTime()
    ->Unit(benchmark::kMillisecond);

// Bytes for a million quads, without their leaves: in the lists, on the GPU, and at most during the
// load.
void MemoryOfAMillionQuads(benchmark::State& state)
{
    constexpr int QUADS = 1'000'000;
    for (auto _ : state) {
        BigMeshes meshes;
        auto material = std::make_shared<HSMaterial>(Color{1, 1, 1, 1});
        constexpr int TRIANGLES[] = {0, 1, 2, 0, 2, 3};
        double before = ResidentBytes();
        for (int i = 0; i < QUADS; ++i) {
            // A face is added in a fixed order: start, corners, triangles that index those
            // corners, texture coordinates, complete.
            meshes.Th_StartAddFace({0, 1, 0}, material, material, 0, 3);
            for (int k = 0; k < 4; ++k)
                meshes.Th_AddVertex(Vector3(i, 0, k), {0, 1, 0});
            meshes.Th_AddTriangulation(TRIANGLES, false, {});
            meshes.Th_AddTextureCoord({}, {});
            meshes.Th_FaceComplete();
        }
        double lists = ResidentBytes() - before;
        CountingBuffers gpu;
        gpu.Flush(*meshes.th_bigmeshes[1]->adder); // the automatic flush, which comes first
        // Forgets what the first flush allocated, so that the figure covers only the flush below.
        gpu.allocated = 0;
        meshes.Th_Flush();
        // Read while the lists and whatever Th_Flush has prepared both exist, before the main
        // thread takes it. GPU bytes are only counted, never held, so they are not in this
        // reading.
        double peak = ResidentBytes() - before;
        gpu.Flush(*meshes.th_bigmeshes[1]->adder);
        state.counters["bytes_a_quad"] = lists / QUADS;
        state.counters["gpu_bytes_a_quad"] = double(gpu.allocated) / QUADS;
        state.counters["peak_to_sum"] = peak / (lists + gpu.allocated);
    }
}
// One pass only, as memory freed by an earlier one could stay resident and falsify the starting
// figure.
BENCHMARK(MemoryOfAMillionQuads)->Iterations(1)->Unit(benchmark::kMillisecond);

// What a model that moves costs before culling follows its meshes, not its triangles.
void MoveAModelOfTwentyMeshes(benchmark::State& state)
{
    Ref<ZozeRevezu> renderer =
        Instantiate(Resource<SceneObject>("Model/Renderer"))->Get<ZozeRevezu>();
    Frame::Step(0.01);
    auto meshes = renderer->Meshes();
    constexpr int TRIANGLES[] = {0, 1, 2, 0, 2, 3};
    // Separate material objects, handed out in turn below, spread the faces over many materials
    // however many triangles there are. The meshes counter shows how many meshes came of it.
    std::vector<std::shared_ptr<HSMaterial>> materials(20 * NUM_MATPAIR);
    for (auto& material : materials)
        material = std::make_shared<HSMaterial>(Color{1, 1, 1, 1});
    for (int i = 0; i < state.range(0) / 2; ++i) {
        auto& material = materials[i % materials.size()];
        meshes->Th_StartAddFace({0, 1, 0}, material, material, 0, 3);
        for (int k = 0; k < 4; ++k)
            meshes->Th_AddVertex(Vector3(i, 0, k), {0, 1, 0});
        meshes->Th_AddTriangulation(TRIANGLES, false, {});
        meshes->Th_AddTextureCoord({}, {});
        meshes->Th_FaceComplete();
    }
    meshes->Th_Flush();
    ZozeRevezu::State& drawn = renderer->Inside();
    // Does the first, full upload off the clock, so the loop measures only what a move brings
    // about.
    drawn.MainThreadFlushGeometry(*renderer.operator->());
    float x = 0;
    for (auto _ : state) {
        // The position differs in every pass, so no pass can be cheap merely because nothing
        // moved.
        renderer->transform->SetPosition({x += 0.01f, 0, 0});
        drawn.MainThreadFlushGeometry(*renderer.operator->());
    }
    state.counters["meshes"] = double(drawn.drawn.size() - 1);
    // The object is destroyed and a frame stepped, so the run with the next size does not share
    // the scene with this model.
    DestroyNow(renderer->object);
    Frame::Step(0.01);
}
BENCHMARK(MoveAModelOfTwentyMeshes)->Arg(10'000)->Arg(1'000'000)->Unit(benchmark::kMicrosecond);

} // namespace
