/*
 * Runs the program's frames and keeps their number, time and end in one shared State. Run measures
 * real time, or asks pace, and hands the seconds to Step, which moves the clock and then goes
 * through the phases in a fixed order. A request to quit takes effect only after the last phase,
 * through EndProgram. FreeAll is a separate step that ends the objects before the closing hooks
 * run.
 */
#include "engine/frame/Frame.h"

#include <cmath>

#include "engine/frame/Drive.h"
#include "engine/frame/Steps.h"
#include "engine/frame/TaskRun.h"
#include "engine/platform/Preferences.h"
#include "engine/scene/Life.h"

namespace engine {

namespace {

constexpr int MOST_FIXED_STEPS = 5;

struct State {
    std::atomic<int> number = 0; // read by any thread
    std::atomic<double> time = 0;
    double unstepped = 0; // time that no fixed step has covered yet
    float delta = 0;
    std::atomic<bool> quit_asked = false; // by a signal handler, too
    bool display_waited = false;
    bool inside = false;
    std::atomic<bool> ended = false; // read by any thread
};
State state;

void RunFixedSteps(double seconds)
{
    // In double and with some tolerance, so that frames of 1/72 s have exactly one each.
    state.unstepped += seconds;
    // At 1/60 s a frame covers 1.2 steps, so four frames run one step and the fifth runs two. The
    // upper bound keeps the conversion to int in range.
    int steps = int(std::min(std::floor(state.unstepped * 72 + 1e-3), 1e6));
    // The tolerance can take slightly more time than there was, hence the floor at 0.
    state.unstepped = std::max(state.unstepped - steps / 72.0, 0.0);
    // After half a second 36 steps would be due; 5 run and the rest is dropped, so slow frames
    // don't pile up ever more work.
    if (steps > MOST_FIXED_STEPS) {
        steps = MOST_FIXED_STEPS;
        state.unstepped = 0;
    }
    state.delta = Frame::FIXED_STEP;
    for (int i = 0; i < steps; i++) {
        inner::Life::RunFixed();
        RunHooks(Hook::Physics);
        inner::RunTasks(Awaitable::At::FixedStep);
    }
}

} // namespace

Event<> Frame::before_render;
Event<bool> Frame::on_pause, Frame::on_focus;
Event<> Frame::on_quit;
std::function<double()> Frame::pace;

void Frame::Step(double seconds)
{
    inner::RequireMainThread("Frame::Step");
    if (state.inside)
        throw std::logic_error("a frame can't run inside another");
    if (state.ended)
        throw std::logic_error("no frame runs after the end of the program");
    struct Inside {
        // Tied to a scope, so an exception out of a phase doesn't block later frames.
        Inside() { state.inside = true; }
        ~Inside() { state.inside = false; }
    } inside;

    // 1 Begin
    inner::AdvanceClock(seconds);
    // Comes after the clock has moved, so background work that the new time has woken can finish
    // before the frame looks at it.
    inner::Settle();
    state.number++;
    state.time = state.time + seconds;
    state.delta = float(seconds);
    RunHooks(Hook::Begin);
    Guarded(inner::LoadPending);
    inner::Life::StartWaiting();
    // 2 Fixed
    RunFixedSteps(seconds);
    // The fixed steps have put their own length here.
    state.delta = float(seconds);
    // 3 Frame
    inner::Life::RunFrame();
    inner::RunTasks(Awaitable::At::Frame);
    // 4 Late
    inner::Life::RunLate();
    // 5 Hands
    RunHooks(Hook::Poses);
    before_render();
    // 6 Clear
    inner::Life::DestroyMarked();
    // 7 Cameras
    RunHooks(Hook::Cameras);
    // 8 End
    inner::RunTasks(Awaitable::At::EndOfFrame);
    // Catches what was marked since the first pass, so it doesn't last into the next frame.
    inner::Life::DestroyMarked();
    RunHooks(Hook::End);

    if (state.quit_asked)
        inner::EndProgram();
}
void Frame::Run()
{
    inner::RunClock();
    double last = Clock::Now();
    while (!state.ended) {
        if (pace) {
            Step(pace());
            // Kept current so that, once pace is taken away, the first measured frame doesn't span
            // all the paced ones.
            last = Clock::Now();
            continue;
        }
        double now = Clock::Now();
        Step(now - std::exchange(last, now));
        if (std::exchange(state.display_waited, false))
            continue;
        // A frame that took 5 ms sleeps for about 8.9. If the display has already made it wait,
        // this is skipped.
        double left = 1 / 72.0 - (Clock::Now() - now);
        if (left > 0 && !state.ended)
            Clock::Sleep(left);
    }
}
void DisplayWaited()
{
    state.display_waited = true;
}
void Frame::Quit()
{
    state.quit_asked = true;
}
bool Frame::Running()
{
    return !state.ended;
}
int Frame::Number()
{
    return state.number;
}
float Frame::Delta()
{
    return state.delta;
}
double Clock::FrameTime()
{
    return state.time;
}

namespace inner {

void EndProgram()
{
    // Set before the handlers run, so they see Running() as false, and a second call does nothing.
    if (state.ended.exchange(true))
        return;
    Frame::on_quit();
    // After the handlers, so that preferences they change are saved too.
    Guarded(Preferences::Save);
}
void Restart()
{
    state.ended = state.quit_asked = false;
}
void FreeAll()
{
    Life::DestroyAll();
    RunHooks(Hook::Threads);
    RunHooks(Hook::Shutdown);
}

} // namespace inner
} // namespace engine
