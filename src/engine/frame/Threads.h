#pragma once
// Threads that nobody holds on to. Each is joined once its work is over, at the latest by JoinAll.

#include <atomic>
#include <functional>
#include <future>
#include <list>
#include <memory>
#include <mutex>
#include <string>
#include <thread>
#include <vector>

namespace engine {

class Threads { // any thread
public:
    // `over` runs last on the new thread, which no longer counts as running then.
    void Start(std::string name, std::function<void()> body, std::function<void()> over = {});
    bool JoinEnded(); // false: others still run
    void JoinAll();   // waits for those that run now
    std::vector<std::string> Running() const;

private:
    struct One {
        std::string name;
        std::thread thread;
        std::atomic<bool> ended = false;
    };
    mutable std::mutex lock; // guards the list
    std::list<std::shared_ptr<One>> all;
};

// For system calls that can't be broken off: nobody waits for their thread, not even the end of the
// program. So the call touches only what it owns. What it throws comes with the answer.
template <class T>
std::future<T> CallUnattended(std::function<T()> call)
{
    std::packaged_task<T()> task(std::move(call));
    auto answer = task.get_future();
    std::thread(std::move(task)).detach();
    return answer;
}

} // namespace engine
