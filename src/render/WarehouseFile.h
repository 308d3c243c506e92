#pragma once
// The file of a model that has become the room: a header, then blocks of pictures and of pieces. A
// picture's block stands before the first piece that uses it; pieces refer to them by number.

#include <cstdint>
#include <span>
#include <string>
#include <vector>

#include "engine/platform/Json.h"
#include "engine/scene/Value.h"

namespace warehouse_file {

constexpr int32_t SIG1 = 0x4E4F5551, SIG2 = 0x0912867A;             // "QUON"
constexpr int32_t BLK_TEXTURE = 0x72747854, BLK_PIECE = 0x63656950; // "Txtr", "Piec"

struct Header {
    engine::Vector3 position{0}, rotation{0}; // of the model's root; degrees
    float scale = 1;
    engine::Vector3 light{0, -1, 0}; // the way that the sun shines
    int piece_count = 0;
};
BOOST_DESCRIBE_STRUCT(Header, (), (position, rotation, scale, light, piece_count))

struct TextureDef {
    int bytes_per_pixel = 3, width = 0, height = 0;
    float width_inches = 1, height_inches = 1;
    int for_image = 0;
    std::string base_mat; // "fade", "transparent" or "opaque"
};
BOOST_DESCRIBE_STRUCT(TextureDef, (),
                      (bytes_per_pixel, width, height, width_inches, height_inches, for_image,
                       base_mat))

// Texts begin with their length, seven bits a byte, the low ones first.
inline void PutText(std::vector<uint8_t>& out, std::string_view text)
{
    size_t length = text.size();
    for (; length > 127; length >>= 7)
        out.push_back(static_cast<uint8_t>(length | 128));
    out.push_back(static_cast<uint8_t>(length));
    out.insert(out.end(), text.begin(), text.end());
}

inline std::string_view ReadText(engine::ByteReader& in)
{
    uint64_t length = 0;
    for (int shift = 0;; shift += 7) {
        if (shift > 28)
            throw engine::BadRecord("a text without an end to its length");
        const auto byte = in.Read<uint8_t>();
        length |= uint64_t{byte & 127u} << shift;
        if (byte < 128)
            break;
    }
    const auto bytes = in.ReadBytes(in.CheckCount(static_cast<int64_t>(length), 1));
    return {reinterpret_cast<const char*>(bytes.data()), bytes.size()};
}

// The whole file of what the renderer shows now, while the geometry thread stands still.
std::vector<uint8_t> Write(bool force_identity_matrix);

} // namespace warehouse_file
