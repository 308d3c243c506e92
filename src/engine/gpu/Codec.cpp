// Pictures from and to PNG and JPEG. Files hold their top row first, images their bottom row.

#include <csetjmp>
#include <cstdio>
#include <cstdlib>
#include <memory>
#include <stdexcept>

#include <jpeglib.h>
#include <png.h>

#include "engine/gpu/Texture.h"

namespace engine {

namespace {

// A few bytes of a file can promise a picture that no machine could hold.
constexpr int64_t MOST_BYTES = int64_t{1} << 31;

// Nor is a file whole that claims so much more than it holds: neither format packs that tightly.
bool Plausible(int64_t claimed_bytes, size_t file_bytes)
{
    constexpr int64_t HARMLESS = 256 << 20, TIGHTEST = 2000;
    return claimed_bytes <= HARMLESS || claimed_bytes / TIGHTEST <= int64_t(file_bytes);
}

std::pair<int, int> Fitted(int width, int height, int max_side)
{
    int side = std::max(width, height);
    if (max_side <= 0 || side <= max_side)
        return {width, height};
    auto shrink = [&](int length) {
        return std::max<int>(1, (int64_t{length} * max_side + side / 2) / side);
    };
    return {shrink(width), shrink(height)};
}

// Takes a file's rows from the top and makes an image of them, on the way reduced to the wanted
// size by averaging. So a huge file never lies in memory as a whole.
class RowsToImage {
public:
    RowsToImage(int width, int height, int max_side, Format format)
        : width(width), height(height), channels(PixelBytes(format))
    {
        std::tie(image.width, image.height) = Fitted(width, height, max_side);
        image.format = format;
        auto size = int64_t{image.width} * image.height * channels;
        if (size > MOST_BYTES)
            throw std::length_error("the picture is too big");
        image.pixels.resize(size);
        row.resize(size_t{1} * width * channels);
        if (image.width != width || image.height != height)
            sums.resize(size_t{1} * image.width * channels);
    }

    uint8_t* Row() { return row.data(); }

    void RowIsRead()
    {
        if (sums.empty()) {
            std::ranges::copy(row, Target(rows_read++));
            return;
        }
        // Each target pixel takes the source pixels from first to last.
        for (int x = 0; x < image.width; ++x) {
            int first = int64_t{x} * width / image.width;
            int last = std::max<int>(first + 1, int64_t{x + 1} * width / image.width);
            for (int c = 0; c < channels; ++c) {
                uint64_t sum = 0;
                for (int from = first; from < last; ++from)
                    sum += row[from * channels + c];
                sums[x * channels + c] += sum / double(last - first);
            }
        }
        ++rows_in_sum;
        ++rows_read;
        int64_t end = std::max<int64_t>(int64_t{rows_made} * height / image.height + 1,
                                        int64_t{rows_made + 1} * height / image.height);
        if (rows_read < end)
            return;
        auto target = Target(rows_made++);
        for (auto& sum : sums) {
            *target++ = static_cast<uint8_t>(sum / rows_in_sum + 0.5);
            sum = 0;
        }
        rows_in_sum = 0;
    }

    Image image;

private:
    uint8_t* Target(int row_from_top)
    {
        return image.pixels.data() +
               size_t{1} * (image.height - 1 - row_from_top) * image.width * channels;
    }

    int width, height, channels;
    int rows_read = 0, rows_made = 0, rows_in_sum = 0;
    std::vector<uint8_t> row;
    std::vector<double> sums; // empty when the size stays
};

// ── PNG ──
//
// Both libraries end a failed call by a long jump, which skips destructors. So the functions that
// it may leave hold nothing that needs one: all that does lies in the class around them.

void Quiet(png_structp, png_const_charp) {}
[[noreturn]] void Leave(png_structp png, png_const_charp)
{
    png_longjmp(png, 1);
}

class PngReader {
public:
    explicit PngReader(std::span<const uint8_t> file) : size(file.size()), rest(file)
    {
        png = png_create_read_struct(PNG_LIBPNG_VER_STRING, nullptr, Leave, Quiet);
        info = png ? png_create_info_struct(png) : nullptr;
        if (!info)
            throw std::bad_alloc();
    }
    ~PngReader() { png_destroy_read_struct(&png, &info, nullptr); }
    PngReader(const PngReader&) = delete;

