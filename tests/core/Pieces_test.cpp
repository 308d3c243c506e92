#include "core/Pieces.h"

#include <array>
#include <cstring>
#include <fstream>
#include <random>
#include <string>
#include <thread>
#include <vector>

#include <gtest/gtest.h>

namespace {

struct Thing {
    explicit Thing(int value) { values.fill(value); }
    bool IsWhole() const { return values == Thing(values[0]).values; }
    std::array<int, 37> values;
};

std::size_t UsedBytes()
{
    std::ifstream status("/proc/self/statm");
    std::size_t mapped = 0, resident = 0; // in pages
    status >> mapped >> resident;
    return resident * 4096;
}

} // namespace

TEST(Pieces, HoldThingsThatEndInAnyOrderOnAnyThread)
{
    const std::size_t before = UsedBytes();
    constexpr int COUNT = 200'000; // of 148 bytes: some 15 pieces
    for (int round = 0; round < 8; round++) {
        std::vector<std::shared_ptr<Thing>> things;
        std::thread([&] {
            Pieces::Use use(true);
            for (int i = 0; i < COUNT; i++)
                things.push_back(Pieces::Make<Thing>(i));
        }).join();
        std::shuffle(things.begin(), things.end(), std::minstd_rand(round));
        std::vector<std::thread> ends;
        for (int part = 0; part < 4; part++)
            ends.emplace_back([&, part] {
                for (int i = part; i < COUNT; i += 4) {
                    EXPECT_TRUE(things[i]->IsWhole());
                    things[i] = nullptr;
                }
            });
        for (auto& end : ends)
            end.join();
    }
    EXPECT_LT(UsedBytes(), before + (100 << 20)) << "eight rounds would have kept 240 MB";
}

TEST(Pieces, AreLeftToThoseWhoAskForThem)
{
    EXPECT_FALSE(Pieces::Take(8));
    Pieces::Use many(true);
    EXPECT_TRUE(Pieces::Take(8));
    EXPECT_FALSE(Pieces::Take(10 << 20)) << "larger than a piece";
    {
        Pieces::Use few(false);
        EXPECT_FALSE(Pieces::Take(8));
    }
    EXPECT_TRUE(Pieces::Take(8));
    std::thread([] { EXPECT_FALSE(Pieces::Take(8)); }).join();
}
