/*
 * Runs jobs and threads in the background while the test's own thread decides when they may go on
 * and how far the clock moves. Jobs go through a Dispatcher or Compute to one shared worker, which
 * BlockWorker holds up and `go` releases; WaitForWorker must come before a test reads what the
 * jobs left behind. Named threads are driven by WaitUntilIdle and AdvanceClock instead. EndRun
 * closes each test, and two tests call it themselves to see what it does with work still under
 * way.
 */
#include "core/BkgndThread.h"

#include <future>

#include <gtest/gtest.h>

#include "core/EndRun.h"
#include "core/SceneLoader.h"
#include "engine/frame/Drive.h"
#include "engine/frame/Frame.h"
#include "engine/frame/Log.h"

using namespace engine;

namespace {

// Notes what is logged as an exception.
class Exceptions {
public:
    int Count() const { return count; }
    ~Exceptions() { Log::Unlisten(token); }

private:
    std::atomic<int> count = 0;
    // Declared after `count`, so that the counter exists before the listener can be called. The
    // listener holds `this`, hence the destructor has to take it off again.
    uint64_t token = Log::Listen([this](const LogLine& line) {
        if (line.level == LogLevel::Exception)
            ++count;
    });
};

class BkgndThreadTest : public testing::Test {
protected:
    ~BkgndThreadTest() override { EndRun(); }

    // Holds the shared worker up until `go` is set, so that what is scheduled meanwhile waits.
    std::promise<void> go;
    // Works once per test, as a second get_future() on `go` would throw.
    void BlockWorker()
    {
        std::promise<void> blocked;
        blocker.Schedule([&blocked, wait = go.get_future().share()] {
            blocked.set_value();
            wait.wait();
        });
        // Without this wait the worker might not have begun, and what is scheduled next would not
        // surely queue up behind the blocker.
        blocked.get_future().wait();
    }
    static void WaitForWorker() { ASSERT_TRUE(inner::WaitUntilIdle(10)); }

private:
    BkgndThread::Dispatcher blocker;
};

} // namespace

TEST_F(BkgndThreadTest, NewestJobRunsInTheOldPlace)
{
    std::string ran;
    auto job = [&ran](char name) { return [&ran, name] { ran += name; }; };
    BkgndThread::Dispatcher x, y;
    BlockWorker();
    EXPECT_FALSE(x.Schedule(job('a')));
    EXPECT_FALSE(y.Schedule(job('b')));
    // Takes the place of 'a' ahead of 'b', so the worker runs c, then b. The returned function is
    // the job 'a', which the test then runs itself.
    auto replaced = x.Schedule(job('c'));
    ASSERT_TRUE(replaced);
    go.set_value();
    WaitForWorker();
    EXPECT_EQ(ran, "cb");
    replaced();
    EXPECT_EQ(ran, "cba") << "hands back the job that it replaced";
}

TEST_F(BkgndThreadTest, ComputeKeepsItsAnswer)
{
    BlockWorker();
    BkgndThread::Compute<std::string> compute(
        [](const BkgndThread::Compute<std::string>& me) -> std::string {
            return me.Interrupted() ? "interrupted" : "done";
        });
    EXPECT_EQ(compute.TryGetAnswer(), std::nullopt);
    // Interrupting before the start doesn't drop the computation: it still runs and sees the flag.
    compute.Interrupt();
    go.set_value();
    WaitForWorker();
    for (int i = 0; i < 2; ++i)
        EXPECT_EQ(compute.TryGetAnswer(), "interrupted");
}

TEST_F(BkgndThreadTest, FailuresAreLoggedAndPauseLongerEachTime)
{
    Exceptions exceptions;
    std::vector<double> times;
    // Throwing means a pause and another try, true another call at once, false the end. Calls 1, 2
    // and 4 throw, which makes three logged exceptions.
    auto thread = BkgndThread::StartRepeatedly("failing", [&] {
        times.push_back(Clock::Now());
        if (times.size() == 3)
            return true;
        if (times.size() == 5)
            return false;
        throw std::runtime_error("as the test wants it");
    });
    while (thread.Running()) {
        inner::WaitUntilIdle(10);
        // Moves the clock by a millisecond once the thread has settled in its pause, so a measured
        // pause can overshoot by about one step; the tolerance of 0.0015 allows for that.
        inner::AdvanceClock(0.001);
    }
    thread.Join();
    ASSERT_EQ(times.size(), 5u);
    EXPECT_EQ(exceptions.Count(), 3);
    EXPECT_NEAR(times[1] - times[0], 0.100, 0.0015);
    EXPECT_NEAR(times[2] - times[1], 0.110, 0.0015);
    EXPECT_EQ(times[3], times[2]) << "no pause after a success";
    // The success in call 3 sets the pause back from 0.110 to 0.100.
    EXPECT_NEAR(times[4] - times[3], 0.100, 0.0015);
}

TEST_F(BkgndThreadTest, EndOfProgramEndsPausesAndServesThoseWhoWaitForTheMainThread)
{
    std::promise<void> served;
    auto pausing = BkgndThread::Start("pausing", [] { EXPECT_FALSE(BkgndThread::Pause(1e6)); });
    auto waiting = BkgndThread::Start("waiting", [&served] {
        SceneLoader::OneShotEvent([&served] { served.set_value(); });
        // Blocks until the main thread has run the event, so EndRun must serve such events while
        // it waits for threads.
        served.get_future().wait();
    });
    BkgndThread::Dispatcher idle;
    idle.Schedule([] {});
    EndRun();
    EXPECT_FALSE(pausing.Running());
    EXPECT_FALSE(waiting.Running());
    EXPECT_FALSE(BkgndThread::Ending()) << "the next run may start threads again";
}

TEST_F(BkgndThreadTest, DispatcherServesTheNextRunAfterItsJobWasNeverReached)
{
    BkgndThread::Dispatcher pausing, waiting;
    pausing.Schedule([] { BkgndThread::Pause(1e6); });
    waiting.Schedule([] { ADD_FAILURE() << "the run was over"; });
    EndRun();
    bool ran = false;
    // False shows that the job dropped by EndRun isn't handed back as a replaced one.
    EXPECT_FALSE(waiting.Schedule([&] { ran = true; }));
    WaitForWorker();
    EXPECT_TRUE(ran);
}