    std::optional<Image> Read(int max_side)
    {
        if (!ReadHead())
            return {};
        int width = png_get_image_width(png, info), height = png_get_image_height(png, info);
        auto format = png_get_channels(png, info) == 4 ? Format::RGBA32 : Format::RGB24;
        bool interlaced = png_get_interlace_type(png, info) != PNG_INTERLACE_NONE;
        size_t row_bytes = png_get_rowbytes(png, info);
        rows = std::make_unique<RowsToImage>(width, height, max_side, format);
        if (interlaced) {
            // Its rows come several times, so here the whole must be kept.
            if (static_cast<int64_t>(row_bytes) * height > MOST_BYTES)
                return {};
            whole.resize(row_bytes * height);
            for (int y = 0; y < height; ++y)
                whole_rows.push_back(whole.data() + y * row_bytes);
            if (!ReadWhole())
                return {};
            for (auto* one : whole_rows) {
                std::copy_n(one, row_bytes, rows->Row());
                rows->RowIsRead();
            }
        } else if (!ReadRows(height))
            return {};
        return std::move(rows->image);
    }

private:
    static void Give(png_structp png, png_bytep into, size_t count)
    {
        auto& rest = static_cast<PngReader*>(png_get_io_ptr(png))->rest;
        if (count > rest.size())
            png_error(png, "the file ends too early");
        std::memcpy(into, rest.data(), count);
        rest = rest.subspan(count);
    }

    bool ReadHead()
    {
        if (setjmp(png_jmpbuf(png)))
            return false;
        png_set_read_fn(png, this, Give);
        png_set_user_limits(png, 1 << 20, 1 << 20);
        png_read_info(png, info);
        auto rows = int64_t{png_get_image_height(png, info)};
        if (!Plausible(rows * int64_t(png_get_rowbytes(png, info)), size))
            return false;
        png_set_expand(png);
        png_set_scale_16(png);
        png_set_gray_to_rgb(png);
        png_set_interlace_handling(png);
        png_read_update_info(png, info);
        return true;
    }
    bool ReadWhole()
    {
        if (setjmp(png_jmpbuf(png)))
            return false;
        png_read_image(png, whole_rows.data());
        return true;
    }
    bool ReadRows(int height)
    {
        if (setjmp(png_jmpbuf(png)))
            return false;
        for (int y = 0; y < height; ++y) {
            png_read_row(png, rows->Row(), nullptr);
            rows->RowIsRead();
        }
        return true;
    }

    size_t size;
    std::span<const uint8_t> rest;
    png_structp png = nullptr;
    png_infop info = nullptr;
    std::unique_ptr<RowsToImage> rows;
    std::vector<uint8_t> whole;
    std::vector<png_bytep> whole_rows;
};

class PngWriter {
public:
    PngWriter()
    {
        png = png_create_write_struct(PNG_LIBPNG_VER_STRING, nullptr, Leave, Quiet);
        info = png ? png_create_info_struct(png) : nullptr;
        if (!info)
            throw std::bad_alloc();
    }
    ~PngWriter() { png_destroy_write_struct(&png, &info); }
    PngWriter(const PngWriter&) = delete;

    bool Write(const Image& image, int colors, size_t row_bytes)
    {
        if (setjmp(png_jmpbuf(png)))
            return false;
        png_set_write_fn(png, this, Take, nullptr);
        png_set_IHDR(png, info, image.width, image.height, 8, colors, PNG_INTERLACE_NONE,
                     PNG_COMPRESSION_TYPE_DEFAULT, PNG_FILTER_TYPE_DEFAULT);
        png_write_info(png, info);
        if (image.format == Format::ARGB32)
            png_set_swap_alpha(png);
        for (int y = image.height - 1; y >= 0; --y)
            png_write_row(png, image.pixels.data() + y * row_bytes);
        png_write_end(png, info);
        return true;
    }

    std::vector<uint8_t> file;

private:
    static void Take(png_structp png, png_bytep bytes, size_t count)
    {
        auto& file = static_cast<PngWriter*>(png_get_io_ptr(png))->file;
        bool kept = true;
        try {
            file.insert(file.end(), bytes, bytes + count);
        } catch (const std::bad_alloc&) {
            kept = false;
        }
        if (!kept)
            png_error(png, "out of memory");
    }

