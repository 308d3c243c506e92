#pragma once
// WAV files: read into one channel, and written as they grow.

#include <cstdint>
#include <fstream>
#include <span>
#include <string>
#include <vector>

namespace engine::inner {

struct Wav {
    int rate = 0;
    std::vector<float> samples;
};
// 16 or 32 bits, or single precision; several channels are mixed. BadRecord for anything else.
Wav ReadWav(std::span<const uint8_t> file);

class WavWriter { // 16 bits; whole after each Write
public:
    WavWriter(const std::string& file, int rate, int channels);
    void Write(std::span<const float> interleaved);

private:
    std::ofstream out;
    std::string name;
    uint32_t bytes = 0;
};

std::vector<float> Resampled(std::span<const float> samples, int from_rate, int to_rate);

} // namespace engine::inner
