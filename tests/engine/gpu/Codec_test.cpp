/*
 * Takes pictures through the PNG and JPEG encoders and back, and feeds the decoder files that it
 * must refuse. Sample makes a picture whose colours can be computed for any size, so a reduced
 * picture is compared with a Sample of the smaller size. WritePng calls libpng directly for the
 * colour types, depths and interlacing that a test picks. PNG has to come back exact; JPEG and
 * reduced pictures have to stay within a bound given to LargestDifference. Pictures in memory
 * start with their bottom row, files with their top row.
 */
#include "engine/gpu/Texture.h"

#include <cstdio>
#include <random>

#include <gtest/gtest.h>
#include <jpeglib.h>
#include <png.h>

using namespace engine;

namespace {

// Smooth colours, so that JPEG and reducing change them little. The first byte tells the row.
Image Sample(int width, int height, Format format)
{
    Image image{width, height, format, {}};
    for (int y = 0; y < height; ++y)
        for (int x = 0; x < width; ++x)
            for (int c = 0; c < PixelBytes(format); ++c)
                image.pixels.push_back(c == 0   ? 255 * y / height
                                       : c == 1 ? 255 * x / width
                                                : 40 * c);
    return image;
}

// Takes the rows from the top, packed as the file stores them: two pixels of depth 1 share one
// byte, and samples of 16 bits have their high byte first.
std::vector<uint8_t> WritePng(int colors, int depth, int interlace, int width, int height,
                              std::vector<uint8_t> rows)
{
    std::vector<uint8_t> file;
    auto png = png_create_write_struct(PNG_LIBPNG_VER_STRING, nullptr, nullptr, nullptr);
    auto info = png_create_info_struct(png);
    // With a write function of its own, libpng needs no FILE; the vector's address travels as the
    // io pointer and must stay valid until png_write_end.
    png_set_write_fn(
        png, &file,
        [](png_structp png, png_bytep bytes, size_t count) {
            auto file = static_cast<std::vector<uint8_t>*>(png_get_io_ptr(png));
            file->insert(file->end(), bytes, bytes + count);
        },
        nullptr);
    png_set_IHDR(png, info, width, height, depth, colors, interlace, 0, 0);
    const png_color palette[2]{{10, 20, 30}, {40, 50, 60}};
    // Only the first palette entry gets an alpha; entries beyond the tRNS table are opaque, so the
    // second decodes to 255.
    const png_byte alpha[1]{128};
    if (colors == PNG_COLOR_TYPE_PALETTE) {
        png_set_PLTE(png, info, palette, 2);
        png_set_tRNS(png, info, alpha, 1, nullptr);
    }
    png_write_info(png, info);
    std::vector<png_bytep> starts;
    for (int y = 0; y < height; ++y)
        starts.push_back(rows.data() + y * png_get_rowbytes(png, info));
    // Takes the whole picture at once, so that libpng can go over the rows again for each pass of
    // an interlaced file.
    png_write_image(png, starts.data());
    png_write_end(png, info);
    png_destroy_write_struct(&png, &info);
    return file;
}

int LargestDifference(const Image& a, const Image& b)
{
    // 256 is more than two bytes can differ by, so pictures of different size fail whatever the
    // bound is.
    if (a.pixels.size() != b.pixels.size())
        return 256;
    int difference = 0;
    for (size_t i = 0; i < a.pixels.size(); ++i)
        difference = std::max(difference, std::abs(a.pixels[i] - b.pixels[i]));
    return difference;
}

} // namespace

TEST(Codec, PngGivesBackEveryPixel)
{
    for (auto format : {Format::RGB24, Format::RGBA32}) {
        auto image = Sample(37, 21, format);
        auto file = EncodePng(image);
        EXPECT_EQ(ImageSize(file), std::pair(37, 21));
        auto back = DecodeImage(file);
        ASSERT_TRUE(back);
        EXPECT_EQ(back->format, format);
        EXPECT_EQ(back->pixels, image.pixels);
    }
    // Alpha comes first in ARGB32 and last in what is decoded, so 4 moves to the end.
    auto argb = DecodeImage(EncodePng({1, 1, Format::ARGB32, {4, 1, 2, 3}}));
    EXPECT_EQ(argb->pixels, (std::vector<uint8_t>{1, 2, 3, 4}));
}

