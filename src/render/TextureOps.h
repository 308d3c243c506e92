#pragma once
// Pictures on their way to the GPU: from files and from plain rows, never larger than they may be.
// Any thread.

#include <array>
#include <cstdint>
#include <optional>
#include <span>
#include <string>

#include "engine/gpu/Texture.h"

struct TextureOps {
    // A PNG or JPEG file, with both sides halved until neither exceeds `maxSize`. The full picture
    // never lies in memory. None: it can't be read.
    static std::optional<engine::Image> LoadImage(std::span<const uint8_t> rawdata, int maxSize);

    // Top row first, blue before green before red, maybe alpha, then some padding.
    struct PlainRows {
        int64_t width = 0, height = 0, row_padding = 0;
        std::span<const uint8_t> bytes;
    };
    // Reduced in the same way. None, with the reason in the log: the bytes are no such picture.
    static std::optional<engine::Image> LoadPlainRows(const PlainRows& rows, int maxSize,
                                                      const std::string& name);

    // Three rows of a matrix: how red, green and blue come out of the three, and what is added.
    static void TransformColorsInPlace(engine::Image& image, std::span<const double> transform);
    static bool HasTransparentPixels(const engine::Image& image);

    // Filters mix neighbouring pixels, so the colour of quite clear ones shows as a rim round what
    // is solid. The first gives them the colour of their solid neighbours and returns their own,
    // the second gives these back. RGBA32 only.
    struct ClearPixels { // in a row, of one colour
        uint32_t first = 0, count = 0;
        std::array<uint8_t, 3> color{};
    };
    static std::vector<ClearPixels> ColorClearPixels(engine::Image& image);
    static void RestoreClearPixels(engine::Image& image, std::span<const ClearPixels> own);
};
