/*
 * Turns the visible faces of the model into one byte vector: two signatures, a JSON header and
 * then a run of binary blocks. Write takes place and light from the root, lets the renderer hand
 * its pieces to a Writer, and puts the header in front once the pieces are counted. The Writer
 * appends a texture's block when a piece first uses it, and pieces refer to textures by index.
 */
#include <cmath>
#include <map>

#include "core/Offered.h"
#include "geometry/HSMaterial.h"
#include "render/IModelRoot.h"
#include "render/LargeSketchPiece.h"
#include "render/WarehouseFile.h"
#include "render/ZozeRevezu.h"

using namespace engine;

namespace warehouse_file {

namespace {

constexpr size_t ROOM_FOR_COUNT = 64; // blanks behind the first header

class Writer {
public:
    std::vector<uint8_t> blocks;
    int piece_count = 0;

    void AddPiece(const LargeSketchPiece& piece)
    {
        const HSMaterial& material = *piece.GetHSMaterial();
        // This must come before BLK_PIECE is put: a new texture appends its own block, which would
        // otherwise land inside the piece's.
        const int texture = TextureIndex(material);
        Color color = material.color;
        // A textured piece gets plain white here; of the material's color the alpha alone
        // survives.
        if (texture >= 0)
            color = {1, 1, 1, color.a};
        Put(BLK_PIECE);
        // Clamped first, since a float outside 0 to 255 doesn't fit into a byte; 0.2 becomes 51.
        for (float channel : {color.r, color.g, color.b, color.a})
            blocks.push_back(
                static_cast<uint8_t>(std::nearbyint(std::clamp(channel, 0.0f, 1.0f) * 255)));
        Put(texture);
        piece.DumpVisibleFaces(blocks);
        piece_count++;
    }

private:
    std::map<uint64_t, int> textures;

    void Put(int32_t value)
    {
        const auto* bytes = reinterpret_cast<const uint8_t*>(&value);
        blocks.insert(blocks.end(), bytes, bytes + sizeof value);
    }

    int TextureIndex(const HSMaterial& material)
    {
        if (!material.texture || !material.texture->texture)
            return -1;
        const HSTexture& texture = *material.texture;
        // The size is read before the insertion, so the first texture gets 0 and the second 1, in
        // the order of their blocks.
        auto [place, is_new] =
            textures.try_emplace(texture.texture.Id(), static_cast<int>(textures.size()));
        if (is_new)
            AddTexture(material, texture);
        return place->second;
    }

    void AddTexture(const HSMaterial& material, const HSTexture& texture)
    {
        const bool clear = texture.any_transparent_pixels;
        const Image image = ReadTexture(texture.texture, clear ? Format::RGBA32 : Format::RGB24);
        TextureDef def;
        def.bytes_per_pixel = clear ? 4 : 3;
        def.width = image.width;
        def.height = image.height;
        def.width_inches = 1 / texture.texsize.x;
        def.height_inches = 1 / texture.texsize.y;
        def.for_image = material.for_image;
        def.base_mat = clear ? "fade" : material.IsTransparent() ? "transparent" : "opaque";
        Put(BLK_TEXTURE);
        PutText(blocks, ToJson(def));
        const size_t step = static_cast<size_t>(def.bytes_per_pixel);
        const size_t row = step * static_cast<size_t>(image.width);
        // Rows go out from the last to the first, with blue before red; for height 2 that is y =
        // 1, then 0. Testing before the decrement ends the unsigned loop and lets height 0 write
        // nothing.
        for (size_t y = static_cast<size_t>(image.height); y-- > 0;)
            for (size_t x = 0; x < row; x += step) {
                const uint8_t* pixel = &image.pixels[y * row + x];
                blocks.insert(blocks.end(), {pixel[2], pixel[1], pixel[0]});
                if (clear)
                    blocks.push_back(pixel[3]);
            }
    }
};

} // namespace

std::vector<uint8_t> Write(bool force_identity_matrix)
{
    auto root = Offered<IModelRoot>();
    const auto place = root->RootTransform();
    Header header;
    if (!force_identity_matrix) {
        header.position = place->LocalPosition();
        header.rotation = EulerDegrees(place->LocalRotation());
        header.scale = place->LocalScale().y;
    }
    if (auto sun = root->SunLightTransform())
        header.light = sun->Forward();

    Writer writer;
    auto renderer = root->Renderer();
    if (renderer && renderer->object->Active())
        renderer->EnumLargeSketchPieces(
            [&](const LargeSketchPiece& piece) { writer.AddPiece(piece); });

    // As long as it was before the pieces were counted.
    const size_t length = ToJson(header).size() + ROOM_FOR_COUNT;
    header.piece_count = writer.piece_count;
    std::string text = ToJson(header);
    // Pads with blanks to the length measured above: a count that grows from one digit to four
    // leaves 61 of the 64.
    text.resize(length, ' ');

    std::vector<uint8_t> file;
    file.reserve(writer.blocks.size() + length + 16);
    for (int32_t signature : {SIG1, SIG2}) {
        const auto* bytes = reinterpret_cast<const uint8_t*>(&signature);
        file.insert(file.end(), bytes, bytes + sizeof signature);
    }
    PutText(file, text);
    file.insert(file.end(), writer.blocks.begin(), writer.blocks.end());
    return file;
}

} // namespace warehouse_file
