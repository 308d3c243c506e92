#pragma once
// The thread that looks for GPU memory: its context shares all things with the main one.

#include <functional>
#include <future>

namespace engine::gl {

// Main thread. `give_storage` runs over there, one after the other, with things that were made
// here: to those that another context has made, the library holds on. The result's `get` throws
// what it threw. Without such a thread it runs at once.
std::future<void> LookForMemory(std::function<void()> give_storage);

} // namespace engine::gl
