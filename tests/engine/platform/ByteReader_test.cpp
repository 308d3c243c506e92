#include "engine/platform/ByteReader.h"

#include <gtest/gtest.h>

using namespace engine;

TEST(ByteReader, ReadsInOrderAndRefusesWhatIsNotThere)
{
    const std::vector<uint8_t> bytes{1, 0, 2, 0, 0, 0, 9};
    ByteReader in(bytes);
    EXPECT_EQ(in.Read<uint16_t>(), 1);
    EXPECT_EQ(in.Read<int32_t>(), 2);
    EXPECT_THROW(in.Read<uint16_t>(), BadRecord);
    EXPECT_EQ(in.Left(), 1u);
    EXPECT_EQ(in.Read<uint8_t>(), 9);
}

TEST(ByteReader, RefusesCountsThatCannotFit)
{
    const std::vector<uint8_t> bytes(48);
    ByteReader in(bytes);
    EXPECT_EQ(in.CheckCount(2, 24), 2u);
    EXPECT_THROW(in.CheckCount(3, 24), BadRecord);
    EXPECT_THROW(in.CheckCount(-1, 24), BadRecord);
    EXPECT_THROW(in.CheckCount(int64_t{1} << 60, 24), BadRecord);
}
