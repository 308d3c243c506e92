#pragma once
// Work spread over frames: resumable tasks are coroutines that return Task.
//
// `co_await` stands alone: at the start of a statement or right after "=".

#include <coroutine>
#include <cstdint>
#include <exception>
#include <functional>
#include <utility>

#include "engine/scene/Object.h"

namespace engine {

class Awaitable;

class Task { // a coroutine that hasn't started; co_await runs it as a part of another
public:
    struct promise_type {
        Task get_return_object() { return Task(Handle::from_promise(*this)); }
        std::suspend_always initial_suspend() noexcept { return {}; }
        struct Final {
            bool await_ready() noexcept { return false; }
            void await_suspend(std::coroutine_handle<promise_type> ended) noexcept;
            void await_resume() noexcept {}
        };
        Final final_suspend() noexcept { return {}; }
        void return_void() {}
        void unhandled_exception() { failure = std::current_exception(); }
        std::coroutine_handle<> caller; // goes on when this one ends; none: nobody waits
        std::exception_ptr failure;
    };
    using Handle = std::coroutine_handle<promise_type>;

    Task(Task&& other) noexcept : handle(std::exchange(other.handle, {})) {}
    Task& operator=(Task&& other) noexcept
    {
        std::swap(handle, other.handle);
        return *this;
    }
    ~Task()
    {
        if (handle)
            handle.destroy();
    }

    bool await_ready() const { return false; }
    void await_suspend(std::coroutine_handle<> caller);
    void await_resume() const
    {
        if (handle.promise().failure)
            std::rethrow_exception(handle.promise().failure);
    }

private:
    friend struct TaskRun;
    explicit Task(Handle started) : handle(started) {}
    Handle handle;
};
struct TaskHandle {
    uint64_t id = 0;
    bool Running() const;
};
// Runs up to the first wait before it returns. On an inactive host it logs an error and runs
// nothing.
TaskHandle StartTask(Ref<Component> host, Task task);
void StopTask(TaskHandle task); // destroys the task's locals; harmless when it has ended

// What a task waits for: a step of the frame in which `done` holds. Gives false when time is up.
class Awaitable {
public:
    enum class At { Frame, FixedStep, EndOfFrame };
    // ask_at_once: goes on without a wait when `done` holds already. No `done`: the next such step.
    Awaitable(At at, std::function<bool()> done, double at_most, bool ask_at_once);
    bool await_ready();
    void await_suspend(std::coroutine_handle<> waiting);
    bool await_resume() const;

private:
    friend struct TaskRun;
    bool Ask(); // true: the task goes on
    At at;
    std::function<bool()> done;
    double until;
    bool ask_at_once;
    int since; // this frame
    bool in_time = true;
    std::exception_ptr failure; // of `done`
};
Awaitable NextFrame();
Awaitable Seconds(double s); // step 3: the next frame; the first one at or after that time
// asked at once, then in step 3; gives false when time is up
Awaitable Until(std::function<bool()> done, double at_most = 1e9);
Awaitable NextFixedStep();
Awaitable EndOfFrame(); // step 2; step 8
// co_await also takes another Task and a Transfer (platform)

} // namespace engine
