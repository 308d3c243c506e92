// What the cloud's roads cost beside the least that could be done: bytes through a channel, a model
// out of its cache, packets of other people, and strokes that rest.

#include <chrono>

#include <benchmark/benchmark.h>
#include <zlib.h>

#include "cloud/CloudNote.h"
#include "cloud/InflatedStream.h"
#include "cloud/MultiPlayer.h"
#include "cloud/RetryWebSocket.h"
#include "cloud/SerializeVRTools.h"
#include "content/OverlayIds.h"
#include "core/EndRun.h"
#include "engine/TestFolder.h"
#include "engine/frame/Drive.h"
#include "peers/Models.h"
#include "peers/Sockets.h"
#include "tools/overlays/OverlaysTest.h"
#include "vrui/TestManager.h"
#include "wire/Demultiplexer.h"

using namespace engine;

namespace {

using Time = std::chrono::steady_clock;
double Since(Time::time_point start)
{
    return std::chrono::duration<double>(Time::now() - start).count();
}

// ── 100 MB to a server ──

constexpr size_t PIECE = 24576, PIECES = 4300;

class Counting { // greets like the cloud, and acknowledges
public:
    std::string Address() const { return "ws://127.0.0.1:" + std::to_string(sockets.Port()); }
    void WaitForAll()
    {
        while (received < int(PIECES))
            std::this_thread::yield();
        received = 0;
    }

private:
    std::atomic<int> received = 0, socket = 0, all = 0;
    peers::Sockets sockets{
        0,
        {[this](int opened, const std::string& path) {
             socket = opened;
             all = 0;
             if (path.ends_with("rws=1"))
                 sockets.Send(opened, R"(@{"cmd":"hello","rws":"key","gtimeout":35})", true);
         },
         [this](int, const std::string& bytes, bool) {
             if (bytes.size() < PIECE)
                 return;
             ++received;
             if (++all % 100 == 0)
                 sockets.Send(socket, "@" + std::to_string(all), true);
         },
         [](int) {}}};
};

void BytesThroughAChannel(benchmark::State& state)
{
    Counting server;
    const std::vector<uint8_t> piece(PIECE, 7);
    double own = 0, least = 0;
    for (auto _ : state) {
        auto channel = std::make_shared<RetryWebSocket>();
        std::atomic<bool> open = false;
        channel->on_message = [](std::span<const uint8_t>, bool) {};
        channel->on_open = [&] { open = true; };
        channel->Connect(server.Address() + "/");
        while (!open)
            std::this_thread::yield();
        auto start = Time::now();
        for (size_t i = 0; i < PIECES; ++i) {
            channel->SendInPieces(piece);
            channel->WaitForRoom();
        }
        server.WaitForAll();
        own += Since(start);
        channel->Close();

        WebSocketClient bare;
        open = false;
        bare.on_open = [&] { open = true; };
        bare.Connect(server.Address() + "/");
        while (!open)
            std::this_thread::yield();
        start = Time::now();
        for (size_t i = 0; i < PIECES; ++i) {
            bare.Send(piece, false);
            bare.WaitForRoom(65536);
        }
        server.WaitForAll();
        least += Since(start);
    }
    state.counters["ratio"] = own / least;
    EndRun();
}
BENCHMARK(BytesThroughAChannel)->Iterations(5)->Unit(benchmark::kMillisecond);

// ── A model from its cache ──

class Plain : public IBinaryConnection { // bytes in memory
public:
    explicit Plain(const std::vector<uint8_t>& bytes) : bytes(bytes) {}
    int Receive(std::span<uint8_t> input) override
    {
        const size_t count = std::min(input.size(), bytes.size() - at);
        std::memcpy(input.data(), bytes.data() + at, count);
        at += count;
        return int(count);
    }
    void SendAll(std::span<const uint8_t>) override {}
    void Shutdown() override {}

private:
    const std::vector<uint8_t>& bytes;
    size_t at = 0;
};

int Records(IBinaryConnection& stream, int at_most)
{
    Demultiplexer demultiplexer(stream);
    int records = 0;
    while (records < at_most && demultiplexer.Next())
        ++records;
    return records;
}

void ModelFromItsCache(benchmark::State& state)
{
    TestFolder folder;
    std::vector<uint8_t> plain;
    const peers::Model town = peers::MakeTown(4);
    for (const auto& frame : town.frames) {
        const auto packed = peers::Pack(frame);
        plain.insert(plain.end(), packed.begin(), packed.end());
    }
    uLongf size = compressBound(plain.size());
    std::vector<uint8_t> packed(size);
    compress(packed.data(), &size, plain.data(), plain.size());
    packed.resize(size);
    const Path file = CloudCache::FileOf("town").value();
    SaveFile(file, packed);

    const int count = int(town.frames.size());
    double own = 0, least = 0;
    for (auto _ : state) {
        auto start = Time::now();
        InflatedStream stream(file);
        if (Records(stream, count) != count)
            state.SkipWithError("the cache holds less than the model");
        own += Since(start);
        start = Time::now();
        std::vector<uint8_t> inflated(plain.size());
        uLongf length = inflated.size();
        uncompress(inflated.data(), &length, packed.data(), packed.size());
        Plain bytes(inflated);
        Records(bytes, count);
        least += Since(start);
    }
    state.counters["ratio"] = own / least;
}
BENCHMARK(ModelFromItsCache)->Iterations(5)->Unit(benchmark::kMillisecond);

// ── Other people ──

struct Run : OverlaysRun {
    using OverlaysRun::Frame, OverlaysRun::root;
    Run() { Pelmora::_UseManager(std::make_unique<TestManager>()); }
    ~Run() { EndRun(); }
};

// A head, two hands, and 20 bars that a tool draws.
RawBytes Packet(int sender, float moved)
{
    BinaryBuilder out;
    out.AddInt(sender);
    out.AddInt(4 + 3 * 28);
    out.AddFloat(1);
    for (const float kind : {0.0f, 2.0f, 3.0f})
        for (const float value : {kind, kind + moved, 1.6f, float(sender), 0.0f, 0.0f, 0.0f})
            out.AddFloat(value);
    for (int i = 0; i < 20; ++i)
        for (const float value :
             {float(OV_CYLINDER), 0.0f, float(i), moved, 1.0f, float(i), moved, 0.01f})
            out.AddFloat(value);
    return out.GetBuffer();
}

void ReadingPackets(benchmark::State& state)
{
    Run run;
    SerializeVRTools::RegisterPrefabs(Resource<SceneObject>("Overlays/Cylinder"), "Cylinder");
    auto people = Instantiate(Resource<SceneObject>("Cloud/MultiPlayer"), run.root->transform)
                      ->Get<MultiPlayer>();
    const int count = int(state.range(0));
    for (int id = 1; id <= count; ++id) {
        people->MsgConnected(id, "Guest", {}, 0, {});
        people->CloudPlayerPosition(Packet(id, 0), true);
    }
    Run::Frame();
    const int before = LiveCount<SceneObject>();
    float moved = 0;
    for (auto _ : state) {
        moved += 0.001f;
        for (int id = 1; id <= count; ++id)
            people->CloudPlayerPosition(Packet(id, moved), true);
    }
    state.counters["created"] = LiveCount<SceneObject>() - before;
    state.SetItemsProcessed(state.iterations() * count);
}
BENCHMARK(ReadingPackets)->Arg(2)->Arg(30)->Unit(benchmark::kMicrosecond);

// ── Strokes that rest ──

void StillFrameWithSharedStrokes(benchmark::State& state)
{
    Run run;
    auto edges = CloudNote::GetInstancedEdges({1, 0, 0, 1});
    for (int i = 0; i < state.range(0); ++i) {
        const Vector3 at(float(i % 100), float(i / 100 % 100), float(i / 10000));
        edges->AddEdge({at, at + Vector3(0.5f, 0.2f, 0), 1});
    }
    Run::Frame();
    for (auto _ : state)
        edges->OnLateFrame(); // all that they cost the main thread
}
BENCHMARK(StillFrameWithSharedStrokes)->Arg(100)->Arg(100000);

} // namespace
