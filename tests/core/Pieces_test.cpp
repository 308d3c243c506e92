/*
 * Checks an allocator that cuts small things out of large pieces of memory. Things are made on one
 * thread and freed in random order on others, after which the pieces must have gone back to the
 * system. The other tests cover who may take from pieces, with nested and per-thread permission,
 * and how a thread's piece survives a failed allocation.
 */
#include "core/Pieces.h"

#include <algorithm>
#include <array>
#include <cstdint>
#include <random>
#include <set>
#include <stdexcept>
#include <thread>
#include <vector>

#include <gtest/gtest.h>

#include <sys/mman.h>
#include <sys/resource.h>

namespace {

struct Thing {
    explicit Thing(int value) { values.fill(value); }
    // Every element holds the same number, so a thing overwritten by a neighbour shows up as
    // uneven.
    bool IsWhole() const { return values == Thing(values[0]).values; }
    std::array<int, 37> values;
};

constexpr size_t PIECE = 2 << 20;

// Other memory may lie there by now, but not in many places.
[[maybe_unused]] bool IsMapped(uintptr_t address)
{
    unsigned char resident;
    // mincore fails for an unmapped page. It needs a page-aligned address, which a multiple of
    // PIECE is.
    return mincore(reinterpret_cast<void*>(address), 1, &resident) == 0;
}

} // namespace

TEST(Pieces, HoldThingsThatEndInAnyOrderOnAnyThread)
{
    std::set<uintptr_t> pieces;
    constexpr int COUNT = 200'000; // of 148 bytes: some 15 pieces
    for (int round = 0; round < 8; round++) {
        std::vector<std::shared_ptr<Thing>> things;
        std::thread([&] {
            Pieces::Use use(true);
            for (int i = 0; i < COUNT; i++)
                things.push_back(Pieces::Make<Thing>(i));
        }).join();
        // Rounds each address down to the start of its piece: one at 5 MiB counts for the piece at
        // 4 MiB.
        for (const auto& thing : things)
            pieces.insert(reinterpret_cast<uintptr_t>(thing.get()) / PIECE * PIECE);
        std::shuffle(things.begin(), things.end(), std::minstd_rand(round));
        std::vector<std::thread> ends;
        for (int part = 0; part < 4; part++)
            ends.emplace_back([&, part] {
                // The four threads take every fourth index from different starts, so no element is
                // touched by two of them.
                for (int i = part; i < COUNT; i += 4) {
                    EXPECT_TRUE(things[i]->IsWhole());
                    things[i] = nullptr;
                }
            });
        for (auto& end : ends)
            end.join();
    }
#ifndef __SANITIZE_ADDRESS__ // whose things have memory of their own, and which finds lost ones
    EXPECT_LT(std::ranges::count_if(pieces, IsMapped), 60) << "eight rounds would have kept 120";
#endif
}

TEST(Pieces, AreLeftToThoseWhoAskForThem)
{
    EXPECT_FALSE(Pieces::Take(8));
    Pieces::Use many(true);
    EXPECT_TRUE(Pieces::Take(8));
    EXPECT_FALSE(Pieces::Take(10 << 20)) << "larger than a piece";
    {
        Pieces::Use few(false);
        // The innermost Use decides; when it ends, the outer permission holds again.
        EXPECT_FALSE(Pieces::Take(8));
    }
    EXPECT_TRUE(Pieces::Take(8));
    std::thread([] { EXPECT_FALSE(Pieces::Take(8)); }).join();
}

#if !defined(__SANITIZE_ADDRESS__) && !defined(__SANITIZE_THREAD__) // which need memory themselves

TEST(Pieces, AreWholeAfterARefusal)
{
    EXPECT_THROW(Pieces::Allocate(PIECE), std::length_error);
    std::thread([] {
        void* const before = Pieces::Allocate(8);
        rlimit usual{};
        getrlimit(RLIMIT_AS, &usual);
        // Lowering only the soft limit lets it be raised again. It applies to the whole process,
        // so it is put back right after the refused call.
        const rlimit nothing_more{0, usual.rlim_max};
        setrlimit(RLIMIT_AS, &nothing_more);
        EXPECT_THROW(Pieces::Allocate(PIECE - 8), std::bad_alloc); // needs a whole one
        setrlimit(RLIMIT_AS, &usual);
        void* const after = Pieces::Allocate(8);
        // The refusal must not cost the thread its current piece: the next small allocation still
        // comes from there.
        EXPECT_EQ(uintptr_t(after) / PIECE, uintptr_t(before) / PIECE);
        Pieces::Free(before);
        Pieces::Free(after);
    }).join();
}

#endif
