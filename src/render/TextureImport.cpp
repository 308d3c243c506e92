// The pictures of the model's materials, as the desktop sends them.

#include "core/RunState.h"
#include "engine/frame/Log.h"
#include "render/Materials.h"
#include "render/TextureOps.h"

using namespace engine;

namespace {

// What pictures had under their clear pixels, for when they are sent on or stored.
struct OwnColors {
    std::vector<std::pair<Ref<Texture>, std::vector<TextureOps::ClearPixels>>> of;
};
RunState<OwnColors> own_colors;

// The colours are exchanged before the texture is created from the image, so the texture holds the
// filled ones and the list the picture's own.
Ref<Texture> CutOutTexture(Image image)
{
    auto own = TextureOps::ColorClearPixels(image);
    auto texture = Texture::Create(image);
    // Entries whose texture is gone are dropped here, so the list doesn't grow with each picture
    // that is replaced.
    std::erase_if(own_colors->of, [](const auto& known) { return !known.first; });
    if (!own.empty())
        own_colors->of.emplace_back(texture, std::move(own));
    return texture;
}

} // namespace

// An empty id_list means an encoded picture; otherwise it holds width, height and padding of plain
// rows. A picture that can't be loaded leaves the material as it was, since its fields are set
// only after loading has succeeded.
void Materials::ImportTexture(const QCommand& command)
{
    const auto srcmat = GetSourceMaterialByName(command.name);
    if (!srcmat)
        throw BadRecord("a picture for \"" + command.name + "\", which isn't a material");
    if (!srcmat->has_texture)
        return;
    const int longest_side = GetMaximumTextureSize(srcmat.get());
    const std::span<const uint8_t> bytes(command.rawdata.data(), command.rawdata.size());
    std::optional<Image> image;
    bool transparency = false;
    if (command.id_list.empty()) {
        image = TextureOps::LoadImage(bytes, longest_side);
        if (!image) {
            Log::Warning("Failed to load texture " + command.name);
            return;
        }
        // The desktop's mark for pictures that need no look at their pixels.
        const bool fast = command.undone_ops >= 255;
        // The transform is read as three rows of four numbers, so fewer than 12 are ignored.
        if (!fast && command.transform.size() > 11)
            TextureOps::TransformColorsInPlace(*image, command.transform);
        transparency = !fast && TextureOps::HasTransparentPixels(*image);
    } else {
        if (command.id_list.size() < 3)
            throw BadRecord("plain rows for \"" + command.name + "\" without their size");
        image = TextureOps::LoadPlainRows(
            {command.id_list[0], command.id_list[1], command.id_list[2], bytes}, longest_side,
            command.name);
        if (!image)
            return;
        transparency = TextureOps::HasTransparentPixels(*image);
    }
    srcmat->transparency_in_texture = transparency;
    srcmat->tex_alpha_is_known_uniformly_1 = !transparency;
    srcmat->for_image = !command.v.empty() && command.v[0] > 0;
    auto texture = transparency ? CutOutTexture(std::move(*image)) : Texture::Create(*image);
    texture->filter = Filter::Trilinear;
    UpdateTextureAndPBRTexture(*srcmat, texture, srcmat->must_free_tex2);
}

// One limit serves all materials of known size. It is computed from their sizes together when
// first needed, and then reused as long as _maximum_tex_size isn't 0.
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
    // Estimates the pixels of all pictures when each is halved until both sides fit. For 5000x3000
    // and a side of 4096 that is one halving: 15,000,000 >> 2 = 3,750,000.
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
        // Steps alternate between powers of two and one and a half times those: 4096, 3072, 2048,
        // 1536 and so on. At 128 the search ends even if the sum is still too large.
        const int without_lowest_bit = side & (side - 1);
        side = without_lowest_bit ? without_lowest_bit : side * 3 / 4;
    }
    Log::Info("MAXIMUM TEXTURE SIZE: " + std::to_string(side));
    return _maximum_tex_size = side;
}

std::vector<uint8_t> Materials::GetTextureAsPng(Ref<Texture> texture, bool transparency)
{
    // The runs in own_colors count pixels of four bytes, so they can be put back only into the
    // RGBA32 form. Without transparency the filled colours are sent.
    Image image = ReadTexture(texture, transparency ? Format::RGBA32 : Format::RGB24);
    if (transparency)
        for (const auto& [known, own] : own_colors->of)
            if (known == texture)
                TextureOps::RestoreClearPixels(image, own);
    return EncodePng(image);
}
