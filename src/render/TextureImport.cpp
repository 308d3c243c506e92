// The pictures of the model's materials, as the desktop sends them.

#include "engine/frame/Log.h"
#include "render/Materials.h"

using namespace engine;

namespace {

constexpr int OPAQUE_FROM = 253; // alpha of a pixel that counts as solid

bool HasClearPixels(const Image& image)
{
    for (size_t i = 3; i < image.pixels.size(); i += 4)
        if (image.pixels[i] < OPAQUE_FROM)
            return true;
    return false;
}

// Three rows of a matrix: how red, green and blue come out of the three, and what is added.
void TransformColorsInPlace(Image& image, const std::vector<double>& t)
{
    for (size_t i = 0; i + 3 < image.pixels.size(); i += 4) {
        const double r = image.pixels[i] / 255.0, g = image.pixels[i + 1] / 255.0,
                     b = image.pixels[i + 2] / 255.0;
        for (size_t row = 0; row < 3; row++) {
            const double* m = &t[4 * row];
            const double value = m[0] * r + m[1] * g + m[2] * b + m[3];
            image.pixels[i + row] =
                static_cast<uint8_t>(value > 0 ? std::min(value, 1.0) * 255.9 : 0);
        }
    }
}

// Each new pixel is the mean of two by two.
void Halve(Image& image)
{
    const int width = std::max(image.width / 2, 1), height = std::max(image.height / 2, 1);
    const int step_x = image.width > 1 ? 1 : 0, step_y = image.height > 1 ? 1 : 0;
    for (int y = 0; y < height; y++)
        for (int x = 0; x < width; x++)
            for (int part = 0; part < 4; part++) {
                auto at = [&](int dx, int dy) {
                    const int from_x = 2 * x * step_x + dx * step_x;
                    const int from_y = 2 * y * step_y + dy * step_y;
                    const size_t pixel = static_cast<size_t>(from_y) * image.width + from_x;
                    return int{image.pixels[4 * pixel + part]};
                };
                const int sum = at(0, 0) + at(1, 0) + at(0, 1) + at(1, 1);
                const size_t to = 4 * (static_cast<size_t>(y) * width + x) + part;
                image.pixels[to] = static_cast<uint8_t>((sum + (part == 3 ? 3 : 1)) / 4);
            }
    image.width = width;
    image.height = height;
    image.pixels.resize(size_t{4} * width * height);
}

// Plain rows: top row first, blue before green before red, maybe alpha, then some padding.
std::optional<Image> FromPlainRows(const QCommand& command, int longest_side)
{
    const int64_t width = command.id_list.at(0), height = command.id_list.at(1),
                  padding = command.id_list.at(2);
    if (width <= 0 || height <= 0 || padding < 0)
        throw BadRecord("a picture without size");
    if (width * height > int64_t{1} << 30) {
        Log::Error("Texture too large");
        return std::nullopt;
    }
    const auto length = static_cast<int64_t>(command.rawdata.size());
    const int bytes = length == height * (width * 3 + padding)   ? 3
                      : length == height * (width * 4 + padding) ? 4
                                                                 : 0;
    if (bytes == 0) {
        Log::Error("Failed to load texture " + command.name + ": " + std::to_string(length) +
                   " bytes for a " + std::to_string(width) + "x" + std::to_string(height) +
                   " image with " + std::to_string(padding) + " bytes of padding per line");
        return std::nullopt;
    }
    Image image{static_cast<int>(width), static_cast<int>(height), Format::RGBA32, {}};
    image.pixels.resize(static_cast<size_t>(4 * width * height));
    for (int64_t row = 0; row < height; row++) {
        const uint8_t* from =
            command.rawdata.data() + (height - 1 - row) * (width * bytes + padding);
        uint8_t* to = image.pixels.data() + row * width * 4;
        for (int64_t x = 0; x < width; x++, from += bytes, to += 4) {
            to[0] = from[2];
            to[1] = from[1];
            to[2] = from[0];
            to[3] = bytes == 4 ? from[3] : 255;
        }
    }
    while (image.width > longest_side || image.height > longest_side)
        Halve(image);
    return image;
}

} // namespace

void Materials::ImportTexture(const QCommand& command)
{
    const auto srcmat = GetSourceMaterialByName(command.name);
    if (!srcmat)
        throw BadRecord("a picture for \"" + command.name + "\", which isn't a material");
    if (!srcmat->has_texture)
        return;
    const int longest_side = GetMaximumTextureSize(srcmat.get());
    // The desktop's mark for pictures that need no look at their pixels.
    const bool fast = command.undone_ops >= 255;
    std::optional<Image> image;
    if (command.id_list.empty()) {
        image = DecodeImage(command.rawdata, longest_side);
        if (!image) {
            Log::Warning("Failed to load texture " + command.name);
            return;
        }
        if (!fast && command.transform.size() > 11)
            TransformColorsInPlace(*image, command.transform);
    } else {
        image = FromPlainRows(command, longest_side);
        if (!image)
            return;
    }
    srcmat->transparency_in_texture = !fast && HasClearPixels(*image);
    srcmat->tex_alpha_is_known_uniformly_1 = !srcmat->transparency_in_texture;
    srcmat->for_image = !command.v.empty() && command.v[0] > 0;
    auto texture = Texture::Create(*image);
    texture->filter = Filter::Trilinear;
    UpdateTextureAndPBRTexture(*srcmat, texture, srcmat->must_free_tex2);
}

int Materials::GetMaximumTextureSize(const SourceMaterial* srcmat)
{
    constexpr int WITHOUT_MATERIAL = 2048, OF_UNKNOWN_SIZE = 1024, LARGEST = 4096, SMALLEST = 128;
    constexpr int64_t ALL_PIXELS = int64_t{166} << 20;
    if (!srcmat)
        return WITHOUT_MATERIAL;
    if (srcmat->pixels_width <= 0 || srcmat->pixels_height <= 0)
        return OF_UNKNOWN_SIZE;
    if (_maximum_tex_size != 0)
        return _maximum_tex_size;
    auto pixels_at = [this](int side) {
        int64_t sum = 0;
        for (const auto& material : srcmaterials) {
            if (!material || material->pixels_width <= 0 || material->pixels_height <= 0)
                continue;
            int halvings = 0;
            while (material->pixels_width >> halvings > side ||
                   material->pixels_height >> halvings > side)
                halvings++;
            sum += int64_t{material->pixels_width} * material->pixels_height >> (2 * halvings);
        }
        return sum;
    };
    int side = LARGEST;
    while (side > SMALLEST && pixels_at(side) > ALL_PIXELS) {
        const int without_lowest_bit = side & (side - 1);
        side = without_lowest_bit ? without_lowest_bit : side * 3 / 4;
    }
    Log::Info("MAXIMUM TEXTURE SIZE: " + std::to_string(side));
    return _maximum_tex_size = side;
}
