#pragma once
// Inside the engine: where the frame lets tasks go on.

#include "engine/frame/Task.h"

namespace engine::inner {

void RunTasks(Awaitable::At at);

} // namespace engine::inner
