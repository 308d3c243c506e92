/*
 * Takes huge pages, returns them under a keeper and checks that they are handed out again until
 * the last keeper goes.
 */
#include "core/HugePages.h"

#include <cstring>
#include <set>

#include <gtest/gtest.h>

#include <sys/mman.h>

#ifndef __SANITIZE_ADDRESS__ // whose things have memory of their own

TEST(HugePages, StayWhileSomebodyKeepsThem)
{
    constexpr size_t COUNT = 3;
    auto* const pages = static_cast<std::byte*>(TakeHugePages(COUNT));
    std::memset(pages, 1, COUNT * HUGE_PAGE);
    std::set<void*> first, again;
    for (size_t i = 0; i < COUNT; ++i)
        first.insert(pages + i * HUGE_PAGE);
    {
        KeepHugePages keep;
        {
            KeepHugePages inner;
            // The end of the inner keeper must not free the pages, as the outer one still stands.
            ReturnHugePages(pages, COUNT);
        }
        for (size_t i = 0; i < COUNT; ++i)
            again.insert(TakeHugePages(1));
        EXPECT_EQ(again, first);
        for (void* page : again)
            ReturnHugePages(page, 1);
    }
    for (void* page : first) {
        unsigned char resident;
        // mincore fails for addresses that are no longer mapped.
        EXPECT_NE(mincore(page, 1, &resident), 0) << "the system has it back";
    }
}

#endif
