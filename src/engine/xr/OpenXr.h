#pragma once
// The headset of an OpenXR runtime.

#include <stdexcept>

#include "engine/xr/Xr.h"

namespace engine {

// What is missing, as the end of a sentence. `worth_a_word` unless nothing here speaks of headsets.
struct NoHeadset : std::runtime_error {
    explicit NoHeadset(const std::string& what, bool worth_a_word = true)
        : std::runtime_error(what), worth_a_word(worth_a_word)
    {
    }
    bool worth_a_word;
};

// Throws NoHeadset, and then has left the GPU as it was, so that a window can open. Some runtimes
// simulate a headset when none is plugged in: who would rather have a window doesn't want that.
std::unique_ptr<Device> MakeOpenXrDevice(bool even_simulated);

} // namespace engine
