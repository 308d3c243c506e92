#pragma once
// How the start-up code, the stage and tests drive the clock, the frames and the end.

#include <chrono>

namespace engine::inner {

// Time runs by itself from now on, starting at what the clock shows. Before that it is driven.
void RunClock();
bool ClockRuns();
void AdvanceClock(double seconds); // driven: moves the time and wakes all whose waits are over
void SetDate(std::chrono::system_clock::time_point date); // what Clock::Date shows now
// Waits in real time until no background thread has work left. false: some still had after that
// time.
bool WaitUntilIdle(double seconds);
// From now on every frame waits like this after its clock has moved. 0: it doesn't.
void SettleFrames(double seconds);
void Settle();        // does so
bool TakeUnsettled(); // whether it has waited in vain since the last call

// While it lives, its thread waits for something outside the program, a peer or a server, and its
// Busy doesn't count. What lies in that socket unread does.
class Away {
public:
    explicit Away(int socket = -1);
    ~Away();
    Away(const Away&) = delete;
    Away& operator=(const Away&) = delete;

private:
    int busy, socket;
};
void EndProgram(); // runs on_quit, once; no frame follows
void Restart();    // tests: frames run again
void FreeAll();    // last: every object ends, then contexts and devices close

} // namespace engine::inner
