#pragma once
// From one sample rate to another, one channel. One thread at a time; after it is made it allocates
// nothing but what Push returns.

#include <memory>
#include <span>
#include <vector>

struct SpeexResamplerState_;

class AudioClipResampler {
public:
    AudioClipResampler(int source_rate, int target_rate); // throws for rates that make no sense

    const int SourceRate, TargetRate;

    // All of the input, as much output as it gives. Stands until the next call.
    std::span<const float> PushData(std::span<const float> samples);
    // Takes from `input` what it needs for `output`, and shortens both by what it has used.
    void Convert(std::span<const float>& input, std::span<float>& output);

private:
    std::shared_ptr<SpeexResamplerState_> state; // none: the rates are equal
    std::vector<float> out_buffer;
};
