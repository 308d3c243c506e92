#include "engine/audio/Speaker.h"

#include <opus/opus.h>

#include "engine/frame/Frame.h"
#include "engine/scene/Template.h"

namespace engine::inner {

BOOST_DESCRIBE_STRUCT(VoiceOutput, (Component), ())
ENGINE_COMPONENT(VoiceOutput)

namespace {
constexpr size_t SHORTEST_DELAY = 3 * VOICE_FRAME, LONGEST_DELAY = 20 * VOICE_FRAME;
constexpr size_t NEARLY_EMPTY = VOICE_FRAME + VOICE_FRAME / 2; // a late packet is a lost one now
constexpr int64_t MOST_WAITING = 50;                           // packets: a second
} // namespace

// ── The audio thread ──

void VoiceOutput::Fill(std::span<float> interleaved, int channels)
{
    std::lock_guard hold(lock);
    const size_t frames = std::min(interleaved.size() / size_t(channels), count);
    for (size_t i = 0; i < frames; ++i) {
        for (int channel = 0; channel < channels; ++channel)
            interleaved[i * size_t(channels) + size_t(channel)] = ring[first];
        first = (first + 1) % ring.size();
    }
    count -= frames;
}

void VoiceOutput::Append(std::span<const float> samples)
{
    std::lock_guard hold(lock);
    for (const float sample : samples.first(std::min(samples.size(), ring.size() - count)))
        ring[(first + count++) % ring.size()] = sample;
}

size_t VoiceOutput::Waiting()
{
    std::lock_guard hold(lock);
    return count;
}

// ── Packets ──

Speaker::Speaker(Ref<Transform> below)
    : decoder(opus_decoder_create(VOICE_RATE, 1, nullptr), opus_decoder_destroy),
      delay(SHORTEST_DELAY)
{
    auto object = SceneObject::Create("Speaker", below);
    output = object->Add<VoiceOutput>();
    object->Add<AudioSource>()->Play();
}

Speaker::~Speaker()
{
    if (output)
        Destroy(output->object);
}

void Speaker::Add(uint32_t number, std::span<const uint8_t> opus)
{
    last_heard = Clock::FrameTime();
    constexpr int64_t FAR = 1000; // packets: a fresh start
    const int64_t ahead = int32_t(number - uint32_t(next)), place = next + ahead;
    if (waiting.empty() && !playing)
        next = place;
    else if (std::abs(ahead) > FAR)
        waiting.clear(), next = place;
    else if (ahead < 0)
        return; // too late
    waiting[place].assign(opus.begin(), opus.end());
}

void Speaker::SkipWhatIsOld()
{
    if (waiting.empty() || waiting.rbegin()->first - next < MOST_WAITING)
        return;
    next = waiting.rbegin()->first - int64_t(delay / VOICE_FRAME);
    waiting.erase(waiting.begin(), waiting.lower_bound(next));
}

void Speaker::Decode(std::span<const uint8_t> opus, bool of_the_one_before)
{
    std::array<float, VOICE_FRAME> samples;
    const int count =
        opus_decode_float(decoder.get(), opus.empty() ? nullptr : opus.data(), int(opus.size()),
                          samples.data(), VOICE_FRAME, of_the_one_before);
    if (count > 0)
        output->Append(std::span(samples).first(size_t(count)));
}

void Speaker::Play()
{
    const size_t ready = output->Waiting();
    if (!playing) {
        if (waiting.size() * VOICE_FRAME < delay)
            return; // speech has just begun
        next = waiting.begin()->first;
        playing = true;
    } else if (ready == 0) {
        delay = std::min(delay + VOICE_FRAME, LONGEST_DELAY);
        playing = !waiting.empty();
    }
    SkipWhatIsOld();
    while (output->Waiting() < delay && !waiting.empty()) {
        if (auto here = waiting.find(next); here != waiting.end()) {
            Decode(here->second, false);
            waiting.erase(here);
        } else if (output->Waiting() < NEARLY_EMPTY) {
            // Each packet repeats the one before it, roughly.
            auto after = waiting.find(next + 1);
            Decode(after == waiting.end() ? std::span<const uint8_t>() : after->second,
                   after != waiting.end());
        } else {
            return; // it may still come
        }
        ++next;
    }
}

} // namespace engine::inner
