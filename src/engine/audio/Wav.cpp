/*
 * Turns WAV bytes into one channel of floats, writes 16-bit WAV files piece by piece, and changes
 * the rate of samples. ReadWav walks the chunks in file order and returns at the first one with
 * sound, so the format has to come before it. WavWriter starts with the header of an empty file
 * and corrects its two sizes after each Write. Resampled stands apart from both and works on one
 * channel.
 */
#include "engine/audio/Wav.h"

#include <cmath>
#include <stdexcept>

#include <speex/speex_resampler.h>

#include "engine/platform/ByteReader.h"

namespace engine::inner {

Wav ReadWav(std::span<const uint8_t> file)
{
    ByteReader in(file);
    auto word = [&](ByteReader& from) {
        auto bytes = from.ReadBytes(4);
        return std::string(bytes.begin(), bytes.end());
    };
    auto riff = word(in);
    in.Read<uint32_t>();
    if (riff != "RIFF" || word(in) != "WAVE")
        throw BadRecord("this is no WAV file");
    int format = 0, channels = 0, bits = 0;
    Wav wav;
    while (in.Left() >= 8) {
        auto kind = word(in);
        size_t size = in.Read<uint32_t>();
        // A recording that was cut off says more than it holds.
        auto content = in.ReadBytes(std::min(size, in.Left()));
        // Chunks begin at even offsets; a chunk of 5 bytes is followed by one of padding that its
        // size leaves out.
        if (size % 2 && in.Left() > 0)
            in.ReadBytes(1);
        // Has its own reader, so whatever a chunk holds beyond the fields read here can't shift
        // the start of the next.
        ByteReader part(content);
        if (kind == "fmt ") {
            format = part.Read<uint16_t>();
            channels = part.Read<uint16_t>();
            wav.rate = static_cast<int>(part.Read<uint32_t>());
            // Skips the bytes per second and the block size, which follow from the other fields.
            part.ReadBytes(6);
            bits = part.Read<uint16_t>();
            if (format == 0xFFFE) { // the real one stands further behind
                part.ReadBytes(8);
                format = part.Read<uint16_t>();
            }
        } else if (kind == "data") {
            // Without an earlier format chunk, format and bits are still 0 and the check below
            // throws. It also keeps bits / 8 from being 0 in the division.
            bool whole = format == 1 && (bits == 16 || bits == 32),
                 real = format == 3 && bits == 32;
            if ((!whole && !real) || channels < 1 || wav.rate < 1 || wav.rate > 1000000)
                throw BadRecord("a WAV file of a kind that isn't known");
            // Rounds down to whole frames: 10 bytes of 16-bit stereo give 10 / 2 / 2 = 2, and the
            // last 2 bytes are ignored.
            size_t count = content.size() / (bits / 8) / channels;
            wav.samples.reserve(count);
            for (size_t i = 0; i < count; ++i) {
                float sum = 0;
                for (int c = 0; c < channels; ++c)
                    sum += real         ? part.Read<float>()
                           : bits == 16 ? part.Read<int16_t>() / 32768.0f
                                        : static_cast<float>(part.Read<int32_t>() / 2147483648.0);
                // The mean and not the sum, so full scale on all channels stays within -1 to 1.
                wav.samples.push_back(sum / static_cast<float>(channels));
            }
            return wav;
        }
    }
    throw BadRecord("a WAV file without sound");
}

WavWriter::WavWriter(const std::string& file, int rate, int channels)
    : out(file, std::ios::binary | std::ios::trunc), name(file)
{
    auto put = [&](auto value) { out.write(reinterpret_cast<const char*>(&value), sizeof value); };
    out << "RIFF";
    // What follows this field while there is no sound: 4 bytes of WAVE, 24 of format chunk and 8
    // of data header.
    put(uint32_t{36});
    out << "WAVEfmt ";
    put(uint32_t{16});
    put(uint16_t{1});
    put(static_cast<uint16_t>(channels));
    put(static_cast<uint32_t>(rate));
    put(static_cast<uint32_t>(rate * channels * 2));
    put(static_cast<uint16_t>(channels * 2));
    put(uint16_t{16});
    out << "data";
    put(uint32_t{0});
    if (!out.flush())
        throw std::runtime_error("can't write " + name);
}

void WavWriter::Write(std::span<const float> interleaved)
{
    std::vector<int16_t> whole;
    whole.reserve(interleaved.size());
    // NaN and infinity become silence, the rest is clamped: 1 gives 32767, -1 gives -32767 and 2
    // gives 32767 as well.
    for (float value : interleaved)
        whole.push_back(static_cast<int16_t>(
            std::lround(32767 * (std::isfinite(value) ? std::clamp(value, -1.0f, 1.0f) : 0))));
    out.write(reinterpret_cast<const char*>(whole.data()), whole.size() * 2);
    bytes += static_cast<uint32_t>(whole.size() * 2);
    // The sizes stand at bytes 4 and 40 of the header. After 960 samples in all, they are 1956 and
    // 1920.
    for (auto [place, value] : {std::pair(4, bytes + 36), {40, bytes}}) {
        out.seekp(place);
        out.write(reinterpret_cast<const char*>(&value), 4);
    }
    // Without this the next Write would go over the samples right behind the header.
    out.seekp(0, std::ios::end);
    if (!out.flush())
        throw std::runtime_error("can't write " + name);
}

std::vector<float> Resampled(std::span<const float> samples, int from_rate, int to_rate)
{
    if (from_rate == to_rate)
        return {samples.begin(), samples.end()};
    int error = 0;
    std::unique_ptr<SpeexResamplerState, decltype(&speex_resampler_destroy)> state(
        speex_resampler_init(1, from_rate, to_rate, 8, &error), speex_resampler_destroy);
    if (!state)
        throw std::runtime_error(speex_resampler_strerror(error));
    // Drops the silence that the filter's delay would put first, so the result starts level with
    // the input.
    speex_resampler_skip_zeros(state.get());
    // Rounds down: 441 samples from 44100 to 48000 give 480. The product is taken in 64 bits.
    std::vector<float> result(samples.size() * uint64_t(to_rate) / from_rate);
    // Silence fed in after the input pushes out the last samples, which the filter still holds
    // back.
    std::vector<float> tail(speex_resampler_get_input_latency(state.get()) + 1);
    size_t made = 0;
    for (std::span<const float> rest : {samples, std::span<const float>(tail)})
        while (!rest.empty() && made < result.size()) {
            // Both counts go in as room and come back as what was used and made, so the loop moves
            // on by the returned values.
            auto in = static_cast<spx_uint32_t>(std::min<size_t>(rest.size(), 1 << 16));
            auto out = static_cast<spx_uint32_t>(std::min<size_t>(result.size() - made, 1 << 20));
            speex_resampler_process_float(state.get(), 0, rest.data(), &in, result.data() + made,
                                          &out);
            made += out;
            rest = rest.subspan(in);
        }
    return result;
}

} // namespace engine::inner
