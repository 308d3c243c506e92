// The program's time, driven or running, and the threads that wait for it.

#include <list>

#include <poll.h>
#include <pthread.h>

#include "engine/frame/Drive.h"
#include "engine/frame/Frame.h"

namespace engine {

namespace {

using Steady = std::chrono::steady_clock;
using Seconds = std::chrono::duration<double>;

// A driven clock can move between a waiting thread's look at it and its sleep. It then notices only
// after this time, which doesn't change what happens, only when.
constexpr Seconds SLICE{0.01};
// A new thread counts as busy until it shows what it is: holds a Busy, or waits through the clock
// or for a peer. One that does none of it counts for this long after it has begun.
constexpr Seconds STARTING{2};

struct Waiter {
    double until;
    std::condition_variable_any* change;
    int busy;              // how many of its thread's Busy objects don't count meanwhile
    uint64_t answered = 0; // the last question to which its condition said no
    bool due = false;      // time is up, so they count again
};

struct Time {
    std::mutex lock; // taken after the locks of those who wait, never before
    std::condition_variable news;
    std::list<Waiter*> waiters;
    std::list<Steady::time_point> starting;
    std::vector<pollfd> sockets; // at which threads wait for a peer's next words
    int busy = 0;
    uint64_t question = 0, activity = 0;

    std::atomic<double> driven = 0; // the time, or where it stood when it began to run
    std::atomic<bool> runs = false;
    Steady::time_point run_since;
    std::atomic<int64_t> date_offset; // of system time in nanoseconds, at time 0
    std::atomic<bool> date_given = false;
    double settle = 0; // these two for the main thread alone
    bool unsettled = false;

