#include "wire/QEntity.h"

#include <cmath>

#include <gtest/gtest.h>

#include "wire/QCommand.h"

using namespace engine;

namespace {

RawBytes Payload(const std::vector<double>& entries)
{
    return RawBytes({reinterpret_cast<const uint8_t*>(entries.data()), entries.size() * 8});
}

double Header(int length, int flags)
{
    return length * 1024.0 + flags;
}

// Kinds of all records, as a reader of a whole payload meets them.
std::vector<int> Kinds(const RawBytes& payload)
{
    QEntity entity(payload);
    std::vector<int> kinds;
    for (size_t rawpos = 0; rawpos < payload.size();)
        kinds.push_back(entity.ParseNext(rawpos));
    return kinds;
}

TEST(QEntity, ReadsAnEdgeWithGivenAndWithInferredLength)
{
    for (int length : {8, 0}) {
        auto payload =
            Payload({Header(length, QEntity::T_EDGE | QEntity::FL_EDGE_SOFT), 7, 1, 2, 3, 4, 5, 6});
        QEntity entity(payload);
        size_t rawpos = 0;
        EXPECT_EQ(entity.ParseNext(rawpos), QEntity::T_EDGE);
        EXPECT_EQ(rawpos, payload.size());
        EXPECT_EQ(entity.id, 7);
        EXPECT_EQ(entity.flags, QEntity::T_EDGE | QEntity::FL_EDGE_SOFT);
        EXPECT_EQ(entity.ExtractVector(3), Vector3d(4 * 0.0254, 6 * 0.0254, 5 * 0.0254));
        EXPECT_THROW(entity.ExtractVector(4), BadRecord);
        EXPECT_THROW(entity.ExtractRawDouble(41), BadRecord);
        EXPECT_THROW(entity.ExtractDouble(-1), BadRecord);
    }
}

TEST(QEntity, ReadsTheLoopsOfAFaceBehindItsTextureMapping)
{
    std::vector<double> entries{
        Header(0, QEntity::T_FACE | QEntity::FL_FACE_UV2), 5, 0, 0, 1, 2, 3};
    for (int i = 0; i < 12; i++)
        entries.push_back(i);
    for (double entry : {1.0, -2.0, 3.0, 0.5, 4.0, 5.0, -6.0, 0.0})
        entries.push_back(entry);
    const size_t end = entries.size() * 8;
    entries.insert(entries.end(), {Header(2, 31), 0});
    auto payload = Payload(entries);

    QEntity entity(payload);
    size_t rawpos = 0;
    entity.ParseNext(rawpos);
    EXPECT_EQ(rawpos, end);

    int index = 5;
    EXPECT_TRUE(entity.ExtractUVs(index, QEntity::FL_FACE_UV1).empty());
    EXPECT_EQ(entity.ExtractUVs(index, QEntity::FL_FACE_UV2).back(), 11);
    EXPECT_EQ(index, 17);

    size_t looppos = entity.GetFirstLoopPosition();
    bool done = true;
    EXPECT_EQ(entity.FaceNextLoop(looppos, done), (std::vector{1, -2, 3}));
    EXPECT_FALSE(done);
    EXPECT_EQ(entity.FaceNextLoop(looppos, done), (std::vector{4, 5, -6}));
    EXPECT_TRUE(done);
    EXPECT_EQ(entity.IndexFromLoopPos(looppos), entity.num_entries);
    EXPECT_THROW(entity.FaceNextLoop(looppos, done), BadRecord);
}

TEST(QEntity, RefusesLengthsThatLeadOutOfThePayload)
{
    const double bad_headers[] = {std::nan(""),
                                  INFINITY,
                                  1e300,
                                  -1024, // would walk backwards for ever
                                  Header(1, QEntity::T_EDGE),
                                  Header(9, QEntity::T_EDGE),
                                  Header(1 << 30, QEntity::T_EDGE),
                                  Header(0, QEntity::T_TEXT),
                                  Header(0, QEntity::T_FACE), // its loop never ends
                                  Header(0, QEntity::T_GROUP)};
    for (double header : bad_headers)
        EXPECT_THROW(Kinds(Payload({header, 5, 1, 2, 3, 4, 5, 6})), BadRecord) << header;
}

TEST(QEntity, ACutPayloadEndsBetweenRecordsOrIsRefused)
{
    std::vector<double> entries;
    for (int id = 1; id <= 3; id++)
        entries.insert(entries.end(), {Header(8, QEntity::T_EDGE), double(id), 0, 0, 0, 1, 1, 1});
    auto whole = Payload(entries);
    for (size_t cut = 0; cut <= whole.size(); cut += 4) {
        RawBytes part{std::span<const uint8_t>(whole).first(cut)};
        if (cut % 64 == 0)
            EXPECT_EQ(Kinds(part).size(), cut / 64);
        else
            EXPECT_THROW(Kinds(part), BadRecord) << cut;
    }
}

TEST(QEntity, ReadsTheRemovalListAndChecksItsCount)
{
    auto payload = Payload({2, 11, 12, Header(2, 31), 0});
    size_t rawpos = 0;
    EXPECT_EQ(QEntity(payload).ParseRemovalList(rawpos), (std::vector{11, 12}));
    EXPECT_EQ(rawpos, 24u);
    for (double count : {5.0, -1.0, 1e18, std::nan("")}) {
        auto bad = Payload({count, 11, 12, 13, 14});
        EXPECT_THROW(QEntity(bad).ParseRemovalList(rawpos = 0), BadRecord) << count;
    }
}

} // namespace
