/*
 * Turns run-length text into a texture array with one layer per dash pattern, and publishes it as
 * a global shader property together with a list of repeat rates. FixDashedEdgeScale is the way in:
 * it has MakeTexture and Level build the texture when none is set yet, and replaces the rates on
 * each call. Layers and rates both follow the order of PATTERNS, so one index serves for both.
 */
#include "render/DashPatterns.h"

#include <charconv>
#include <vector>

#include "engine/gpu/Shader.h"

using namespace engine;

namespace {

// A pattern has 64 texels. Its smaller levels are made by hand, so that distant edges turn into an
// even grey. "255*32" stands for 32 texels of 255: dash; 0 is gap.
constexpr int LEVELS = 7;
struct Pattern {
    float repeats; // in a metre
    const char* levels[LEVELS];
};
// New entries belong at the end: one put in earlier shifts the layer and the rate of those after
// it.
constexpr Pattern PATTERNS[] = {
    {26.25f,
     {"0*16 255*32 0*16", "0*8 255*16 0*8", "0*4 255*8 0*4", "0*2 255*4 0*2", "0 255*2 0", "61*2",
      "61"}},
    {17.5f,
     {"0*20 255*24 0*20", "0*10 255*12 0*10", "0*5 255*6 0*5", "0*2 61 255*2 61 0*2", "0 61*2 0",
      "61*2", "61"}},
    {52.5f,
     {"0*4 255*56 0*4", "0*2 255*28 0*2", "0 255*14 0", "61 255*6 61", "61 255*2 61", "61*2",
      "61"}},
    {13.125f,
     {"0*17 255*14 0*2 255*14 0*17", "0*8 61 255*6 61*2 255*6 61 0*8",
      "0*4 61 255*2 61*2 255*2 61 0*4", "0*2 61*4 0*2", "0 61*2 0", "61*2", "61"}},
    {10.5f,
     {"0*12 255*12 0*2 255*12 0*2 255*12 0*12", "0*6 255*6 61 255*6 61 255*6 0*6",
      "0*3 255*3 61 255*2 61 255*3 0*3", "0 61 255 61*2 255 61 0", "48 61*2 48", "61*2", "61"}},
    {8.75f,
     {"0*9 255*10 0*2 255*10 0*2 255*10 0*2 255*10 0*9",
      "0*4 61 255*4 61*2 255*4 61*2 255*4 61*2 255*4 61 0*4",
      "0*2 61 255 61*2 255 61*2 255 61*2 255 61 0*2", "0 61*6 0", "61*4", "61*2", "61"}},
    {7.5f,
     {"255*5 0*17 255*9 0*2 255*9 0*17 255*5", "255*2 61 0*8 255*4 61*2 255*4 0*8 61 255*2",
      "255 48 0*3 61 255 61*2 255 61 0*3 48 255", "61 0 48 61*2 48 0 61", "60 61*2 60", "61*2",
      "61"}},
    {6.5625f,
     {"255*4 0*17 255*7 61 255*7 61 255*7 0*17 255*3",
      "255*2 0*8 61 255*3 61 255*3 61 255*3 0*8 61 255", "255 0*4 61 255 61 255 61 255 0*4 61",
      "61 0 61*4 0 61", "48 61*2 36", "61*2", "61"}},
    {5.8333335f,
     {"255*4 0*15 255*6 61 255*6 61 255*6 61 255*6 0*15 255*3",
      "255*2 0*7 61 255*2 61 255*3 61 255*2 61 255*3 0*7 61 255",
      "255 0*3 48 255 61 255 61*2 255 61 0*3 61", "61 0 61*4 0 61", "48 61*2 36", "61*2", "61"}},
    {4.7727275f,
     {"0*18 255*9 0*11 255*9 0*17", "0*9 255*4 61 0*5 255*4 61 0*8",
      "0*4 61 255 61 0*2 61 255 61 0*4", "0*2 61*2 48 61 0*2", "0 61*2 0", "54*2", "54"}},
    {3.75f,
     {"0*13 255*7 0*9 255*7 0*9 255*7 0*12", "0*6 61 255*3 0*4 61 255*3 0*4 61 255*3 0*6",
      "0*3 61 255 0*2 61 255 0*2 61 255 0*3", "0 61*6 0", "36 61*2 48", "60 61", "61"}},
    {42.0f,
     {"0*16 255*32 0*16", "0*8 255*16 0*8", "0*4 255*8 0*4", "0*2 255*4 0*2", "0 255*2 0", "61*2",
      "61"}},
    {17.5f,
     {"0*18 255*28 0*18", "0*9 255*14 0*9", "0*4 61 255*6 61 0*4", "0*2 61 255*2 61 0*2",
      "0 61*2 0", "61*2", "61"}},
};

// Expands the text of one level into a picture one texel high. The runs must add up to `width`:
// "0*2 61 255*2 61 0*2" gives 2 + 1 + 2 + 1 + 2 = 8 texels, right for level 3, which is 64 >> 3
// wide.
Image Level(const char* runs, int width)
{
    Image image{width, 1, Format::R8, {}};
    std::string_view text = runs;
    while (!text.empty()) {
        std::string_view run = text.substr(0, text.find(' '));
        // The last run has no space after it, so the cut is capped at what is left; without the
        // cap it would go past the end of the text.
        text.remove_prefix(std::min(run.size() + 1, text.size()));
        int value = 0, count = 1;
        auto end = std::from_chars(run.begin(), run.end(), value).ptr;
        // A run without a star, such as "61", keeps the count of 1.
        if (end != run.end())
            std::from_chars(end + 1, run.end(), count);
        image.pixels.insert(image.pixels.end(), count, uint8_t(value));
    }
    return image;
}

Ref<Texture> MakeTexture()
{
    std::vector<std::vector<Image>> layers;
    for (const Pattern& pattern : PATTERNS) {
        auto& levels = layers.emplace_back();
        for (int i = 0; i < LEVELS; ++i)
            levels.push_back(Level(pattern.levels[i], 64 >> i));
    }
    Ref<Texture> texture = Texture::CreateArray(layers);
    texture->filter = Filter::Point;
    // A negative bias makes the smaller levels set in half a level later.
    texture->mip_bias = -0.5f;
    return texture;
}

} // namespace

void FixDashedEdgeScale(float model_scale)
{
    static const Prop TEXTURE{"MDashedEdgePatterns"}, SCALES{"MDashedEdgeScales"};
    auto known = GlobalProperties().Get<Ref<Texture>>(TEXTURE);
    // The property may be missing or hold an empty reference; the texture is made in both cases.
    if (!known || !*known)
        GlobalProperties().Set(TEXTURE, MakeTexture());
    // With a model scale of 0.5, a rate of 26.25 is sent as 13.125.
    std::vector<float> scales;
    for (const Pattern& pattern : PATTERNS)
        scales.push_back(pattern.repeats * model_scale);
    GlobalProperties().Set(SCALES, scales);
}
