/*
 * Threads take the next index from a shared counter until none is left, so a slow part holds up
 * only the thread that runs it.
 */
#include "geometry/InParallel.h"

#include <atomic>
#include <exception>
#include <vector>

#include "core/BkgndThread.h"
#include "engine/frame/Log.h"

void InParallel(int count, FunctionRef<void(int)> part)
{
    constexpr int MOST_HELPERS = 5;
    std::atomic<int> next = 0;
    std::vector<std::exception_ptr> failures(count);
    const auto work = [&] {
        for (int i; (i = next++) < count;)
            try {
                part(i);
            } catch (...) {
                // Each index has its own slot, so no lock is needed, and the other parts still
                // run.
                failures[i] = std::current_exception();
            }
    };
    std::vector<BkgndThread::Handle> helpers;
    engine::Guarded([&] {              // without them it only takes longer
        helpers.reserve(MOST_HELPERS); // or one could run for which nobody waits
        for (int i = 1; i < count && i <= MOST_HELPERS; i++)
            helpers.push_back(BkgndThread::Start("geometry part", work));
    });
    work();
    // The helpers use this function's locals, so they must end before it returns or throws.
    for (auto& helper : helpers)
        helper.Join();
    for (auto& failure : failures)
        if (failure)
            std::rethrow_exception(failure);
}
