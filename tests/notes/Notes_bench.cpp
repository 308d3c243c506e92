// What strokes cost in a model that is full of them, and how many draws they take; what playing a
// voice costs beside decoding it.

#include <chrono>

#include <benchmark/benchmark.h>
#include <opus.h>

#include "core/EndRun.h"
#include "notes/AudioClipReader.h"
#include "notes/NoteLines.h"
#include "tools/overlays/OverlaysTest.h"

using namespace engine;

namespace {

struct Run : OverlaysRun {
    using OverlaysRun::Frame;
    Ref<NoteLines> notes = SceneObject::Create("Strokes", root->transform)->Add<NoteLines>();
    ~Run() { EndRun(); }
};

std::vector<Vector3> Curve(int number, int points)
{
    std::vector<Vector3> curve;
    for (int i = 0; i < points; ++i)
        curve.emplace_back(float(number % 100),
                           float(number / 100) + 0.3f * std::sin(0.1f * float(i)),
                           0.01f * float(i));
    return curve;
}
uint32_t ColorOf(int number)
{
    return uint32_t(number % 8 + 1) * 0x1F1F1Fu;
}

// One stroke of 300 points is hovered, added and erased, beside so many segments.
void AddAndErase(benchmark::State& state)
{
    Run run;
    std::vector<QNoteLine> lines;
    for (int i = 0; i < state.range(0) / 100; ++i)
        lines.push_back({i, ColorOf(i), "", 1, 0, Curve(i, 101)});
    run.notes->SetNoteLines(lines);
    const std::vector<Vector3> curve = Curve(50, 300);
    for (auto _ : state) {
        benchmark::DoNotOptimize(run.notes->HoverOverNodeLine({50.01, 0, 1}, 0.05));
        const int key = run.notes->AddNewNoteLine(ColorOf(1), curve, "", 1).key;
        run.notes->HideNoteLine(key);
    }
}
BENCHMARK(AddAndErase)->Arg(1000)->Arg(1000000)->Iterations(500)->Unit(benchmark::kMicrosecond);

void Draws(benchmark::State& state)
{
    constexpr int STROKES = 1000;
    for (auto _ : state) {
        double draws[2];
        for (bool one_by_one : {false, true}) {
            Run run;
            std::vector<QNoteLine> lines;
            for (int i = 0; i < STROKES; ++i) {
                if (one_by_one)
                    run.notes->AddNewNoteLine(ColorOf(i), Curve(i, 60), "", 1);
                else
                    lines.push_back({i, ColorOf(i), "", 1, 0, Curve(i, 60)});
            }
            if (!one_by_one)
                run.notes->SetNoteLines(lines);
            Run::Frame();
            draws[one_by_one] = double(Run::Frame().draws);
        }
        state.counters["at_once"] = draws[0];
        state.counters["one_by_one"] = draws[1];
    }
}
BENCHMARK(Draws)->Iterations(1)->Unit(benchmark::kMillisecond);

// 16 pages are 10 s.
void PlayVoice(benchmark::State& state)
{
    constexpr int PAGES = 16;
    int error = 0;
    OpusEncoder* encoder = opus_encoder_create(VoicePage::RATE, 1, OPUS_APPLICATION_AUDIO, &error);
    opus_encoder_ctl(encoder, OPUS_SET_BITRATE(24000));
    std::vector<std::vector<uint8_t>> packets;
    std::vector<RawBytes> pages;
    std::vector<float> frame(VoicePage::SAMPLES);
    for (int page = 0, sample = 0; page < PAGES; ++page) {
        std::vector<uint8_t> all;
        std::vector<int> sizes;
        for (int i = 0; i < VoicePage::PACKETS; ++i) {
            for (float& value : frame)
                value =
                    0.4f * std::sin(0.02f * float(sample % 3000) * float(sample++ / 9000 % 5 + 1));
            std::vector<uint8_t> packet(4000);
            packet.resize(size_t(
                opus_encode_float(encoder, frame.data(), VoicePage::SAMPLES, packet.data(), 4000)));
            all.insert(all.end(), packet.begin(), packet.end());
            sizes.push_back(int(packet.size()));
            packets.push_back(packet);
        }
        pages.push_back(VoicePage::Write(all, sizes));
    }
    opus_encoder_destroy(encoder);

    using Time = std::chrono::steady_clock;
    Run run;
    double own = 0, least = 0;
    std::vector<float> out(960);
    for (auto _ : state) {
        auto reader = SceneObject::Create("Voice", run.notes->transform)->Add<AudioClipReader>();
        for (int i = 0; i < 2; ++i)
            reader->StartPlaying(0, PAGES);
        for (int i = 0; i < PAGES; ++i)
            reader->AddPage(i, pages[size_t(i)]);
        const auto start = Time::now();
        while (!reader->Finished())
            reader->Fill(out, 2);
        const auto middle = Time::now();
        OpusDecoder* decoder = opus_decoder_create(VoicePage::RATE, 1, &error);
        for (const auto& packet : packets)
            opus_decode_float(decoder, packet.data(), int(packet.size()), frame.data(),
                              VoicePage::SAMPLES, 0);
        opus_decoder_destroy(decoder);
        own += std::chrono::duration<double>(middle - start).count();
        least += std::chrono::duration<double>(Time::now() - middle).count();
        DestroyNow(reader->object);
    }
    state.counters["ratio"] = own / least;
}
BENCHMARK(PlayVoice)->Unit(benchmark::kMillisecond);

} // namespace
