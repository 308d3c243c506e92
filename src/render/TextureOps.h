#pragma once
// Pictures on their way to the GPU: from files and from plain rows, never larger than they may be.
// Any thread.

#include <cstdint>
#include <optional>
#include <span>
#include <string>

#include "engine/gpu/Texture.h"

struct TextureOps {
    // A PNG or JPEG file, with both sides halved until neither exceeds `maxSize`. The full picture
    // never lies in memory. None: it can't be read.
    static std::optional<engine::Image> LoadImage(std::span<const std::uint8_t> rawdata,
                                                  int maxSize);

    // Top row first, blue before green before red, maybe alpha, then some padding.
    struct PlainRows {
        std::int64_t width = 0, height = 0, row_padding = 0;
        std::span<const std::uint8_t> bytes;
    };
    // Reduced in the same way. None, with the reason in the log: the bytes are no such picture.
    static std::optional<engine::Image> LoadPlainRows(const PlainRows& rows, int maxSize,
                                                      const std::string& name);

    // Three rows of a matrix: how red, green and blue come out of the three, and what is added.
    static void TransformColorsInPlace(engine::Image& image, std::span<const double> transform);
    static bool HasTransparentPixels(const engine::Image& image);
};
