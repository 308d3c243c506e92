#include "peers/Pictures.h"

#include <stdexcept>

#include <png.h>

namespace peers {

Bytes Png(int width, int height, const Drawing& drawing)
{
    Bytes pixels;
    for (int y = 0; y < height; y++)
        for (int x = 0; x < width; x++) {
            const Pixel p = drawing(x, y);
            pixels.insert(pixels.end(), {p.r, p.g, p.b, p.a});
        }
    png_image image{};
    image.version = PNG_IMAGE_VERSION;
    image.width = static_cast<png_uint_32>(width);
    image.height = static_cast<png_uint_32>(height);
    image.format = PNG_FORMAT_RGBA;
    png_alloc_size_t size = 0;
    if (!png_image_write_to_memory(&image, nullptr, &size, 0, pixels.data(), 0, nullptr))
        throw std::runtime_error(image.message);
    Bytes file(size);
    if (!png_image_write_to_memory(&image, file.data(), &size, 0, pixels.data(), 0, nullptr))
        throw std::runtime_error(image.message);
    file.resize(size);
    return file;
}

Bytes RawRows(int width, int height, int padding, bool with_alpha, const Drawing& drawing)
{
    Bytes rows;
    for (int y = 0; y < height; y++) {
        for (int x = 0; x < width; x++) {
            const Pixel p = drawing(x, y);
            rows.insert(rows.end(), {p.b, p.g, p.r});
            if (with_alpha)
                rows.push_back(p.a);
        }
        rows.insert(rows.end(), static_cast<size_t>(padding), 0);
    }
    return rows;
}

} // namespace peers
