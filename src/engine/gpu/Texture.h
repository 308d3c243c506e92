#pragma once
// Pictures: decoded on any thread, textures and render targets on the GPU.

#include <cstdint>
#include <optional>
#include <span>
#include <vector>

#include "engine/scene/Object.h"

namespace engine {

enum class Format { R8, RGB24, RGBA32, ARGB32, RFloat, RGHalf, RGFloat, ARGBHalf, ARGBFloat };
struct Image {
    int width = 0, height = 0;
    Format format = Format::RGBA32;
    std::vector<uint8_t> pixels;
}; // bottom row first, no gaps
std::optional<std::pair<int, int>>
ImageSize(std::span<const uint8_t> file); // these four on any thread
std::optional<Image> DecodeImage(std::span<const uint8_t> file,
                                 int max_side = 0); // PNG or JPEG; 0: full size
std::vector<uint8_t> EncodePng(const Image& image);
std::vector<uint8_t> EncodeJpeg(const Image& image, int quality);

enum class Filter { Point, Bilinear, Trilinear };
enum class Wrap { Repeat, Clamp };
class Texture : public Object { // keeps no pixels on the CPU
public:
    static Ref<Texture> Create(const Image& image, bool mipmaps = true, bool srgb = true);
    static Ref<Texture> CreateArray(
        const std::vector<std::vector<Image>>& layers); // each layer: its levels, largest first
    static Ref<Texture> White();
    static Ref<Texture> Grey();
    void Replace(const Image& image); // takes the image's size
    int Width() const;
    int Height() const;
    Filter filter = Filter::Bilinear;
    Wrap wrap_u = Wrap::Repeat, wrap_v = Wrap::Repeat;
    float mip_bias = 0;
};
struct TargetInfo {
    int width = -1, height = -1;
    Format format = Format::ARGB32;
    int depth_bits = 0, samples = 1;
    bool mipmaps = false, srgb = false;
};
class RenderTexture : public Texture {
public:
    static Ref<RenderTexture> Create(TargetInfo info);
    static bool Supports(Format format);
    TargetInfo Info() const;
    bool Lost() const;
    void Discard();
};
Image ReadTexture(Ref<Texture> source, Format as); // any texture, upright; waits for the GPU

} // namespace engine
