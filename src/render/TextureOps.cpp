/*
 * Turns picture data into images within a size limit and prepares their colours for use as
 * textures. Encoded pictures get their final size before decoding, while plain rows are unpacked
 * to RGBA and then halved in place. ColorClearPixels spreads nearby colours under the clear pixels
 * and returns what was there as runs, which RestoreClearPixels can write back into an image with
 * the same pixel layout.
 */
#include "render/TextureOps.h"

#include <algorithm>

#include "engine/frame/Log.h"

using namespace engine;

namespace {

constexpr int SOLID_FROM = 253; // alpha
constexpr int64_t MOST_PIXELS = int64_t{1} << 30;

// Gives the length of `side` once both sides have been halved until they fit. 5000 beside 3000
// with a limit of 1024 takes three halvings and gives 625; a thin side that reaches 0 counts as 1.
int HalvedUntil(int side, int other, int most)
{
    for (; side > most || other > most; other /= 2)
        side /= 2;
    return std::max(side, 1);
}

// Each new pixel is the mean of two by two; a side of 1 stays, an odd one loses its last line. The
// new pixels lie in front of those that are still to be read.
void Halve(Image& image)
{
    const int width = std::max(image.width / 2, 1), height = std::max(image.height / 2, 1);
    // For a side of 1 the offset is 0, so the same pixel is read twice and the mean still divides
    // by four.
    const size_t right = image.width > 1 ? 4 : 0;
    const size_t row = size_t{4} * image.width, up = image.height > 1 ? row : 0;
    uint8_t* to = image.pixels.data();
    for (int y = 0; y < height; y++) {
        const uint8_t* from = image.pixels.data() + (up ? 2 * y * row : 0);
        for (int x = 0; x < width; x++, from += 2 * right, to += 4) {
            const uint8_t *a = from, *b = from + right, *c = from + up, *d = c + right;
            const int red = a[0] + b[0] + c[0] + d[0], green = a[1] + b[1] + c[1] + d[1],
                      blue = a[2] + b[2] + c[2] + d[2], alpha = a[3] + b[3] + c[3] + d[3];
            // Colours round up only from a remainder of 3, alpha from any remainder. So a block
            // with a single alpha of 1 keeps alpha 1 and doesn't become clear.
            to[0] = static_cast<uint8_t>((red + 1) / 4);
            to[1] = static_cast<uint8_t>((green + 1) / 4);
            to[2] = static_cast<uint8_t>((blue + 1) / 4);
            to[3] = static_cast<uint8_t>((alpha + 3) / 4);
        }
    }
    image.width = width;
    image.height = height;
    image.pixels.resize(size_t{4} * width * height);
}

// Swaps the first and third byte of each pixel; rows without alpha become solid.
template <int BYTES>
void TurnRow(const uint8_t* from, uint8_t* to, int64_t width)
{
    for (int64_t x = 0; x < width; x++, from += BYTES, to += 4) {
        to[0] = from[2];
        to[1] = from[1];
        to[2] = from[0];
        to[3] = BYTES == 4 ? from[3] : 255;
    }
}

} // namespace

// Only the size is read at first, so the longer side after halving can be given to the decoder.
// 5000x3000 with a limit of 1024 asks for 625.
std::optional<Image> TextureOps::LoadImage(std::span<const uint8_t> rawdata, int maxSize)
{
    const auto size = ImageSize(rawdata);
    if (!size)
        return std::nullopt;
    const auto [width, height] = *size;
    return DecodeImage(rawdata, std::max(HalvedUntil(width, height, maxSize),
                                         HalvedUntil(height, width, maxSize)));
}

std::optional<Image> TextureOps::LoadPlainRows(const PlainRows& rows, int maxSize,
                                               const std::string& name)
{
    const auto [width, height, padding, bytes] = rows;
    // Each side first: their product may not fit into 64 bits either.
    if (width > MOST_PIXELS || height > MOST_PIXELS ||
        (width > 0 && height > 0 && width * height > MOST_PIXELS)) {
        Log::Error("Texture too large");
        return std::nullopt;
    }
    const auto length = static_cast<int64_t>(bytes.size());
    int pixel_bytes = 0;
    // The pixel size isn't sent but follows from the length. 16 bytes for 2x2 with a padding of 2
    // are 8 a row, which fits 2 * 3 + 2 but not 2 * 4 + 2, so pixels have three bytes. As width is
    // above 0, both can't fit.
    if (width > 0 && height > 0 && padding >= 0 && padding <= length)
        for (int count : {4, 3})
            if (length % height == 0 && length / height == width * count + padding)
                pixel_bytes = count;
    if (pixel_bytes == 0) {
        Log::Error("Failed to load texture " + name + ": " + std::to_string(length) +
                   " bytes for a " + std::to_string(width) + "x" + std::to_string(height) +
                   " image with " + std::to_string(padding) + " bytes of padding per line");
        return std::nullopt;
    }
    Image image{static_cast<int>(width), static_cast<int>(height), Format::RGBA32, {}};
    image.pixels.resize(static_cast<size_t>(4 * width * height));
    const uint8_t* from = bytes.data();
    // The first row received becomes the last of the image, so the picture is turned upside down
    // on the way.
    for (int64_t row = height - 1; row >= 0; row--, from += width * pixel_bytes + padding) {
        uint8_t* to = image.pixels.data() + row * width * 4;
        pixel_bytes == 3 ? TurnRow<3>(from, to, width) : TurnRow<4>(from, to, width);
    }
    // maxSize must be at least 1, because Halve leaves a side of 1 as it is.
    while (image.width > maxSize || image.height > maxSize)
        Halve(image);
    return image;
}

