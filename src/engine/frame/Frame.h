#pragma once
// The frame loop and its clocks. Every time and every wait of the program goes through here.
//
// Until `Frame::Run` is called, time stands still between frames: `Frame::Step` alone moves it.

#include <chrono>
#include <condition_variable>
#include <functional>
#include <mutex>
#include <string>
#include <thread>

#include "engine/frame/Event.h"

namespace engine {

struct Frame {
    static constexpr float FIXED_STEP = 1.0f / 72;
    static void Step(double seconds); // one whole frame; the clocks move on by `seconds`
    static void Run();                // at the display's pace until Quit
    static void Quit();               // after this frame; then on_quit
    static bool Running();            // any thread; false: the program ends
    // Set by a headset: waits for its next picture, and gives the seconds by which the clock then
    // moves on. Run asks it before each frame, in place of waiting itself.
    static std::function<double()> pace;
    static int Number();
    static float Delta();                  // Delta in step 2 is FIXED_STEP
    static Event<> before_render;          // step 5, in order of subscription
    static Event<bool> on_pause, on_focus; // true: paused; true: has the focus
    static Event<> on_quit;                // main thread may block here for the last save
};
struct Clock { // every time and every wait of the program, so that tests can drive them
    static double FrameTime(); // seconds since the start, latched in step 1
    static double Now();       // any thread, not latched
    static std::chrono::system_clock::time_point Date(); // any thread
    static void Sleep(double seconds);                   // background threads
    // Returns when `done` holds, asked under the lock: at once, when `change` is notified, and when
    // time is up. false: time is up.
    static bool Wait(std::condition_variable_any& change, std::unique_lock<std::mutex>& lock,
                     double seconds, const std::function<bool()>& done);
};
// A background thread holds one while it has work to do. While the thread sleeps or waits through
// Clock, it doesn't count. So a thread that serves a queue holds one from its start to its end.
class Busy {
public:
    Busy();
    ~Busy();
    Busy(const Busy&) = delete;
    Busy& operator=(const Busy&) = delete;
};
std::thread StartThread(std::string name, std::function<void()> body); // logs what the body throws

} // namespace engine
