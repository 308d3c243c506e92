#pragma once
// Work spread over frames: resumable tasks are coroutines that return Task.

#include <coroutine>
#include <cstdint>
#include <functional>

#include "engine/scene/Object.h"

namespace engine {

class Task;
class Awaitable;
struct TaskHandle {
    uint64_t id = 0;
    bool Running() const;
};
TaskHandle StartTask(Ref<Component> host, Task task); // runs up to the first wait before it returns
void StopTask(TaskHandle task); // destroys the task's locals; harmless when it has ended
Awaitable NextFrame();
Awaitable Seconds(double s); // step 3: the next frame; the first one at or after that time
Awaitable Until(std::function<bool()> done,
                double at_most = 1e9); // asked at once, then in step 3; gives false when time is up
Awaitable NextFixedStep();
Awaitable EndOfFrame(); // step 2; step 8
// co_await also takes another Task and a Transfer (platform)

} // namespace engine