// `t` needs at least 12 numbers: for each of red, green and blue three factors and an offset, on a
// scale from 0 to 1. Alpha stays untouched.
void TextureOps::TransformColorsInPlace(Image& image, std::span<const double> t)
{
    const auto step = static_cast<size_t>(PixelBytes(image.format));
    for (size_t i = 0; i + step <= image.pixels.size(); i += step) {
        uint8_t* pixel = &image.pixels[i];
        const double r = pixel[0] / 255.0, g = pixel[1] / 255.0, b = pixel[2] / 255.0;
        for (size_t row = 0; row < 3; row++) {
            const double* m = &t[4 * row];
            const double value = m[0] * r + m[1] * g + m[2] * b + m[3];
            // The cast cuts off decimals; 255.9 instead of 255 makes up for it. Under an identity
            // transform 128 becomes 128.45 and so 128 again, and 1.0 still gives 255.
            pixel[row] = static_cast<uint8_t>(value > 0 ? std::min(value, 1.0) * 255.9 : 0);
        }
    }
}

// Alpha 253 and 254 still pass as solid, so nearly opaque pixels alone don't make a picture
// transparent.
bool TextureOps::HasTransparentPixels(const Image& image)
{
    if (PixelBytes(image.format) != 4)
        return false;
    for (size_t i = 3; i < image.pixels.size(); i += 4)
        if (image.pixels[i] < SOLID_FROM)
            return true;
    return false;
}

namespace {

using Pixel = std::array<uint8_t, 4>;

// Half as large, rounded up. Colours count as much as they are solid; alpha is 0 only where all
// four pixels are clear.
std::vector<Pixel> HalfAsLarge(const Pixel* from, int width, int height)
{
    // Rounding up keeps the last line of an odd side: 5 columns give 3, the last one made from a
    // single column.
    std::vector<Pixel> half(size_t((width + 1) / 2) * ((height + 1) / 2));
    Pixel* to = half.data();
    for (int y = 0; y < height; y += 2)
        for (int x = 0; x < width; x += 2) {
            int alpha = 0, sums[3] = {};
            for (int row = y; row < std::min(y + 2, height); row++)
                for (int column = x; column < std::min(x + 2, width); column++) {
                    const Pixel& pixel = from[size_t(row) * width + column];
                    alpha += pixel[3];
                    for (int i = 0; i < 3; i++)
                        sums[i] += pixel[3] * pixel[i];
                }
            // A block of clear pixels keeps the zeros it was created with. Its alpha of 0 marks it
            // to be filled from the next smaller level.
            if (alpha > 0)
                *to = {uint8_t(sums[0] / alpha), uint8_t(sums[1] / alpha), uint8_t(sums[2] / alpha),
                       uint8_t((alpha + 3) / 4)};
            to++;
        }
    return half;
}

// Clear pixels take the colour that their surroundings have, in ever larger squares.
void ColorClear(Pixel* pixels, int width, int height)
{
    if (width == 1 && height == 1)
        return;
    std::vector<Pixel> half = HalfAsLarge(pixels, width, height);
    const int half_width = (width + 1) / 2;
    // The smaller level must be filled before it is read below. Then each clear pixel finds a
    // colour, however far the nearest one that isn't clear; if the whole picture is clear, it
    // turns black.
    ColorClear(half.data(), half_width, (height + 1) / 2);
    for (int y = 0; y < height; y++)
        for (int x = 0; x < width; x++) {
            Pixel& pixel = pixels[size_t(y) * width + x];
            // Three bytes only: alpha stays 0, so the pixel remains clear.
            if (pixel[3] == 0)
                std::copy_n(half[size_t(y / 2) * half_width + x / 2].data(), 3, pixel.data());
        }
}

} // namespace

// The image must have four bytes a pixel. Its own colours are noted before ColorClear overwrites
// them.
std::vector<TextureOps::ClearPixels> TextureOps::ColorClearPixels(Image& image)
{
    static_assert(sizeof(Pixel) == 4);
    std::vector<ClearPixels> own;
    auto* pixels = reinterpret_cast<Pixel*>(image.pixels.data());
    const auto count = uint32_t(image.pixels.size() / 4);
    for (uint32_t i = 0; i < count; i++) {
        const auto [r, g, b, a] = pixels[i];
        if (a != 0)
            continue;
        const std::array color{r, g, b};
        // A run goes on only over adjoining pixels of one colour. If 4, 5 and 6 are alike, they
        // form {4, 3, color}; with 7 solid, pixel 8 starts a new run, as 4 + 3 isn't 8.
        if (own.empty() || own.back().first + own.back().count != i || own.back().color != color)
            own.push_back({i, 0, color});
        own.back().count++;
    }
    if (!own.empty())
        ColorClear(pixels, image.width, image.height);
    return own;
}

// Writes colours only and leaves alpha alone. The runs must come from a picture of the same size
// and row order; an index beyond the image makes at() throw.
void TextureOps::RestoreClearPixels(Image& image, std::span<const ClearPixels> own)
{
    for (const ClearPixels& run : own)
        for (uint32_t i = run.first; i < run.first + run.count; i++)
            std::copy_n(run.color.data(), 3, &image.pixels.at(size_t{4} * i));
}
