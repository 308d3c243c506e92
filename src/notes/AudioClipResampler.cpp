#include "notes/AudioClipResampler.h"

#include <algorithm>
#include <stdexcept>

#include <speex/speex_resampler.h>

AudioClipResampler::AudioClipResampler(int source_rate, int target_rate)
    : SourceRate(source_rate), TargetRate(target_rate)
{
    constexpr int QUALITY = 5; // of 10
    if (source_rate == target_rate)
        return;
    if (source_rate <= 0 || target_rate <= 0)
        throw std::invalid_argument("no such sample rate");
    int error = 0;
    auto* made =
        speex_resampler_init(1, unsigned(source_rate), unsigned(target_rate), QUALITY, &error);
    if (!made)
        throw std::runtime_error(speex_resampler_strerror(error));
    state.reset(made, speex_resampler_destroy);
    speex_resampler_skip_zeros(made);
}

void AudioClipResampler::Convert(std::span<const float>& input, std::span<float>& output)
{
    if (!state) {
        const size_t count = std::min(input.size(), output.size());
        std::copy_n(input.begin(), count, output.begin());
        input = input.subspan(count);
        output = output.subspan(count);
        return;
    }
    auto in = spx_uint32_t(input.size()), out = spx_uint32_t(output.size());
    speex_resampler_process_float(state.get(), 0, input.data(), &in, output.data(), &out);
    input = input.subspan(in);
    output = output.subspan(out);
}

std::span<const float> AudioClipResampler::PushData(std::span<const float> samples)
{
    if (!state)
        return samples;
    constexpr size_t MORE = 16; // what it has kept back may come now
    out_buffer.resize(samples.size() * size_t(TargetRate) / size_t(SourceRate) + MORE);
    std::span<float> room(out_buffer);
    while (!samples.empty() && !room.empty())
        Convert(samples, room);
    return std::span(out_buffer).first(out_buffer.size() - room.size());
}
