#pragma once

#include <array>
#include <cstdint>

#include "engine/platform/Numbers.h"
#include "engine/scene/Value.h"

namespace engine {

inline std::array<uint8_t, 4> ColorBytes(const Color& color) // as vertices and pixels hold it
{
    auto byte = [](float value) {
        return uint8_t(ToInt(RoundEven(std::clamp(value, 0.0f, 1.0f) * 255.0)));
    };
    return {byte(color.r), byte(color.g), byte(color.b), byte(color.a)};
}

} // namespace engine