    png_structp png = nullptr;
    png_infop info = nullptr;
};

// ── JPEG ──

struct JpegErrors : jpeg_error_mgr {
    JpegErrors()
    {
        jpeg_std_error(this);
        error_exit = [](j_common_ptr info) {
            std::longjmp(static_cast<JpegErrors*>(info->err)->way_out, 1);
        };
        emit_message = [](j_common_ptr, int) {};
    }
    std::jmp_buf way_out;
};

class JpegReader {
public:
    explicit JpegReader(std::span<const uint8_t> file) : file(file)
    {
        info.err = &errors;
        progress.progress_monitor = RefuseManyScans;
    }
    ~JpegReader() { jpeg_destroy_decompress(&info); }
    JpegReader(const JpegReader&) = delete;

    std::optional<std::pair<int, int>> Size()
    {
        if (!ReadHead())
            return {};
        return std::pair<int, int>(info.image_width, info.image_height);
    }

    std::optional<Image> Read(int max_side)
    {
        if (!ReadHead() ||
            !Plausible(int64_t{info.image_width} * info.image_height * info.num_components,
                       file.size()))
            return {};
        // The library halves cheaply while it decodes. The rest is averaged.
        int side = std::max(info.image_width, info.image_height);
        info.scale_num = info.scale_denom = 1;
        while (max_side > 0 && info.scale_denom < 8 &&
               (side + 2 * int(info.scale_denom) - 1) / (2 * int(info.scale_denom)) >= max_side)
            info.scale_denom *= 2;
        if (!Start())
            return {};
        rows = std::make_unique<RowsToImage>(info.output_width, info.output_height, max_side,
                                             Format::RGB24);
        if (info.out_color_space == JCS_CMYK)
            inks.resize(size_t{4} * info.output_width);
        if (!ReadRows())
            return {};
        return std::move(rows->image);
    }

private:
    // Ten bytes of a file can ask for one more walk over all pixels. Cameras ask for about ten.
    static void RefuseManyScans(j_common_ptr info)
    {
        constexpr int MOST_SCANS = 100;
        if (reinterpret_cast<j_decompress_ptr>(info)->input_scan_number > MOST_SCANS)
            info->err->error_exit(info);
    }

    bool ReadHead()
    {
        if (setjmp(errors.way_out))
            return false;
        jpeg_create_decompress(&info);
        info.progress = &progress;
        jpeg_mem_src(&info, file.data(), file.size());
        jpeg_read_header(&info, TRUE);
        return true;
    }
    bool Start()
    {
        if (setjmp(errors.way_out))
            return false;
        bool printed = info.jpeg_color_space == JCS_CMYK || info.jpeg_color_space == JCS_YCCK;
        info.out_color_space = printed ? JCS_CMYK : JCS_RGB;
        jpeg_start_decompress(&info);
        return true;
    }
    bool ReadRows()
    {
        if (setjmp(errors.way_out))
            return false;
        while (info.output_scanline < info.output_height) {
            JSAMPROW row = inks.empty() ? rows->Row() : inks.data();
            jpeg_read_scanlines(&info, &row, 1);
            if (!inks.empty())
                MixInks();
            rows->RowIsRead();
        }
        return true;
    }
    void MixInks()
    {
        int flip = info.saw_Adobe_marker ? 0 : 255; // its files store how much light is left
        for (size_t x = 0; x < info.output_width; ++x)
            for (int c = 0; c < 3; ++c)
                rows->Row()[3 * x + c] = (inks[4 * x + c] ^ flip) * (inks[4 * x + 3] ^ flip) / 255;
    }

    std::span<const uint8_t> file;
    jpeg_decompress_struct info{};
    jpeg_progress_mgr progress{};
    JpegErrors errors;
    std::unique_ptr<RowsToImage> rows;
    std::vector<uint8_t> inks;
};

class JpegWriter {
public:
    JpegWriter() { info.err = &errors; }
    ~JpegWriter()
    {
        jpeg_destroy_compress(&info);
        std::free(file);
    }
    JpegWriter(const JpegWriter&) = delete;

