/*
 * Walks a payload of doubles record by record. ParseNext checks a record's extent and sets flags,
 * id, rawbase and num_entries, on which the Extract methods and the face loops then rely, so it
 * must have succeeded before they are used. ParseRemovalList works on the payload alone and leaves
 * the current record untouched.
 */
#include "wire/QEntity.h"

#include <cmath>
#include <string>

#include "wire/QCommand.h"

using namespace engine;

namespace {

// The comparison is negated so that NaN, which fails every comparison, is refused as well.
int64_t WholeLong(double value)
{
    // Beyond 2^53 a double can't tell neighbours apart, so no sound sender goes there.
    if (!(std::abs(value) <= 9007199254740992.0))
        throw BadRecord("a number of the entity stream is no whole number");
    return static_cast<int64_t>(value);
}

} // namespace

void QEntity::Outside()
{
    throw BadRecord("the entity stream ends inside a record");
}

void QEntity::NotWhole()
{
    throw BadRecord("a number of the entity stream is no whole number");
}

int QEntity::ParseNext(size_t& rawpos)
{
    // The first test keeps the unsigned subtraction from wrapping. Sixteen bytes hold the header
    // and the id.
    if (rawpos > raw.size() || raw.size() - rawpos < 16)
        Outside();
    // A header of 8321 is 8 * 1024 + 129: length 8, flags 129, and kind 1, an edge, from the low
    // five bits.
    const int64_t header = WholeLong(At(rawpos));
    const int new_flags = static_cast<int>(header & 0x3ff);
    const int kind = new_flags & KIND_MASK;
    // Must be set before InferLength, which reads the member.
    flags = new_flags;
    int64_t length = header >> 10;
    if (length == 0)
        length = InferLength(kind, rawpos);
    // Also stops a negative length, which the unsigned cast below would turn into a huge one.
    if (length < 2)
        throw BadRecord("an entity record of " + std::to_string(length) + " entries");
    if (static_cast<uint64_t>(length) > (raw.size() - rawpos) / 8)
        Outside();
    id = WholeNumber(At(rawpos + 8));
    rawbase = rawpos + 16;
    num_entries = static_cast<int>(length - 2);
    // Moved last, so after an exception rawpos still points at the record that failed.
    rawpos += static_cast<size_t>(length) * 8;
    return kind;
}

// Gives the length in doubles, the two header entries included, for records that state 0. Kinds
// not listed must state their own.
int64_t QEntity::InferLength(int kind, size_t rawpos) const
{
    switch (kind) {
    case T_EDGE:
        return 8;
    case T_GROUP:
        return (flags & FL_GROUP_ANIMATION) ? 24 : 20;
    case T_IMAGE:
        return 19;
    case T_FACE: {
        // Two header entries and five fixed ones come before the optional mappings. A plain face
        // with one loop of three edges has 2 + 5 + 3 + 1 = 11 entries, the closing 0 included.
        size_t end = rawpos + 16 + 8 * 5;
        end += (flags & FL_FACE_UV1) ? 8 * 12 : 0;
        end += (flags & FL_FACE_UV2) ? 8 * 12 : 0;
        do {
            // At doesn't check its position, so this has to come first.
            if (end + 8 > raw.size())
                Outside();
            end += 8;
        } while (At(end - 8) != 0.0);
        return static_cast<int64_t>((end - rawpos) / 8);
    }
    default:
        throw BadRecord("Unexpected type = " + std::to_string(kind));
    }
}

std::vector<int> QEntity::ParseRemovalList(size_t& rawpos) const
{
    // The list is a count followed by that many ids. A count of 2 at position 0 leaves rawpos at
    // 24, where the first record begins.
    ByteReader in(raw.subspan(std::min(rawpos, raw.size())));
    std::vector<int> ids(in.CheckCount(WholeLong(in.Read<double>()), 8));
    for (int& removed : ids)
        removed = WholeNumber(in.Read<double>());
    rawpos = raw.size() - in.Left();
    return ids;
}

int64_t QEntity::ExtractLong(int index) const
{
    return WholeLong(ExtractDouble(index));
}

Vector3d QEntity::ExtractVector(int index) const
{
    const double x = ExtractDouble(index), y = ExtractDouble(index + 1),
                 z = ExtractDouble(index + 2);
    return Vector3d(x * QCommand::SCALE, z * QCommand::SCALE, y * QCommand::SCALE);
}

Vector3d QEntity::ExtractVector_NoScale(int index) const
{
    const double x = ExtractDouble(index), y = ExtractDouble(index + 1),
                 z = ExtractDouble(index + 2);
    return Vector3d(x, z, y);
}

std::array<double, 16> QEntity::ExtractTransform(int index) const
{
    std::array<double, 16> matrix;
    for (int i = 0; i < 16; i++)
        matrix[i] = ExtractDouble(index + i);
    return matrix;
}

std::span<const double> QEntity::ExtractUVs(int& index, int check_flag)
{
    if (!(flags & check_flag))
        return {};
    // The result points into the cursor's own buffer, so the next call that finds its flag
    // overwrites it: use or copy the first mapping before asking for the second.
    for (double& value : uvs)
        value = ExtractDouble(index++);
    return uvs;
}

Vector2 QEntity::ExtractRawVec2(int offset) const
{
    return {ExtractRawFloat(offset), ExtractRawFloat(offset + 4)};
}

Vector3 QEntity::ExtractRawVec3(int offset) const
{
    return {ExtractRawFloat(offset), ExtractRawFloat(offset + 4), ExtractRawFloat(offset + 8)};
}

Vector3d QEntity::ExtractRawVec3d(int offset) const
{
    return Vector3d(ExtractRawDouble(offset), ExtractRawDouble(offset + 8),
                    ExtractRawDouble(offset + 16));
}

// Follows the same layout as InferLength; change both together. With both mappings, the loops
// begin at entry 29.
size_t QEntity::GetFirstLoopPosition() const
{
    size_t looppos = rawbase + 8 * 5;
    looppos += (flags & FL_FACE_UV1) ? 8 * 12 : 0;
    looppos += (flags & FL_FACE_UV2) ? 8 * 12 : 0;
    return looppos;
}

std::vector<int> QEntity::FaceNextLoop(size_t& looppos, bool& done) const
{
    std::vector<int> edge_references;
    for (int index = IndexFromLoopPos(looppos);; index++) {
        const double entry = ExtractDouble(index);
        // Tested before WholeNumber, which would cut 0.5 down to 0. The entries 7, 8, 9, 0.5, 4,
        // 5, 6, 0 give two loops, and done is set with the second. If the end mark is missing,
        // ExtractDouble throws at the end of the record.
        if (entry == 0.0 || entry == 0.5) {
            done = entry == 0.0;
            looppos = rawbase + 8 * (static_cast<size_t>(index) + 1);
            return edge_references;
        }
        edge_references.push_back(WholeNumber(entry));
    }
}
