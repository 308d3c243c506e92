#pragma once
// Small pictures drawn by code, in the two forms in which a desktop sends textures.

#include <cstdint>
#include <functional>

#include "peers/Frames.h"

namespace peers {

struct Pixel {
    uint8_t r = 0, g = 0, b = 0, a = 255;
};
// The colour of each pixel, counted from the upper left corner.
using Drawing = std::function<Pixel(int x, int y)>;

Bytes Png(int width, int height, const Drawing& drawing);
// Top row first, blue before green before red, each row followed by so many bytes.
Bytes RawRows(int width, int height, int padding, bool with_alpha, const Drawing& drawing);

} // namespace peers
