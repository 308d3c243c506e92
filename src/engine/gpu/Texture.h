#pragma once
// Pictures: decoded on any thread, textures and render targets on the GPU.

#include <cstdint>
#include <memory>
#include <optional>
#include <span>
#include <utility>
#include <vector>

#include "engine/scene/Object.h"

namespace engine {

// An image's bytes lie in memory in the order of the format's name, but those of ARGBHalf and
// ARGBFloat, which hold red first. As a target ARGB32 and RGBA32 are the same.
enum class Format { R8, RGB24, RGBA32, ARGB32, RFloat, RGHalf, RGFloat, ARGBHalf, ARGBFloat };
int PixelBytes(Format format);
struct Image {
    int width = 0, height = 0;
    Format format = Format::RGBA32;
    std::vector<uint8_t> pixels; // bottom row first, no gaps
};
// These four on any thread.
std::optional<std::pair<int, int>> ImageSize(std::span<const uint8_t> file);
std::optional<Image> DecodeImage(std::span<const uint8_t> file,
                                 int max_side = 0); // PNG or JPEG; 0: full size
std::vector<uint8_t> EncodePng(const Image& image);
std::vector<uint8_t> EncodeJpeg(const Image& image, int quality);

enum class Filter { Point, Bilinear, Trilinear };
enum class Wrap { Repeat, Clamp };

struct TextureStore; // what the GPU holds of a texture: Store.h
struct GpuAccess;    // lets the sources of this folder reach it

class Texture : public Object { // keeps no pixels on the CPU
public:
    static Ref<Texture> Create(const Image& image, bool mipmaps = true, bool srgb = true);
    // Each layer: its levels, largest first. All layers have the sizes and the format of the first.
    static Ref<Texture> CreateArray(const std::vector<std::vector<Image>>& layers);
    static Ref<Texture> White();
    static Ref<Texture> Grey();
    ~Texture() override;
    void Replace(const Image& image); // takes the image's size
    int Width() const;
    int Height() const;
    Filter filter = Filter::Bilinear;
    Wrap wrap_u = Wrap::Repeat, wrap_v = Wrap::Repeat;
    float mip_bias = 0;

protected:
    Texture();
    friend struct GpuAccess;
    std::unique_ptr<TextureStore> store;
};

struct TargetInfo {
    int width = -1, height = -1; // -1: as large as the target of the camera that runs the buffer
    Format format = Format::ARGB32;
    int depth_bits = 0, samples = 1;
    bool mipmaps = false, srgb = false;
};

class RenderTexture : public Texture {
public:
    static Ref<RenderTexture> Create(TargetInfo info); // takes its memory at the first draw or read
    static bool Supports(Format format);
    TargetInfo Info() const;
    bool Lost() const; // true when what was drawn is gone: never drawn to, or discarded
    void Discard();

private:
    RenderTexture() = default;
    friend struct GpuAccess;
};

Image ReadTexture(Ref<Texture> source, Format as); // any texture, upright; waits for the GPU

} // namespace engine
