#include "core/BkgndThread.h"

#include <condition_variable>
#include <deque>

#include "core/FreeInBackground.h"
#include "core/RunState.h"
#include "core/SceneLoader.h"
#include "engine/frame/Frame.h"
#include "engine/frame/Log.h"
#include "engine/frame/Threads.h"

using namespace engine;

struct BkgndThread::Handle::State {
    std::atomic<bool> running = true;
};

struct BkgndThread::Dispatcher::State {
    std::function<void()> pending; // empty: not queued
};

namespace {

constexpr double FOREVER = 1e9;

// Never destroyed: threads may end at any time.
struct Background {
    Threads started;

    std::mutex lock; // guards all that follows
    std::condition_variable_any changed;
    bool ending = false;

    // Dispatchers with a waiting job, in the order in which they were first scheduled.
    std::deque<std::shared_ptr<BkgndThread::Dispatcher::State>> requestQueue;
    bool has_worker = false;
};

Background& All()
{
    static Background& all = *new Background;
    return all;
}

} // namespace

bool BkgndThread::Handle::Running() const
{
    return state && state->running;
}

void BkgndThread::Handle::Join() const
{
    if (!state)
        return;
    std::unique_lock hold(All().lock);
    auto ended = [this] { return !state->running; };
    while (!ended())
        Clock::Wait(All().changed, hold, FOREVER, ended);
}

BkgndThread::Handle BkgndThread::Start(std::string name, std::function<void()> body)
{
    auto state = std::make_shared<Handle::State>();
    auto run = [state, body = std::move(body)]() mutable {
        Busy busy;
        Guarded(body);
        body = nullptr; // what it owned goes before the thread counts as ended
        {
            std::lock_guard hold(All().lock);
            state->running = false;
        }
        All().changed.notify_all();
    };
    All().started.Start(std::move(name), std::move(run), [] {
        if (Ending())
            SceneLoader::OneShotEvent([] {}); // wakes EndAll
    });
    return Handle(state);
}

BkgndThread::Handle BkgndThread::StartRepeatedly(std::string name, std::function<bool()> step)
{
    return Start(std::move(name), [step = std::move(step)] {
        constexpr double FIRST_DELAY = 0.1, LONGER = 0.01;
        double delay = FIRST_DELAY;
        bool go_on = true;
        while (go_on && !Ending()) {
            if (Guarded([&] { go_on = step(); })) {
                delay = FIRST_DELAY;
            } else {
                Pause(delay);
                delay += LONGER;
            }
        }
    });
}

bool BkgndThread::Pause(double seconds)
{
    std::unique_lock hold(All().lock);
    return !Clock::Wait(All().changed, hold, seconds, [] { return All().ending; });
}

bool BkgndThread::Ending()
{
    std::lock_guard hold(All().lock);
    return All().ending;
}

void BkgndThread::EndAll()
{
    constexpr double PATIENCE = 5; // real seconds until the log names who holds the end up
    std::unique_lock hold(All().lock);
    All().ending = true;
    hold.unlock();
    All().changed.notify_all();
    while (!All().started.JoinEnded())
        if (!SceneLoader::WaitForAndRunOneShotEvents(PATIENCE))
            for (const auto& name : All().started.Running())
                Log::Warning("The end of the program waits for the thread " + name);
    hold.lock();
    auto never_run = std::exchange(All().requestQueue, {});
    All().has_worker = false;
    All().ending = false;
    hold.unlock(); // before the jobs that nobody ran go
    for (const auto& dispatcher : never_run)
        dispatcher->pending = nullptr; // a dispatcher that lives on may schedule again
}

// ── The shared worker ──

namespace {

bool RunNextJob()
{
    std::function<void()> job;
    {
        std::unique_lock hold(All().lock);
        auto ready = [] { return All().ending || !All().requestQueue.empty(); };
        while (!ready())
            Clock::Wait(All().changed, hold, FOREVER, ready);
        if (All().ending)
            return false;
        job.swap(All().requestQueue.front()->pending);
        All().requestQueue.pop_front();
    }
    job();
    return true;
}

} // namespace

BkgndThread::Dispatcher::Dispatcher() : state(std::make_shared<State>()) {}

std::function<void()> BkgndThread::Dispatcher::Schedule(std::function<void()> job)
{
    bool start_worker = false;
    {
        std::lock_guard hold(All().lock);
        job.swap(state->pending);
        if (job)
            return job; // keeps its place
        All().requestQueue.push_back(state);
        start_worker = !std::exchange(All().has_worker, true);
    }
    if (start_worker)
        StartRepeatedly("dispatcher", RunNextJob);
    All().changed.notify_all();
    return job;
}

void FreeInBackground(std::shared_ptr<const void> last_owner)
{
    {
        std::lock_guard hold(All().lock);
        if (!All().has_worker || All().ending)
            return; // here and now
    }
    BkgndThread::Dispatcher().Schedule([last_owner = std::move(last_owner)] {});
}