TEST(Codec, FilesHoldTheTopRowFirst)
{
    auto file = WritePng(PNG_COLOR_TYPE_RGB, 8, 0, 1, 2, {1, 2, 3, 4, 5, 6});
    EXPECT_EQ(DecodeImage(file)->pixels, (std::vector<uint8_t>{4, 5, 6, 1, 2, 3}));
}

TEST(Codec, ReadsEveryKindOfPng)
{
    struct Case {
        int colors, depth, interlace;
        std::vector<uint8_t> rows, pixels;
    };
    // In the palette case 0x40 starts with bits 01, the top row's entries 0 and 1, and 0x80 with
    // 10, the lower row's 1 and 0. The lower row comes first in the result: 40, 50, 60, 255, then
    // 10, 20, 30, 128. Grey is spread over three channels, and 16 bits shrink to 8: 0x0101 becomes
    // 1.
    const Case cases[]{
        {PNG_COLOR_TYPE_PALETTE,
         1,
         0,
         {0x40, 0x80},
         {40, 50, 60, 255, 10, 20, 30, 128, 10, 20, 30, 128, 40, 50, 60, 255}},
        {PNG_COLOR_TYPE_GRAY, 8, 1, {1, 2, 3, 4}, {3, 3, 3, 4, 4, 4, 1, 1, 1, 2, 2, 2}},
        {PNG_COLOR_TYPE_GRAY,
         16,
         0,
         {1, 1, 2, 2, 3, 3, 4, 4},
         {3, 3, 3, 4, 4, 4, 1, 1, 1, 2, 2, 2}},
        {PNG_COLOR_TYPE_GRAY_ALPHA,
         8,
         1,
         {1, 9, 2, 9, 3, 9, 4, 9},
         {3, 3, 3, 9, 4, 4, 4, 9, 1, 1, 1, 9, 2, 2, 2, 9}},
    };
    for (const auto& one : cases) {
        auto image = DecodeImage(WritePng(one.colors, one.depth, one.interlace, 2, 2, one.rows));
        ASSERT_TRUE(image);
        EXPECT_EQ(image->pixels, one.pixels) << one.colors << " " << one.depth;
    }
}

TEST(Codec, JpegStaysClose)
{
    auto image = Sample(64, 48, Format::RGB24);
    auto file = EncodeJpeg(image, 95);
    EXPECT_EQ(ImageSize(file), std::pair(64, 48));
    EXPECT_LT(LargestDifference(*DecodeImage(file), image), 8);
    EXPECT_LT(EncodeJpeg(image, 20).size(), file.size());
    // The unused byte of four doesn't count.
    auto with_alpha = DecodeImage(EncodeJpeg(Sample(64, 48, Format::RGBA32), 95));
    // Compared with the RGB24 picture, this also demands three bytes per pixel from the decoder;
    // four would give the 256 of unequal sizes.
    EXPECT_LT(LargestDifference(*with_alpha, image), 8);
    EXPECT_THROW(EncodeJpeg(Sample(4, 4, Format::RFloat), 90), std::invalid_argument);
}

TEST(Codec, ReducesWhileItDecodes)
{
    auto image = Sample(1000, 600, Format::RGB24);
    // The longer side becomes the given one and the other is rounded: 600 × 333 / 1000 = 199.8
    // gives 200, and 599.4 gives 599. For side 1 the height would be 0.6 and becomes 1, not 0.
    for (const auto& file : {EncodePng(image), EncodeJpeg(image, 95)})
        for (auto [side, width, height] : {std::array{100, 100, 60},
                                           {333, 333, 200},
                                           {999, 999, 599},
                                           {1, 1, 1},
                                           {1000, 1000, 600}}) {
            auto small = DecodeImage(file, side);
            ASSERT_TRUE(small);
            EXPECT_EQ(std::pair(small->width, small->height), std::pair(width, height));
            // A single pixel is a mean of the whole picture, while Sample(1, 1) holds the colour
            // of its first corner, so they can't be compared.
            if (side > 1) {
                EXPECT_LT(LargestDifference(*small, Sample(width, height, Format::RGB24)), 8)
                    << side;
            }
        }
}

