// How fast records come in and go out, against the least that could be done with the same bytes.
#include <fstream>

#include <malloc.h>

#include <benchmark/benchmark.h>

#include "core/BoundedSizeQueue.h"
#include "engine/platform/Files.h"
#include "peers/Entities.h"
#include "peers/Frames.h"
#include "wire/Demultiplexer.h"
#include "wire/EarlyCache.h"
#include "wire/QEntity.h"

using namespace engine;

namespace {

// The same bytes again and again, as a socket gives them.
class Repeating : public IBinaryConnection {
public:
    Repeating(const peers::Bytes& bytes, int times, size_t at_once)
        : bytes(bytes), times(times), at_once(at_once)
    {
    }
    int Receive(std::span<uint8_t> input) override
    {
        if (at == bytes.size()) {
            at = 0;
            times--;
        }
        if (times <= 0)
            return 0;
        const size_t count = std::min({input.size(), bytes.size() - at, at_once});
        std::memcpy(input.data(), bytes.data() + at, count);
        at += count;
        return static_cast<int>(count);
    }
    void SendAll(std::span<const uint8_t>) override {}
    void Shutdown() override {}

private:
    const peers::Bytes& bytes;
    int times;
    const size_t at_once;
    size_t at = 0;
};

peers::Bytes Payload(size_t size)
{
    return peers::Pack({{{"cmd", "texture"}, {"name", "a"}}, peers::Bytes(size, 1)});
}

constexpr size_t SOCKET = 1 << 20;

void PayloadsReceivedToQueued(benchmark::State& state)
{
    const auto count = static_cast<int>(state.range(0));
    const peers::Bytes bytes = Payload(static_cast<size_t>(state.range(1)) << 20);
    for (auto _ : state) {
        Repeating source(bytes, count, SOCKET);
        Demultiplexer demultiplexer(source);
        BoundedSizeQueue<std::unique_ptr<QCommand>> queue(int64_t{1} << 40);
        while (auto command = demultiplexer.Next()) {
            queue.LockEnqueue(std::move(command));
            queue.LockNonBlockingDequeue();
        }
    }
    state.SetBytesProcessed(state.iterations() * count * static_cast<int64_t>(bytes.size()));
}
void PayloadsAllocatedAndCopied(benchmark::State& state)
{
    const auto count = state.range(0);
    const peers::Bytes bytes = Payload(static_cast<size_t>(state.range(1)) << 20);
    for (auto _ : state)
        for (int64_t i = 0; i < count; i++) {
            std::unique_ptr<uint8_t[]> copy(new uint8_t[bytes.size()]);
            for (size_t at = 0; at < bytes.size(); at += SOCKET)
                std::memcpy(copy.get() + at, bytes.data() + at,
                            std::min(SOCKET, bytes.size() - at));
            benchmark::DoNotOptimize(copy.get());
        }
    state.SetBytesProcessed(state.iterations() * count * static_cast<int64_t>(bytes.size()));
}
BENCHMARK(PayloadsReceivedToQueued)->Args({1000, 1})->Args({20, 64})->Unit(benchmark::kMillisecond);
BENCHMARK(PayloadsAllocatedAndCopied)
    ->Args({1000, 1})
    ->Args({20, 64})
    ->Unit(benchmark::kMillisecond);

const peers::Frame SMALL{{{"cmd", "set_scene"},
                          {"id", 17},
                          {"v", {1.5, 2.25, -3.125, 0.1, 0.2}},
                          {"id_list", {1, 2, 3, 4}},
                          {"name", "a name of some length"}},
                         {}};

void SmallRecordsReceivedToParsed(benchmark::State& state)
{
    const peers::Bytes bytes = peers::Pack(SMALL);
    constexpr int COUNT = 200'000;
    for (auto _ : state) {
        peers::Bytes many;
        for (int i = 0; i < 80; i++)
            many.insert(many.end(), bytes.begin(), bytes.end());
        Repeating full(many, COUNT / 80, SOCKET);
        Demultiplexer demultiplexer(full);
        while (auto command = demultiplexer.Next())
            benchmark::DoNotOptimize(command.get());
    }
    state.SetItemsProcessed(state.iterations() * COUNT);
}
void SmallRecordsParsed(benchmark::State& state)
{
    const std::string text = SMALL.record.dump();
    constexpr int COUNT = 200'000;
    for (auto _ : state)
        for (int i = 0; i < COUNT; i++) {
            QCommand command;
            FromJson(text, command);
            benchmark::DoNotOptimize(&command);
        }
    state.SetItemsProcessed(state.iterations() * COUNT);
}
BENCHMARK(SmallRecordsReceivedToParsed)->Unit(benchmark::kMillisecond);
BENCHMARK(SmallRecordsParsed)->Unit(benchmark::kMillisecond);

void OneLongText(benchmark::State& state) // in receives of a network's packets
{
    const std::string name(static_cast<size_t>(state.range(0)) << 20, 'x');
    const peers::Bytes bytes = peers::Pack({{{"cmd", "debug"}, {"name", name}}, {}});
    for (auto _ : state) {
        state.PauseTiming();
        malloc_trim(0); // such a text comes once, into memory that nobody has used yet
        state.ResumeTiming();
        Repeating source(bytes, 1, 1400);
        benchmark::DoNotOptimize(Demultiplexer(source).Next().get());
    }
}
BENCHMARK(OneLongText)->Arg(4)->Arg(8)->Arg(16)->Unit(benchmark::kMillisecond);

RawBytes ManyEdges(int64_t count)
{
    peers::Entities entities;
    for (int64_t i = 0; i < count; i++)
        entities.AddEdge({double(i), 0, 0}, {double(i), 1, 0});
    return RawBytes(entities.Payload());
}
void EntitiesRead(benchmark::State& state)
{
    const RawBytes payload = ManyEdges(state.range(0));
    for (auto _ : state) {
        QEntity entity(payload);
        Vector3d sum;
        for (size_t rawpos = 0; rawpos < payload.size();)
            if (entity.ParseNext(rawpos) == QEntity::T_EDGE)
                sum += entity.ExtractVector(0) + entity.ExtractVector(3);
        benchmark::DoNotOptimize(&sum);
    }
}
void DoublesSummed(benchmark::State& state)
{
    const RawBytes payload = ManyEdges(state.range(0));
    for (auto _ : state) {
        double sum = 0;
        for (size_t at = 0; at < payload.size(); at += 8) {
            double value;
            std::memcpy(&value, payload.data() + at, 8);
            sum += value;
        }
        benchmark::DoNotOptimize(sum);
    }
}
BENCHMARK(EntitiesRead)->Arg(10'000)->Arg(1'000'000)->Unit(benchmark::kMicrosecond);
BENCHMARK(DoublesSummed)->Arg(10'000)->Arg(1'000'000)->Unit(benchmark::kMicrosecond);

constexpr int BODIES = 1000;
constexpr size_t BODY = 100'000;

void CacheHits(benchmark::State& state)
{
    const Path folder = std::filesystem::temp_directory_path() / "quorvane-bench";
    std::filesystem::remove_all(folder);
    UseFolders(folder, folder);
    EarlyCache cache([](const KBase&) {});
    EarlyCache::Queue queue(int64_t{1} << 40);
    auto record = [](int number) {
        auto command = std::make_unique<QCommand>();
        command->cmd = "cache";
        std::string raw(20, 'c');
        std::memcpy(raw.data(), &number, sizeof number);
        raw += R"({"cmd":"texture","name":"a"})";
        command->rawdata = RawBytes({reinterpret_cast<const uint8_t*>(raw.data()), raw.size()});
        return command;
    };
    auto body = std::make_unique<QCommand>();
    body->cmd = "fcache";
    body->rawdata = RawBytes(peers::Bytes(BODY, 1));
    for (int i = 0; i < BODIES; i++) {
        cache.Th_Enqueue(record(i), queue);
        cache.Th_Enqueue(std::make_unique<QCommand>(*body), queue);
    }
    auto load = [&] {
        for (int i = 0; i < BODIES; i++)
            cache.Th_Enqueue(record(i), queue);
        while (queue.LockNonBlockingDequeue()) {
        }
    };
    load(); // into memory that is touched for the first time
    for (auto _ : state)
        load();
}
void FilesRead(benchmark::State& state) // those of CacheHits
{
    for (auto _ : state) {
        std::vector<std::unique_ptr<char[]>> bodies; // kept, as a load keeps them
        for (const auto& entry : std::filesystem::directory_iterator(EarlyCache::CacheDir())) {
            std::ifstream file(entry.path(), std::ios::binary);
            file.read(bodies.emplace_back(new char[BODY]).get(), BODY);
        }
    }
}
BENCHMARK(CacheHits)->Iterations(20)->Unit(benchmark::kMillisecond);
BENCHMARK(FilesRead)->Iterations(20)->Unit(benchmark::kMillisecond);

} // namespace
