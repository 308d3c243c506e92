/*
 * Checks a clock that moves when the test advances it, together with the wait for idleness that
 * makes this predictable. A thread holding a Busy counts as working until it sleeps or waits
 * through Clock. Hence the order in these tests: wait until all are idle, then advance or change
 * something, then wait again before looking at results.
 */
#include <gtest/gtest.h>

#include "engine/frame/Drive.h"
#include "engine/frame/Frame.h"

using namespace engine;

namespace {

// The lock guards both jobs and closed, and Take checks them together.
struct Queue { // as background threads have them
    std::mutex lock;
    std::condition_variable_any change;
    std::deque<int> jobs;
    bool closed = false;
    void Put(int job)
    {
        std::lock_guard guard(lock);
        jobs.push_back(job);
        change.notify_all();
    }
    void Close()
    {
        std::lock_guard guard(lock);
        closed = true;
        change.notify_all();
    }
    std::optional<int> Take()
    {
        std::unique_lock guard(lock);
        // The time is practically endless, so a job or the closing ends the wait.
        Clock::Wait(change, guard, 1e9, [&] { return closed || !jobs.empty(); });
        // Jobs still queued at closing are handed out first; the empty answer means closed and
        // used up.
        if (jobs.empty())
            return {};
        int job = jobs.front();
        jobs.pop_front();
        return job;
    }
};

TEST(Clock, SleepersFollowTheDrivenClock)
{
    double start = Clock::Now();
    std::atomic<int> woken = 0;
    std::vector<std::thread> sleepers;
    for (int i = 1; i <= 3; i++)
        sleepers.push_back(StartThread("sleeper", [&, i] {
            Busy busy;
            Clock::Sleep(i * 60);
            woken++;
        }));
    // All three must be asleep before the clock moves, or a late one would count its time from a
    // later start.
    ASSERT_TRUE(inner::WaitUntilIdle(10));
    EXPECT_EQ(woken, 0);
    for (int i = 1; i <= 3; i++) {
        inner::AdvanceClock(60);
        ASSERT_TRUE(inner::WaitUntilIdle(10));
        EXPECT_EQ(woken, i);
    }
    for (auto& sleeper : sleepers)
        sleeper.join();
    // Exact, because nothing but the three steps of 60 moved the clock.
    EXPECT_EQ(Clock::Now(), start + 180);
}

TEST(Clock, WaitEndsWithItsConditionOrItsTime)
{
    std::mutex lock;
    std::condition_variable_any change;
    bool ready = false;
    std::vector<bool> results;
    auto thread = StartThread("waiter", [&] {
        Busy busy;
        std::unique_lock guard(lock);
        results.push_back(Clock::Wait(change, guard, 5, [&] { return ready; }));
        // Still under the lock, so the second wait starts with a false condition and can end by
        // time alone.
        ready = false;
        results.push_back(Clock::Wait(change, guard, 5, [&] { return ready; }));
    });
    ASSERT_TRUE(inner::WaitUntilIdle(10));
    {
        std::lock_guard guard(lock);
        ready = true;
    }
    change.notify_all();
    // The second wait must have begun before the clock goes 6 s on, past its limit of 5.
    ASSERT_TRUE(inner::WaitUntilIdle(10));
    inner::AdvanceClock(6);
    thread.join();
    EXPECT_EQ(results, (std::vector<bool>{true, false}));
}

// Work that wanders between threads leaves no moment in which all of them look idle.
TEST(Clock, IdleMeansThatNoQueueHoldsAnything)
{
    Queue there, back;
    std::atomic<int> done = 0;
    auto serve = [&](Queue& own, Queue& other) {
        return StartThread("server", [&] {
            Busy busy;
            // The loop tests whether there is a job, not its value, so job 0 is still counted.
            while (auto job = own.Take()) {
                done++;
                if (*job > 0)
                    other.Put(*job - 1);
            }
        });
    };
    auto first = serve(there, back), second = serve(back, there);
    for (int round = 1; round <= 200; round++) {
        there.Put(9);
        ASSERT_TRUE(inner::WaitUntilIdle(10));
        // A 9 goes back and forth down to 0, which makes ten jobs a round. Idleness reported too
        // early would show here as a smaller count.
        ASSERT_EQ(done, round * 10);
    }
    there.Close();
    back.Close();
    first.join();
    second.join();
}

TEST(Clock, WorkThatDoesNotEndIsReported)
{
    std::atomic<bool> stop = false;
    auto thread = StartThread("worker", [&] {
        Busy busy;
        while (!stop)
            std::this_thread::yield();
    });
    EXPECT_FALSE(inner::WaitUntilIdle(0.1));
    stop = true;
    thread.join();
    // The thread's Busy ended with it, so nothing counts as working now.
    EXPECT_TRUE(inner::WaitUntilIdle(10));
}

} // namespace