    bool Write(const Image& image, int quality)
    {
        if (setjmp(errors.way_out)) {
            file = nullptr; // it may have moved since the library last told us
            return false;
        }
        jpeg_create_compress(&info);
        jpeg_mem_dest(&info, &file, &size);
        info.image_width = image.width;
        info.image_height = image.height;
        bool grey = image.format == Format::R8;
        info.input_components = PixelBytes(image.format);
        info.in_color_space = grey                             ? JCS_GRAYSCALE
                              : image.format == Format::RGB24  ? JCS_RGB
                              : image.format == Format::RGBA32 ? JCS_EXT_RGBX
                                                               : JCS_EXT_XRGB;
        jpeg_set_defaults(&info);
        jpeg_set_quality(&info, std::clamp(quality, 1, 100), TRUE);
        jpeg_start_compress(&info, TRUE);
        size_t row_bytes = size_t{1} * image.width * info.input_components;
        for (int y = image.height - 1; y >= 0; --y) {
            auto row = const_cast<JSAMPROW>(image.pixels.data() + y * row_bytes);
            jpeg_write_scanlines(&info, &row, 1);
        }
        jpeg_finish_compress(&info);
        return true;
    }
    std::vector<uint8_t> File() const { return {file, file + size}; }

private:
    jpeg_compress_struct info{};
    JpegErrors errors;
    unsigned char* file = nullptr;
    unsigned long size = 0;
};

bool IsPng(std::span<const uint8_t> file)
{
    return file.size() >= 24 && png_sig_cmp(file.data(), 0, 8) == 0;
}

bool IsJpeg(std::span<const uint8_t> file)
{
    return file.size() >= 3 && file[0] == 0xFF && file[1] == 0xD8 && file[2] == 0xFF;
}

void CheckWritable(const Image& image)
{
    bool bytes = image.format == Format::R8 || image.format == Format::RGB24 ||
                 image.format == Format::RGBA32 || image.format == Format::ARGB32;
    if (!bytes)
        throw std::invalid_argument("only images of whole bytes become PNG or JPEG files");
    auto size = int64_t{image.width} * image.height * PixelBytes(image.format);
    if (image.width <= 0 || image.height <= 0 || static_cast<int64_t>(image.pixels.size()) != size)
        throw std::invalid_argument("the image's size doesn't match its pixels");
}

} // namespace

int PixelBytes(Format format)
{
    switch (format) {
    case Format::R8:
        return 1;
    case Format::RGB24:
        return 3;
    case Format::RGBA32:
    case Format::ARGB32:
    case Format::RFloat:
    case Format::RGHalf:
        return 4;
    case Format::RGFloat:
    case Format::ARGBHalf:
        return 8;
    case Format::ARGBFloat:
        return 16;
    }
    throw std::invalid_argument("an unknown format");
}

std::optional<std::pair<int, int>> ImageSize(std::span<const uint8_t> file)
{
    if (IsJpeg(file))
        return JpegReader(file).Size();
    if (!IsPng(file))
        return {};
    auto number = [&](int at) {
        return file[at] << 24 | file[at + 1] << 16 | file[at + 2] << 8 | file[at + 3];
    };
    if (number(16) <= 0 || number(20) <= 0)
        return {};
    return std::pair(number(16), number(20));
}

std::optional<Image> DecodeImage(std::span<const uint8_t> file, int max_side)
{
    try {
        if (IsJpeg(file))
            return JpegReader(file).Read(max_side);
        if (IsPng(file))
            return PngReader(file).Read(max_side);
    } catch (const std::length_error&) {
        // Nobody could show it.
    }
    return {};
}

std::vector<uint8_t> EncodePng(const Image& image)
{
    CheckWritable(image);
    PngWriter writer;
    int colors = image.format == Format::R8      ? PNG_COLOR_TYPE_GRAY
                 : image.format == Format::RGB24 ? PNG_COLOR_TYPE_RGB
                                                 : PNG_COLOR_TYPE_RGB_ALPHA;
    if (!writer.Write(image, colors, size_t{1} * image.width * PixelBytes(image.format)))
        throw std::runtime_error("can't write a PNG file");
    return std::move(writer.file);
}

std::vector<uint8_t> EncodeJpeg(const Image& image, int quality)
{
    CheckWritable(image);
    JpegWriter writer;
    if (!writer.Write(image, quality))
        throw std::runtime_error("can't write a JPEG file"); // a side above 65,500 pixels
    return writer.File();
}

} // namespace engine