TEST(Codec, RefusesAJpegOfThousandsOfScans)
{
    jpeg_compress_struct info{};
    jpeg_error_mgr errors;
    info.err = jpeg_std_error(&errors);
    jpeg_create_compress(&info);
    unsigned char* written = nullptr;
    unsigned long size = 0;
    // libjpeg allocates the memory itself and leaves it to the caller, hence the free below, after
    // the bytes were copied.
    jpeg_mem_dest(&info, &written, &size);
    info.image_width = info.image_height = 64;
    info.input_components = 3;
    info.in_color_space = JCS_RGB;
    jpeg_set_defaults(&info);
    // Splits the picture into several scans, which makes a further scan legal in the file.
    jpeg_simple_progression(&info);
    jpeg_start_compress(&info, TRUE);
    std::vector<uint8_t> grey(3 * 64, 128);
    for (JSAMPROW row = grey.data(); info.next_scanline < 64;)
        jpeg_write_scanlines(&info, &row, 1);
    jpeg_finish_compress(&info);
    std::vector<uint8_t> file(written, written + size);
    jpeg_destroy_compress(&info);
    std::free(written);
    // The unchanged file must decode, or the refusal below would prove nothing about the number of
    // scans.
    EXPECT_TRUE(DecodeImage(file));

    // From the last start-of-scan marker, ff da, up to the end-of-image marker, which is the last
    // two bytes. It is a copy because the inserts below move the file's own bytes.
    const std::vector<uint8_t> last_scan(
        std::ranges::find_end(file, std::array<uint8_t, 2>{0xff, 0xda}).begin(), file.end() - 2);
    for (int i = 0; i < 5000; i++)
        file.insert(file.end() - 2, last_scan.begin(), last_scan.end());
    EXPECT_FALSE(DecodeImage(file));
}

TEST(Codec, RefusesWhatIsNoPicture)
{
    auto png = EncodePng(Sample(50, 50, Format::RGB24));
    auto jpeg = EncodeJpeg(Sample(50, 50, Format::RGB24), 90);
    auto promising = png; // says that it is a million pixels wide and high
    // Width and height are four bytes each from 16 and 20, highest first, so 15 in the second byte
    // of each adds 15 × 65,536 = 983,040.
    for (int at : {17, 21})
        promising[at] = 15;
    EXPECT_FALSE(DecodeImage(promising));
    // 23,000 × 23,000 pixels in a few bytes: refused before any memory is taken for them.
    auto large = jpeg;
    // Finds the header of a baseline frame. After the marker come two bytes of length and one of
    // precision, so the height is at 5 and the width at 7, high byte first: 23000 is 89 × 256 +
    // 216.
    auto head = std::ranges::search(large, std::array<uint8_t, 2>{0xff, 0xc0}).begin();
    for (int at : {5, 7}) {
        head[at] = 23000 >> 8;
        head[at + 1] = 23000 & 255;
    }
    EXPECT_FALSE(DecodeImage(large));
    for (const auto& whole : {png, jpeg})
        for (size_t length : {size_t{0}, size_t{3}, size_t{10}, size_t{23}, whole.size() / 8})
            EXPECT_FALSE(DecodeImage(std::span(whole).first(length))) << length;
    EXPECT_FALSE(DecodeImage(std::span(png).first(png.size() / 2)));

    // Whatever is damaged, the answer is a picture or none.
    std::mt19937 random(3);
    // The generator's seed is fixed, so a failure comes back with the same damage in the next run.
    for (int i = 0; i < 2000; ++i) {
        auto damaged = i % 2 ? png : jpeg;
        for (int n = 0; n < 4; ++n)
            damaged[random() % damaged.size()] = static_cast<uint8_t>(random());
        if (auto image = DecodeImage(damaged, 40)) {
            // Both sources have three bytes per pixel. The product starts with a size_t so that it
            // isn't computed in int.
            ASSERT_EQ(image->pixels.size(), size_t{3} * image->width * image->height);
        }
    }
}
