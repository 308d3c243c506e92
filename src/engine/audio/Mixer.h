#pragma once
// All that sounds at the moment, added up.

#include <memory>
#include <mutex>
#include <span>
#include <vector>

#include "engine/audio/Audio.h"

typedef struct SpeexResamplerState_ SpeexResamplerState;

namespace engine::inner {

struct Samples {     // of a clip
    std::mutex lock; // a recording writes while others read
    std::vector<float> values;
    int rate = 0;
};

struct Sound {
    Ref<AudioSource> source;
    std::shared_ptr<Samples> samples; // none: the output's
    AudioOutput* output = nullptr;
    size_t position = 0;
    bool loop = false, over = false;
    float volume = 1;
    std::shared_ptr<SpeexResamplerState> resampler; // none when the rates agree
    size_t tail = 0; // samples of silence that still push the last ones out
};

class Mixer {
public:
    static constexpr int RATE = 48000, CHANNELS = 2;
    void Play(Sound sound);
    void Stop(const AudioSource& source);
    bool Plays(const AudioSource& source);
    std::vector<Ref<AudioSource>> WithoutClip(); // those that play their neighbour's output
    void SetOutput(Ref<AudioSource> source, AudioOutput* output);
    void Forget(AudioOutput* output); // waits until a running Fill has returned
    bool Silent();
    void Produce(std::span<float> interleaved); // the audio thread

private:
    void Add(Sound& sound, std::span<float> interleaved);
    std::mutex lock; // guards all below, also while an output fills
    std::vector<Sound> sounds;
    std::vector<float> part;
};
Mixer& TheMixer();

} // namespace engine::inner
