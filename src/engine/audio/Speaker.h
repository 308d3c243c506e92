#pragma once
// One person who is heard: packets come in any order or not at all, and leave as an even sound.

#include <cstdint>
#include <map>
#include <memory>
#include <mutex>
#include <span>
#include <vector>

#include "engine/audio/Audio.h"

struct OpusDecoder;

namespace engine::inner {

constexpr int VOICE_RATE = 48000, VOICE_FRAME = 960; // samples: 20 ms

// Sound on its way to the audio thread.
class VoiceOutput : public Component, public AudioOutput {
public:
    void Fill(std::span<float> interleaved, int channels) override;
    void Append(std::span<const float> samples);
    size_t Waiting(); // samples

private:
    std::mutex lock; // guards what follows, for a copy at a time
    std::array<float, VOICE_RATE> ring{};
    size_t first = 0, count = 0;
};

class Speaker { // main thread
public:
    explicit Speaker(Ref<Transform> below);
    ~Speaker();
    Speaker(const Speaker&) = delete;
    void Add(uint32_t number, std::span<const uint8_t> opus);
    void Play(); // each frame
    double last_heard = 0;

private:
    void Decode(std::span<const uint8_t> opus, bool of_the_one_before);
    // What was said while this program stood still would delay all that follows.
    void SkipWhatIsOld();

    std::unique_ptr<OpusDecoder, void (*)(OpusDecoder*)> decoder;
    Ref<VoiceOutput> output;
    std::map<int64_t, std::vector<uint8_t>> waiting; // by their numbers, which go on after 2^32
    int64_t next = 0;
    bool playing = false;
    size_t delay; // samples that are kept ready; grows when they didn't suffice
};

} // namespace engine::inner
