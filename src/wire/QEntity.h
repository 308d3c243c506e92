#pragma once
// A cursor over the payload of "setentities" and "addentities": faces, edges, groups and the rest
// of one definition, back to back, as doubles. Every read is checked: a record must lie inside the
// payload, and what is read of it inside the record. Otherwise BadRecord ends that definition.
// One cursor serves one payload on one thread; it doesn't keep the payload alive.
//
//     QEntity entity(command.rawdata);
//     for (size_t rawpos = 0; rawpos < command.rawdata.size();)
//         switch (entity.ParseNext(rawpos)) { … }

#include <array>
#include <bit>
#include <cstdint>
#include <cstring>
#include <span>
#include <vector>

#include "core/Vector3d.h"
#include "engine/platform/ByteReader.h"
#include "engine/scene/Value.h"

class QEntity {
public:
    enum Kind {
        T_EDGE = 1,
        T_GROUP = 3,
        T_IMAGE = 4,
        T_FACE = 5,
        T_TEXT = 6,
        T_MESH = 7,
        T_POLYLINE = 8,
    };
    static constexpr int KIND_MASK = 0x1f;

    static constexpr int FL_EDGE_HIDDEN = 0x20;
    static constexpr int FL_NOT_STANDALONE = 0x40; // drawn only as part of a face
    static constexpr int FL_EDGE_SOFT = 0x80;
    static constexpr int FL_EDGE_SMOOTH = 0x100; // two normals follow
    static constexpr int FL_EDGE_EXTRA = 0x200;  // extra flags follow
    static constexpr int FLX_EDGE_CURVE = 1;
    static constexpr int FLX_EDGE_DASH_SHIFT = 1;
    static constexpr int FLX_EDGE_DASH_MAX = 62;

    static constexpr int FL_FACE_UV1 = 0x20;
    static constexpr int FL_FACE_UV2 = 0x40;

    static constexpr int FL_GROUP_IS_COMPONENT = 0x20;
    static constexpr int FL_GROUP_ANIMATION = 0x40;
    static constexpr int FL_GROUP_LAYER = 0x80; // images too
    static constexpr int FL_GROUP_LOCKED = 0x100;
    static constexpr int FL_GROUP_MOREFLAGS = 0x200; // images too
    static constexpr int FL_GROUPMORE_NO_CASTS_SHADOWS = 1;
    static constexpr int FL_GROUPMORE_NO_RECEIVES_SHADOWS = 2;

    static constexpr int FL_TEXT_DISPLAY_LEADER = 0x20;
    static constexpr int FL_TEXT_DISPLAY_ARROW_END = 0x40;
    static constexpr int FL_TEXT_DISPLAY_DOT = 0x80;
    static constexpr int FL_HAS_SOUND = 0x100;

    int flags = 0;       // the header's low 10 bits, the kind among them
    int num_entries = 0; // doubles of the body: the record without its two header entries
    int id = 0;
    size_t rawbase = 0; // byte position of the body in the payload

    explicit QEntity(std::span<const uint8_t> rawdata) : raw(rawdata) {}

    // Reads the record that begins at `rawpos` and moves `rawpos` behind it. Gives its kind, which
    // may be one that nobody knows: skip it.
    int ParseNext(size_t& rawpos);
    // The list that an "addentities" payload begins with.
    std::vector<int> ParseRemovalList(size_t& rawpos) const;

    // Entries of the body, by index
    double ExtractDouble(int index) const
    {
        if (static_cast<unsigned>(index) >= static_cast<unsigned>(num_entries))
            Outside();
        return At(rawbase + 8 * static_cast<size_t>(index));
    }
    int ExtractInt(int index) const { return WholeNumber(ExtractDouble(index)); }
    int64_t ExtractLong(int index) const;
    Vector3d ExtractVector(int index) const;         // a point
    Vector3d ExtractVector_NoScale(int index) const; // a direction
    std::array<double, 16> ExtractTransform(int index) const;
    // 12 values and `index` behind them if `flags` has `check_flag`; otherwise none.
    std::span<const double> ExtractUVs(int& index, int check_flag);

    // Bytes of the body, by offset
    uint8_t ExtractRawByte(int offset) const { return Raw<uint8_t>(offset); }
    int32_t ExtractRawInt(int offset) const { return Raw<int32_t>(offset); }
    uint32_t ExtractRawUInt(int offset) const { return Raw<uint32_t>(offset); }
    float ExtractRawFloat(int offset) const { return Raw<float>(offset); }
    double ExtractRawDouble(int offset) const { return Raw<double>(offset); }
    engine::Vector2 ExtractRawVec2(int offset) const;
    engine::Vector3 ExtractRawVec3(int offset) const;
    Vector3d ExtractRawVec3d(int offset) const; // as stored: neither turned nor scaled

    // The loops of a face, by byte position in the payload. `done`: this was the last one.
    size_t GetFirstLoopPosition() const;
    std::vector<int> FaceNextLoop(size_t& looppos, bool& done) const;
    int IndexFromLoopPos(size_t looppos) const { return static_cast<int>((looppos - rawbase) / 8); }

private:
    [[noreturn]] static void Outside();
    [[noreturn]] static void NotWhole();
    static int WholeNumber(double value)
    {
        if (!(value > -2147483649.0 && value < 2147483648.0))
            NotWhole();
        return static_cast<int>(value);
    }
    double At(size_t position) const
    {
        double value;
        std::memcpy(&value, raw.data() + position, 8);
        return value;
    }
    template <class T>
    T Raw(int offset) const
    {
        if (offset < 0 || offset + int64_t{sizeof(T)} > int64_t{num_entries} * 8)
            Outside();
        T value;
        std::memcpy(&value, raw.data() + rawbase + offset, sizeof(T));
        return value;
    }
    int64_t InferLength(int kind, size_t rawpos) const;

    std::span<const uint8_t> raw;
    std::array<double, 12> uvs{};
};
