#pragma once
// How others see me, as it is remembered between runs: colour and shape, then my name. Main thread.

#include <optional>

#include "cloud/MultiPlayer.h"

struct AvatarPreference {
    // "0.5000 0.2500 1.0000 3.0000:Guest"; none: nothing, or nothing sensible, is stored.
    static std::optional<MultiPlayer::PlayerSettings> Read(std::string_view stored);
    static std::optional<MultiPlayer::PlayerSettings> TryLoadFromRegistry();
    static void Store(const MultiPlayer::PlayerSettings& settings);
    static void Forget(); // the defaults apply
};
