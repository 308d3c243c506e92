#pragma once
// Every record that arrives is read into this one class, whatever its command: a fixed set of
// general fields and the raw payload. What a field means is up to the command's handler.
//
// The desktop and model files use inches with Z up. The helpers below are the only way in: points
// become metres with Y up. Each throws BadRecord when its list is too short.

#include <array>
#include <cstdint>
#include <optional>
#include <span>
#include <string>
#include <vector>

#include "core/Matrix4x4d.h"
#include "core/Vector3d.h"
#include "engine/platform/Json.h"
#include "engine/scene/Value.h"
#include "wire/RawBytes.h"

struct QMaterialDef {
    std::string display_name;
    float alpha = 0;
    uint32_t color = 0;           // red | green << 8 | blue << 16
    double width = 0, height = 0; // size of the texture in inches; no texture unless width > 0
    int pixel_width = 0, pixel_height = 0;
    std::vector<double> extra;
    std::string pbr; // "n", "r", "m": maps for normals, roughness, metalness
};
BOOST_DESCRIBE_STRUCT(QMaterialDef, (),
                      (display_name, alpha, color, width, height, pixel_width, pixel_height, extra,
                       pbr))

struct QNoteLine {
    int key = 0;
    uint32_t color = 0; // as in QMaterialDef
    std::string newlayer;
    float scale = 0;
    int n = 0; // floats of this stroke in the payload, three a point

    std::vector<engine::Vector3> pts; // in metres; filled from the payload by the note display
};
BOOST_DESCRIBE_STRUCT(QNoteLine, (), (key, color, newlayer, scale, n))

struct QDynComp {
    int id = 0; // entity id of a group
    std::vector<std::string> attrs;
};
BOOST_DESCRIBE_STRUCT(QDynComp, (), (id, attrs))

// A face's texture mapping: base point (infinite when there is none) and three differences.
using FaceUV = std::array<engine::Vector3, 4>;

// Some commands tell a missing list from an empty one.
struct QIdList : std::vector<int> {
    using vector::vector;
    bool given = false;
};
inline void Read(engine::JsonReader& in, QIdList& list)
{
    list.given = in.Next() != 'n'; // null
    engine::json::Read(in, static_cast<std::vector<int>&>(list));
}
inline void Write(engine::JsonWriter& out, const QIdList& list)
{
    engine::json::Write(out, static_cast<const std::vector<int>&>(list));
}

struct QCommand {
    std::string cmd; // empty: another user's position
    std::string name;
    int id = 0;
    int parent_id = 0;
    std::vector<double> v;
    std::vector<double> transform;
    std::vector<std::string> history;
    QIdList id_list;
    int undone_ops = 0;
    QMaterialDef material_def;
    std::vector<std::string> names;
    std::vector<QNoteLine> notes;
    std::vector<QDynComp> dyncomp;
    int rawlength = 0;

    RawBytes rawdata;
    int64_t text_length = 0; // of the JSON that this was read from, in bytes

    int64_t SizeEstimate() const { return int64_t(rawdata.size()) + text_length + 2000; }

    static constexpr double SCALE = 0.0254;
    static constexpr std::array<uint8_t, 16> MATRIX_INDEX{0, 8, 4, 12, 2, 10, 6, 14,
                                                          1, 9, 5, 13, 3, 11, 7, 15};

    static Vector3d Vec3d(std::span<const double> v);
    static Vector3d Vec3d_NoScale(std::span<const double> v);
    static engine::Vector3 Vec3Float(float fx, float fy, float fz);
    static std::vector<Vector3d> Vec3dList(std::span<const double> v_list); // drops an odd rest
    static engine::Color ColRGB(uint32_t c);                                // alpha 1
    static Matrix4x4d Matrix(std::span<const double> matrix);               // 16 values
    // 12 values, or none for none. Width and height are the size of the side's texture in inches,
    // 1 and 1 for a side without texture.
    static std::optional<FaceUV> UVList(std::span<const double> uv, double width, double height);
};
BOOST_DESCRIBE_STRUCT(QCommand, (),
                      (cmd, name, id, parent_id, v, transform, history, id_list, undone_ops,
                       material_def, names, notes, dyncomp, rawlength))
