/*
 * Makes each allocation within a parallel run fail in turn and checks that no worker is still busy
 * once the call has returned or thrown.
 */
#include "geometry/InParallel.h"

#include "core/RunTest.h"
#include "geometry/Allocations.h"

class InParallelTest : public RunTest {};

TEST_F(InParallelTest, LeavesNobodyAtWorkWhenMemoryRunsShort)
{
    bool fails = true;
    for (int nth = 1; fails; ++nth) {
        std::atomic<int> at_work = 0;
        fails_at = allocations + nth;
        try {
            InParallel(8, [&](int) {
                ++at_work;
                std::this_thread::sleep_for(std::chrono::milliseconds(1));
                --at_work;
            });
        } catch (const std::bad_alloc&) {
        }
        // False once a run needs fewer than nth allocations.
        fails = allocations >= fails_at;
        fails_at = 0;
        EXPECT_EQ(at_work, 0) << nth;
    }
}
