#include "engine/audio/Mixer.h"

#include <algorithm>
#include <array>
#include <cmath>

#include <speex/speex_resampler.h>

namespace engine::inner {

namespace {

constexpr size_t BLOCK = 512; // frames at a time

// Copies samples from the position on and moves it. Returns how many there were.
size_t Take(Sound& sound, std::span<float> into)
{
    auto& samples = *sound.samples;
    std::lock_guard guard(samples.lock);
    size_t taken = 0;
    while (taken < into.size() && !samples.values.empty()) {
        if (sound.position >= samples.values.size()) {
            if (!sound.loop)
                break;
            sound.position = 0;
        }
        size_t count = std::min(into.size() - taken, samples.values.size() - sound.position);
        std::copy_n(samples.values.data() + sound.position, count, into.data() + taken);
        sound.position += count;
        taken += count;
    }
    return taken;
}

// One channel at the mixer's rate. Fewer than asked for: it is over.
size_t Render(Sound& sound, std::span<float> into)
{
    if (!sound.resampler)
        return Take(sound, into);
    size_t made = 0;
    while (made < into.size()) {
        std::array<float, 256> raw{};
        size_t before = sound.position, count = Take(sound, raw);
        bool ending = count == 0;
        if (ending) {
            count = std::min(sound.tail, raw.size());
            if (count == 0)
                break;
        }
        auto in = static_cast<spx_uint32_t>(count);
        auto out = static_cast<spx_uint32_t>(into.size() - made);
        speex_resampler_process_float(sound.resampler.get(), 0, raw.data(), &in, into.data() + made,
                                      &out);
        made += out;
        if (ending)
            sound.tail -= in;
        else if (in < count) { // what it didn't need now comes again
            size_t size = sound.samples->values.size();
            sound.position = (before % size + in) % size;
        }
        if (in == 0 && out == 0)
            break;
    }
    return made;
}

} // namespace

Mixer& TheMixer()
{
    static auto* mixer = new Mixer; // the audio thread may outlive everything else
    return *mixer;
}

void Mixer::Play(Sound sound)
{
    if (sound.samples && sound.samples->rate != RATE) {
        int error = 0;
        auto* state = speex_resampler_init(1, sound.samples->rate, RATE, 5, &error);
        if (!state)
            throw std::runtime_error(speex_resampler_strerror(error));
        speex_resampler_skip_zeros(state);
        sound.tail = speex_resampler_get_input_latency(state);
        sound.resampler.reset(state, speex_resampler_destroy);
    }
    std::lock_guard guard(lock);
    sounds.push_back(std::move(sound));
}

void Mixer::Stop(const AudioSource& source)
{
    std::lock_guard guard(lock);
    std::erase_if(sounds, [&](const Sound& sound) { return sound.source.Id() == source.Id(); });
}

bool Mixer::Plays(const AudioSource& source)
{
    std::lock_guard guard(lock);
    return std::ranges::any_of(
        sounds, [&](const Sound& sound) { return sound.source.Id() == source.Id(); });
}

std::vector<Ref<AudioSource>> Mixer::WithoutClip()
{
    std::lock_guard guard(lock);
    std::vector<Ref<AudioSource>> found;
    for (const auto& sound : sounds)
        if (!sound.samples)
            found.push_back(sound.source);
    return found;
}

void Mixer::SetOutput(Ref<AudioSource> source, AudioOutput* output)
{
    std::lock_guard guard(lock);
    for (auto& sound : sounds)
        if (sound.source == source && !sound.samples)
            sound.output = output;
}

void Mixer::Forget(AudioOutput* output)
{
    std::lock_guard guard(lock);
    for (auto& sound : sounds)
        if (sound.output == output)
            sound.output = nullptr;
}

bool Mixer::Silent()
{
    std::lock_guard guard(lock);
    return sounds.empty();
}

void Mixer::Add(Sound& sound, std::span<float> interleaved)
{
    size_t frames = interleaved.size() / CHANNELS;
    part.assign(interleaved.size(), 0);
    if (sound.samples) {
        std::span one(part.data(), frames);
        sound.over = Render(sound, one) < frames;
        for (size_t i = 0; i < interleaved.size(); ++i)
            interleaved[i] += one[i / CHANNELS] * sound.volume;
        return;
    }
    if (!sound.output)
        return;
    if (!Guarded([&] { sound.output->Fill(part, CHANNELS); })) {
        sound.output = nullptr; // it would fail a hundred times a second
        return;
    }
    for (size_t i = 0; i < interleaved.size(); ++i)
        if (std::isfinite(part[i]))
            interleaved[i] += part[i];
}

void Mixer::Produce(std::span<float> interleaved)
{
    std::ranges::fill(interleaved, 0.0f);
    std::lock_guard guard(lock);
    while (!interleaved.empty()) {
        auto block = interleaved.first(std::min(interleaved.size(), BLOCK * CHANNELS));
        for (auto& sound : sounds)
            Add(sound, block);
        interleaved = interleaved.subspan(block.size());
        std::erase_if(sounds, [](const Sound& sound) { return sound.over; });
    }
}

} // namespace engine::inner
