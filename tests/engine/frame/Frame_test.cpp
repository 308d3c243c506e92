/*
 * Steps frames by hand and compares logs to pin down the order in which callbacks, hooks,
 * destruction and tasks run. Actors write to one shared list of what happened, and tasks append
 * letters to a string of their test. Both outlive a single test or object, so the tests clear them
 * once their objects are gone. The later half covers tasks: where each wait resumes, how a task
 * ends with its host, and how failures travel from an inner task to an outer one.
 */
#include "engine/frame/Frame.h"

#include <gtest/gtest.h>

#include "engine/frame/Drive.h"
#include "engine/frame/Steps.h"
#include "engine/frame/Task.h"
#include "engine/scene/Template.h"

using namespace engine;

namespace frames {

std::vector<std::string> told;
std::string step; // the current one, for whoever is created in it

void Tell(std::string what)
{
    told.push_back(std::move(what));
}

class Actor : public Component { // says what happens to it, and makes others in each step
public:
    // Taken from the global at creation, so each line of the log names the step that made the
    // actor.
    std::string made_in = step;
    bool makes = false;
    void Do(const std::string& where)
    {
        Tell(made_in + ":" + where);
        // Just the maker goes on from here; otherwise each new actor would create more.
        if (!makes)
            return;
        step = where;
        SceneObject::Create(where)->Add<Actor>();
        // Each step destroys what the step before it made. Destroy marks, so "start" still gets
        // its fixed, frame and late calls; DestroyNow in "late" ends "frame" in the middle of that
        // step.
        if (auto before = SceneObject::Find(last))
            where == "late" ? DestroyNow(before) : Destroy(before);
        last = where;
        // Thrown last, after the work is done, so the log also shows that the others are still
        // called.
        throw std::runtime_error("one callback fails, the others run");
    }
    void OnStart() override { Do("start"); }
    void OnFixedStep() override { Do("fixed"); }
    void OnFrame() override { Do("frame"); }
    void OnLateFrame() override { Do("late"); }
    void OnDestroyed() override { Tell(made_in + ":destroyed"); }
    std::string last = "none";
};
BOOST_DESCRIBE_STRUCT(Actor, (Component), ())
ENGINE_COMPONENT(Actor)

bool hooks_on = false;
// Hooks are added for the whole program at its start, so the flag keeps the other tests' frames
// out of the log.
const bool POSES = AddHook(Hook::Poses, [] {
    if (hooks_on)
        Tell("poses");
});
const bool CAMERAS = AddHook(Hook::Cameras, [] {
    if (hooks_on)
        Tell("cameras");
});
const bool PHYSICS = AddHook(Hook::Physics, [] {
    if (hooks_on)
        Tell("physics");
});

TEST(Frame, OneLogOfAFrameInWhichEveryStepCreatesAndDestroys)
{
    step = "first";
    auto maker = SceneObject::Create("maker")->Add<Actor>();
    maker->makes = true;
    auto token = Frame::before_render.Add([&] {
        Tell("render");
        step = "render";
        SceneObject::Create("render")->Add<Actor>();
        // Marked after "start" and "fixed", so the maker is the last of the three to be destroyed.
        Destroy(maker->object);
    });
    hooks_on = true;
    Frame::Step(Frame::FIXED_STEP);
    Frame::before_render.Remove(token);
    hooks_on = false;
    EXPECT_EQ(told, (std::vector<std::string>{
                        // 1: what an OnStart makes starts too
                        "first:start", "start:start",
                        // 2: what is made from here on starts in the next frame
                        "first:fixed", "start:fixed", "physics",
                        // 3 and 4
                        "first:frame", "start:frame", "first:late", "frame:destroyed", "start:late",
                        // 5 and 6: in the order of being marked
                        "poses", "render", "start:destroyed", "fixed:destroyed", "first:destroyed",
                        // 7
                        "cameras"}));
    // The actors made in "late" and "render" are still there. They report their end too, so the
    // list is cleared after them.
    for (auto& actor : FindAll<Actor>())
        DestroyNow(actor->object);
    told.clear();
}

TEST(Frame, FixedStepsFollowTheTime)
{
    // Static, because a local class can't reach the function's ordinary variables.
    static int steps;
    class Counter : public Component {
    public:
        void OnFixedStep() override
        {
            steps++;
            EXPECT_EQ(Frame::Delta(), Frame::FIXED_STEP);
        }
    };
    auto object = SceneObject::Create("counter");
    object->Add<Counter>();
    // Time left over is carried on: two halves give 0 and then 1, and 3.25 gives 3. A hundred
    // seconds are cut to 5 steps, and the next frame gives 1 again, so the rest was dropped.
    struct {
        double seconds;
        int expected;
    } cases[] = {{1 / 72.0, 1},  {1 / 72.0, 1}, {0.5 / 72, 0}, {0.5 / 72, 1},
                 {3.25 / 72, 3}, {100, 5},      {1 / 72.0, 1}, {0, 0}};
    Frame::Step(0);
    for (auto& one : cases) {
        steps = 0;
        Frame::Step(one.seconds);
        EXPECT_EQ(steps, one.expected) << one.seconds;
    }
    steps = 0;
    // Rounding must not lose or add a step over 100 seconds.
    for (int i = 0; i < 7200; i++)
        Frame::Step(1 / 72.0);
    EXPECT_EQ(steps, 7200);
    DestroyNow(object);
}

TEST(Frame, QuitEndsAfterTheFrameAndOnlyOnce)
{
    int ends = 0;
    auto token = Frame::on_quit.Add([&] { ends++; });
    auto during = Frame::before_render.Add([&] {
        Frame::Quit();
        // Quitting is a request: the frame in progress still counts as running.
        EXPECT_TRUE(Frame::Running());
    });
    Frame::Step(0);
    EXPECT_FALSE(Frame::Running());
    inner::EndProgram();
    // The end was already told by the frame, and EndProgram must not tell it twice.
    EXPECT_EQ(ends, 1);
    EXPECT_THROW(Frame::Step(0), std::logic_error);
    Frame::on_quit.Remove(token);
    Frame::before_render.Remove(during);
    // Without this, the tests that follow could not step frames.
    inner::Restart();
}

// Tasks

struct Tasks : testing::Test {
    Ref<SceneObject> object = SceneObject::Create("host");
    Ref<Component> host = object->Add<Actor>();
    std::string log;
    void TearDown() override
    {
        DestroyNow(object);
        // Lets a frame pass after the destruction before the shared list is cleared, since the
        // host reports there as well.
        Frame::Step(0);
        told.clear();
    }
};
struct Local { // tells when the task's locals end
    std::string& log;
    ~Local() { log += "~"; }
};

// Writes one letter after each wait, so the log shows how far it came. Capitals mean that the time
// ran out before the condition held. Both arguments are references and must outlive the task.
Task EachWait(std::string& log, bool& ready)
{
    Local local{log};
    log += "a";
    co_await NextFrame();
    log += "b";
    co_await Seconds(0.5);
    log += "c";
    co_await NextFixedStep();
    log += "d";
    co_await EndOfFrame();
    log += "e";
    auto is_ready = [&ready] { return ready; };
    bool in_time = co_await Until(is_ready, 0.1);
    log += in_time ? "f" : "F";
    in_time = co_await Until(is_ready);
    log += in_time ? "g" : "G";
    in_time = co_await Until(is_ready); // holds at once
    log += "h";
}

TEST_F(Tasks, EachWaitEndsInItsStep)
{
    bool ready = false;
    double dt = 1 / 72.0;
    auto task = StartTask(host, EachWait(log, ready));
    EXPECT_EQ(log, "a");
    Frame::Step(dt);
    EXPECT_EQ(log, "ab");
    // Half a second is 36 frames at 72 a second. These 35 must not be enough; the next one is.
    for (int i = 0; i < 35; i++)
        Frame::Step(dt);
    EXPECT_EQ(log, "ab");
    Frame::Step(dt); // half a second later
    EXPECT_EQ(log, "abc");
    Frame::Step(dt);
    // The fixed step and the end of the frame lie in the same frame, so two letters arrive
    // together.
    EXPECT_EQ(log, "abcde");
    Frame::Step(0.05);
    EXPECT_EQ(log, "abcde");
    // The limit of 0.1 s is reached with the second half; the wait without a limit then keeps the
    // task running.
    Frame::Step(0.05);
    EXPECT_EQ(log, "abcdeF");
    EXPECT_TRUE(task.Running());
    ready = true;
    Frame::Step(dt);
    // The last wait finds its condition true and doesn't suspend, so the task runs to its end
    // within this frame.
    EXPECT_EQ(log, "abcdeFgh~");
    EXPECT_FALSE(task.Running());
    StopTask(task);
}

TEST_F(Tasks, EndWithTheirHostInEveryWait)
{
    bool ready = false;
    // Zero to five frames of half a second stop the task at successive waits, from the first
    // NextFrame to the endless Until. It can't finish, because ready stays false.
    for (int frames = 0; frames < 6; frames++)
        for (bool destroy : {false, true}) {
            log.clear();
            auto child = SceneObject::Create("child", object->transform);
            auto task = StartTask(child->Add<Actor>(), EachWait(log, ready));
            for (int i = 0; i < frames; i++)
                Frame::Step(0.5);
            ASSERT_TRUE(task.Running());
            // Either the task's own object is destroyed or its parent is switched off; both must
            // end the task and its locals at once.
            destroy ? DestroyNow(child) : object->SetActive(false);
            EXPECT_FALSE(task.Running());
            EXPECT_EQ(log.back(), '~');
            object->SetActive(true); // it ended for good
            std::string before = log;
            Frame::Step(1);
            EXPECT_EQ(log, before);
            DestroyNow(child);
        }
}

Task Fails(std::string& log, int frames)
{
    Local local{log};
    for (int i = 0; i < frames; i++)
        co_await NextFrame();
    throw std::runtime_error("failed after " + std::to_string(frames));
}
Task Outer(std::string& log)
{
    // Held across the wait, so it must live in the task and not on a stack that has gone.
    std::string text = "caught ";
    try {
        co_await Fails(log, 2);
    } catch (const std::exception& error) {
        log += text + error.what();
    }
    for (int i = 0; i < 100'000; i++) { // parts that end at once don't pile up
        co_await Fails(log, 0);
    }
}

TEST_F(Tasks, PartsHandTheirFailuresOn)
{
    std::vector<std::string> lines;
    auto token = Log::Listen([&](const LogLine& line) { lines.push_back(line.text); });
    StartTask(host, Outer(log));
    Frame::Step(0);
    Frame::Step(0);
    // The inner local ends before the outer handler writes. The second "~" belongs to the failure
    // that nobody catches, which ends the outer task and goes to the log as one line.
    EXPECT_EQ(log, "~caught failed after 2~");
    EXPECT_EQ(lines, std::vector<std::string>{"runtime_error: failed after 0"});
    auto ended = StartTask(host, Fails(log, 0)); // ends in its first stretch
    EXPECT_FALSE(ended.Running());
    // The listener refers to the local list, so it must go before the test returns.
    Log::Unlisten(token);
}

Task Quick(int& count)
{
    count++;
    co_return;
}
Task Many(int& count)
{
    for (int i = 0; i < 100'000; i++)
        co_await Quick(count);
}
Task EndsItsHost(Ref<SceneObject> host, std::string& log)
{
    Local local{log};
    std::string owned(100, 'x');
    co_await NextFrame();
    DestroyNow(host);
    // The host is gone, but the running stretch goes on, and its locals must still be readable.
    log += owned.substr(0, 1);
}
Task StopsItself(TaskHandle& self, std::string& log)
{
    Local local{log};
    // The handle is assigned when StartTask returns, so the task waits one frame before using it.
    co_await NextFrame();
    StopTask(self);
    // Stopping takes effect at the next wait: this letter is still written, the one after the wait
    // is not.
    log += "x";
    co_await NextFrame();
    log += "never";
}

TEST_F(Tasks, MayEndTheirHostOrThemselves)
{
    int count = 0;
    StartTask(host, Many(count)); // the stack doesn't grow
    EXPECT_EQ(count, 100'000);
    auto other = SceneObject::Create("other");
    StartTask(other->Add<Actor>(), EndsItsHost(other, log));
    Frame::Step(0);
    EXPECT_EQ(log, "x~");
    TaskHandle self;
    self = StartTask(host, StopsItself(self, log));
    Frame::Step(0);
    EXPECT_EQ(log, "x~x~");
    object->SetActive(false);
    // A host that is switched off starts nothing, not even the first stretch, so the count stays.
    EXPECT_FALSE(StartTask(host, Quick(count)).Running());
    EXPECT_EQ(count, 100'000);
}

} // namespace frames
