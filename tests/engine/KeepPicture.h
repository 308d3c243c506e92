#pragma once
// With PICTURES set to a folder, tests leave there what they see:
//
//     PICTURES=/tmp build/dev/test_render

#include <cstdlib>
#include <fstream>

#include "engine/gpu/Texture.h"

inline void KeepPicture(const engine::Image& image, const std::string& name)
{
    const char* folder = std::getenv("PICTURES");
    if (!folder)
        return;
    const auto png = engine::EncodePng(image);
    std::ofstream(folder + ("/" + name + ".png"), std::ios::binary)
        .write(reinterpret_cast<const char*>(png.data()), std::streamsize(png.size()));
}