    Time() { SetDateAt(std::chrono::system_clock::now(), 0); }
    void SetDateAt(std::chrono::system_clock::time_point date, double now)
    {
        using namespace std::chrono;
        date_offset =
            duration_cast<nanoseconds>(date.time_since_epoch()).count() - int64_t(now * 1e9);
    }
};
Time& TheTime()
{
    static auto* time = new Time; // threads may wait until the very end
    return *time;
}

thread_local int busy_here = 0;
thread_local std::list<Steady::time_point>::iterator* starting_here = nullptr;

void Started(Time& time) // under its lock
{
    if (starting_here) {
        time.starting.erase(*starting_here);
        starting_here = nullptr;
        time.activity++;
        time.news.notify_all();
    }
}

class Waiting { // while it lives, the thread stands in the list and doesn't count as busy
public:
    Waiting(std::condition_variable_any& change, double until) : me{until, &change, busy_here}
    {
        std::lock_guard guard(time.lock);
        time.waiters.push_back(&me);
        time.busy -= me.busy;
        Started(time);
        time.news.notify_all();
    }
    ~Waiting()
    {
        std::lock_guard guard(time.lock);
        time.waiters.remove(&me);
        if (!me.due)
            time.busy += me.busy;
        time.activity++;
        time.news.notify_all();
    }
    uint64_t Question() const
    {
        std::lock_guard guard(time.lock);
        return time.question;
    }
    void Answer(uint64_t question)
    {
        std::lock_guard guard(time.lock);
        me.answered = question;
        time.news.notify_all();
    }

private:
    Time& time = TheTime();
    Waiter me;
};

// The main thread waits by real time, since no frame runs meanwhile.
bool WaitReal(std::condition_variable_any& change, std::unique_lock<std::mutex>& lock,
              double seconds, const std::function<bool()>& done)
{
    auto until = Steady::now() + Seconds(std::min(seconds, 1e8));
    while (!done()) {
        if (Steady::now() >= until)
            return false;
        change.wait_until(lock, std::chrono::time_point_cast<Steady::duration>(until));
    }
    return true;
}

} // namespace

double Clock::Now()
{
    auto& time = TheTime();
    return time.runs ? time.driven + Seconds(Steady::now() - time.run_since).count()
                     : time.driven.load();
}
std::chrono::system_clock::time_point Clock::Date()
{
    using namespace std::chrono;
    auto& time = TheTime();
    // The time stands still while the device sleeps, the date doesn't.
    if (time.runs && !time.date_given)
        return system_clock::now();
    auto since = nanoseconds(time.date_offset + int64_t(Now() * 1e9));
    return system_clock::time_point(duration_cast<system_clock::duration>(since));
}
void Clock::Sleep(double seconds)
{
    std::mutex mine;
    std::unique_lock lock(mine);
    std::condition_variable_any never;
    Wait(never, lock, seconds, [] { return false; });
}
bool Clock::Wait(std::condition_variable_any& change, std::unique_lock<std::mutex>& lock,
                 double seconds, const std::function<bool()>& done)
{
    if (inner::OnMainThread())
        return WaitReal(change, lock, seconds, done);
    if (done())
        return true;
    double until = Now() + seconds;
    Waiting waiting(change, until);
    for (;;) {
        uint64_t question = waiting.Question();
        bool over =
            Now() >= until; // before the last look, so that a change at the last moment counts
        if (done())
            return true;
        if (over)
            return false;
        waiting.Answer(question);
        bool runs = TheTime().runs;
        change.wait_for(lock, runs ? std::min(Seconds(until - Now()), Seconds(0.5)) : SLICE);
    }
}

Busy::Busy()
{
    auto& time = TheTime();
    std::lock_guard guard(time.lock);
    Started(time);
    busy_here++;
    time.busy++;
    time.activity++;
}
Busy::~Busy()
{
    auto& time = TheTime();
    std::lock_guard guard(time.lock);
    busy_here--;
    time.busy--;
    time.news.notify_all();
}

inner::Away::Away(int socket) : busy(busy_here), socket(socket)
{
    auto& time = TheTime();
    std::lock_guard guard(time.lock);
    Started(time);
    time.busy -= busy;
    if (socket >= 0)
        time.sockets.push_back({socket, POLLIN, 0});
    time.news.notify_all();
}
inner::Away::~Away()
{
    auto& time = TheTime();
    std::lock_guard guard(time.lock);
    time.busy += busy;
    time.activity++;
    if (socket >= 0)
        time.sockets.erase(std::ranges::find(time.sockets, socket, &pollfd::fd));
}

std::thread StartThread(std::string name, std::function<void()> body)
{
    auto& time = TheTime();
    std::list<Steady::time_point>::iterator entry;
    {
        std::lock_guard guard(time.lock);
        entry = time.starting.insert(time.starting.end(), Steady::time_point::max());
        time.activity++;
    }
    auto run = [name = std::move(name), body = std::move(body), entry]() mutable {
        pthread_setname_np(pthread_self(), name.substr(0, 15).c_str());
        auto& time = TheTime();
        {
            std::lock_guard guard(time.lock);
            *entry = Steady::now();
        }
        starting_here = &entry;
        Guarded(body);
        body = nullptr; // what it owns ends here, while the thread still counts
        std::lock_guard guard(time.lock);
        Started(time);
    };
    try {
        return std::thread(std::move(run));
    } catch (...) { // the system has no more threads
        std::lock_guard guard(time.lock);
        time.starting.erase(entry);
        throw;
    }
}

namespace inner {

void RunClock()
{
    auto& time = TheTime();
    std::lock_guard guard(time.lock);
    if (time.runs)
        return;
    time.run_since = Steady::now();
    time.runs = true;
    for (Waiter* waiter : time.waiters)
        waiter->change->notify_all();
}
bool ClockRuns()
{
    return TheTime().runs;
}
void AdvanceClock(double seconds)
{
    auto& time = TheTime();
    std::lock_guard guard(time.lock);
    if (time.runs)
        return;
    double now = time.driven = time.driven + seconds;
    for (Waiter* waiter : time.waiters)
        if (!waiter->due && waiter->until <= now) {
            waiter->due = true;
            time.busy += waiter->busy;
            time.activity++;
            waiter->change->notify_all();
        }
}
void SetDate(std::chrono::system_clock::time_point date)
{
    TheTime().SetDateAt(date, Clock::Now());
    TheTime().date_given = true;
}

bool WaitUntilIdle(double seconds)
{
    auto& time = TheTime();
    auto until = Steady::now() + Seconds(seconds);
    std::unique_lock lock(time.lock);
    uint64_t question = 0, activity = 0;
    for (;;) {
        auto now = Steady::now();
        bool busy = time.busy > 0 || poll(time.sockets.data(), time.sockets.size(), 0) > 0;
        for (auto started : time.starting)
            busy = busy || now < started || now - started < STARTING;
        // Whoever waits for work is asked whether some has come. If anyone did anything since the
        // question, that may have been to give work to another, so all are asked again.
        if (!busy && (question == 0 || activity != time.activity)) {
            question = ++time.question;
            activity = time.activity;
            for (Waiter* waiter : time.waiters)
                waiter->change->notify_all();
        }
        bool answered = !busy;
        for (Waiter* waiter : time.waiters)
            answered = answered && waiter->answered >= question;
        if (answered)
            return true;
        if (now >= until)
            return false;
        if (!busy)
            for (Waiter* waiter : time.waiters)
                if (waiter->answered < question)
                    waiter->change->notify_all();
        time.news.wait_for(lock, std::chrono::milliseconds(1));
    }
}
void SettleFrames(double seconds)
{
    TheTime().settle = seconds;
}
void Settle()
{
    auto& time = TheTime();
    if (time.settle > 0 && !WaitUntilIdle(time.settle))
        time.unsettled = true;
}
bool TakeUnsettled()
{
    return std::exchange(TheTime().unsettled, false);
}

} // namespace inner
} // namespace engine
