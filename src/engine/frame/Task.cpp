#include "engine/frame/Task.h"

#include <map>
#include <memory>

#include "engine/frame/Frame.h"
#include "engine/frame/TaskRun.h"
#include "engine/scene/Life.h"

namespace engine {

namespace {

// Frame times are sums, so a wait may end this much early.
constexpr double TOLERANCE = 1e-6;

// A started task. Tasks inside it take turns with it: whoever goes on next stands in `next`, so
// that however many follow each other, the stack doesn't grow.
struct Started {
    uint64_t id = 0;
    Ref<Component> host;
    Task task;
    std::coroutine_handle<> next, waiting;
    Awaitable* waits_for = nullptr;
    bool runs = false;    // somewhere on the stack
    bool stopped = false; // ends as soon as it waits
};
std::map<uint64_t, std::unique_ptr<Started>>& Tasks() // in the order of their start
{
    static auto* tasks = new std::map<uint64_t, std::unique_ptr<Started>>;
    return *tasks;
}
Started* current = nullptr;

Started* Find(uint64_t id)
{
    auto found = Tasks().find(id);
    return found == Tasks().end() ? nullptr : found->second.get();
}

} // namespace

struct TaskRun {
    static bool Done(const Started& one) { return one.task.handle.done(); }
    static std::coroutine_handle<> Begin(const Started& one) { return one.task.handle; }
    static std::exception_ptr Failure(const Started& one)
    {
        return one.task.handle.promise().failure;
    }

    static void Resume(Started& one)
    {
        Started* outer = std::exchange(current, &one);
        one.runs = true;
        while (one.next && !one.stopped)
            std::exchange(one.next, {}).resume();
        one.runs = false;
        current = outer;
        bool done = Done(one);
        if (done && Failure(one))
            Log::Exception(Failure(one));
        if (done || one.stopped)
            End(one.id);
    }
    static void End(uint64_t id)
    {
        auto ended = Tasks().extract(id); // first, since the locals may stop or start others
    }
    // Whether the task goes on in this step.
    static bool Over(Started& one)
    {
        Awaitable& wait = *one.waits_for;
        if (!wait.ask_at_once && wait.at == Awaitable::At::Frame && wait.since == Frame::Number())
            return false;
        one.runs = true; // a condition that stops its own task still stands in its locals
        bool over = wait.Ask();
        one.runs = false;
        return over;
    }
    static bool At(const Awaitable& wait, Awaitable::At at) { return wait.at == at; }
};

namespace inner {

void RunTasks(Awaitable::At at)
{
    std::vector<uint64_t> here; // who comes to wait meanwhile goes on the next time
    for (auto& [id, task] : Tasks())
        if (task->waits_for && TaskRun::At(*task->waits_for, at))
            here.push_back(id);
    for (uint64_t id : here) {
        Started* task = Find(id);
        if (!task || !task->waits_for || task->runs)
            continue;
        bool over = TaskRun::Over(*task);
        if (task->stopped) {
            TaskRun::End(id);
        } else if (over) {
            task->waits_for = nullptr;
            task->next = task->waiting;
            TaskRun::Resume(*task);
        }
    }
}
void StopTasksOf(Component& host)
{
    Life::Of(host).hosts_tasks = false;
    std::vector<uint64_t> hosted;
    for (auto& [id, task] : Tasks())
        if (task->host.Id() == host.Id())
            hosted.push_back(id);
    for (uint64_t id : hosted)
        StopTask({id});
}

} // namespace inner

void Task::promise_type::Final::await_suspend(std::coroutine_handle<promise_type> ended) noexcept
{
    current->next = ended.promise().caller;
}
void Task::await_suspend(std::coroutine_handle<> caller)
{
    handle.promise().caller = caller;
    current->next = handle;
}

bool TaskHandle::Running() const
{
    Started* task = Find(id);
    return task && !task->stopped;
}
TaskHandle StartTask(Ref<Component> host, Task task)
{
    inner::RequireMainThread("StartTask");
    auto& object = *host->object;
    if (!object.Active() || !inner::Life::IsLive(object)) {
        Log::Error("a task can't start on \"" + object.name + "\", which is inactive");
        return {};
    }
    static uint64_t last_id = 0;
    uint64_t id = ++last_id;
    inner::Life::Of(*host).hosts_tasks = true;
    auto started = std::make_unique<Started>(Started{id, host, std::move(task), {}, {}});
    Started& one = *started;
    Tasks().emplace(id, std::move(started));
    one.next = TaskRun::Begin(one);
    TaskRun::Resume(one);
    return {id};
}
void StopTask(TaskHandle task)
{
    inner::RequireMainThread("StopTask");
    Started* found = Find(task.id);
    if (!found)
        return;
    if (found->runs)
        found->stopped = true;
    else
        TaskRun::End(task.id);
}

Awaitable::Awaitable(At at, std::function<bool()> done, double at_most, bool ask_at_once)
    : at(at), done(std::move(done)), until(Clock::FrameTime() + at_most), ask_at_once(ask_at_once),
      since(Frame::Number())
{
}
bool Awaitable::Ask()
{
    try {
        if (!done || done())
            return true;
    } catch (...) {
        failure = std::current_exception(); // thrown again inside the task
        return true;
    }
    in_time = Clock::FrameTime() + TOLERANCE < until;
    return !in_time;
}
bool Awaitable::await_ready()
{
    return ask_at_once && Ask();
}
void Awaitable::await_suspend(std::coroutine_handle<> waiting)
{
    current->waiting = waiting;
    current->waits_for = this;
}
bool Awaitable::await_resume() const
{
    if (failure)
        std::rethrow_exception(failure);
    return in_time;
}

Awaitable NextFrame()
{
    return {Awaitable::At::Frame, nullptr, 1e9, false};
}
Awaitable Seconds(double s)
{
    double until = Clock::FrameTime() + s - TOLERANCE;
    return {Awaitable::At::Frame, [until] { return Clock::FrameTime() >= until; }, 1e9, false};
}
Awaitable Until(std::function<bool()> done, double at_most)
{
    return {Awaitable::At::Frame, std::move(done), at_most, true};
}
Awaitable NextFixedStep()
{
    return {Awaitable::At::FixedStep, nullptr, 1e9, false};
}
Awaitable EndOfFrame()
{
    return {Awaitable::At::EndOfFrame, nullptr, 1e9, false};
}

} // namespace engine
