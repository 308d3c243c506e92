/*
 * Lets a background thread ask for a step in the main thread, which the test's thread plays by
 * calling RunPosted, and checks that the asker learns how the step ended.
 */
#include "core/InMainThread.h"

#include "core/BkgndThread.h"
#include "core/RunTest.h"
#include "engine/frame/Drive.h"

using namespace engine;

class InMainThread : public RunTest {
protected:
    // What a background thread gets out of it.
    static std::string ResultOf(std::function<void()> step)
    {
        std::string result;
        auto thread = BkgndThread::Start("asking", [&] {
            try {
                RunInMainThread(step);
                result = "done";
            } catch (const std::exception& failure) {
                result = failure.what();
            }
        });
        // The step must be posted before RunPosted, or Join would wait for a thread that nobody
        // serves. `result` is read after Join, when the thread has finished writing.
        EXPECT_TRUE(inner::WaitUntilIdle(10)) << "who waits for the main thread isn't busy";
        RunPosted();
        thread.Join();
        return result;
    }
};

TEST_F(InMainThread, WhoAsksGetsTheStepsEnd)
{
    bool ran = false;
    EXPECT_EQ(ResultOf([&] { ran = true; }), "done");
    EXPECT_TRUE(ran);
    EXPECT_EQ(ResultOf([] { throw std::runtime_error("as the test wants it"); }),
              "as the test wants it");
}
