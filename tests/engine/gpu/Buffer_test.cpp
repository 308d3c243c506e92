/*
 * Writes to a buffer and a texture on the GPU and reads them back, to pin down ranges, row order
 * and channel order.
 */
#include <gtest/gtest.h>

#include "engine/gpu/Camera.h"

using namespace engine;

TEST(GpuBuffer, KeepsWhatWasWritten)
{
    Owned buffer(GpuBuffer::Create(4, 8, STORAGE));
    const std::array<uint32_t, 4> two{1, 2, 3, 4};
    buffer->Write(two.data(), 1, 2);
    std::array<uint32_t, 8> all{9, 9, 9, 9, 9, 9, 9, 9};
    buffer->Read(all.data(), 0, 4);
    // An element is 8 bytes, two numbers here, so writing at element 1 fills numbers 2 to 5; the
    // rest still holds the zeros of a new buffer.
    EXPECT_EQ(all, (std::array<uint32_t, 8>{0, 0, 1, 2, 3, 4, 0, 0}));
    // Elements 3 and 4 are asked for, but 3 is the last.
    EXPECT_THROW(buffer->Write(two.data(), 3, 2), std::out_of_range);
    EXPECT_THROW(buffer->Read(all.data(), -1, 1), std::out_of_range);
}

TEST(Texture, GivesBackItsRowsUpright)
{
    Image image{2, 2, Format::RGB24, {255, 0, 0, 0, 255, 0, 0, 0, 255, 10, 20, 30}};
    Owned texture(Texture::Create(image));
    EXPECT_EQ(ReadTexture(texture.Get(), Format::RGB24).pixels, image.pixels);
    EXPECT_EQ(
        ReadTexture(texture.Get(), Format::ARGB32).pixels,
        (std::vector<uint8_t>{255, 255, 0, 0, 255, 0, 255, 0, 255, 0, 0, 255, 255, 10, 20, 30}));
}
