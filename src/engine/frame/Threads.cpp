#include "engine/frame/Threads.h"

#include "engine/frame/Frame.h"
#include "engine/frame/Log.h"

namespace engine {

void Threads::Start(std::string name, std::function<void()> body, std::function<void()> over)
{
    JoinEnded();
    // Takes its place in the list before it runs: when memory is short, nobody could join it later.
    std::list<std::shared_ptr<One>> started{std::make_shared<One>()};
    One& one = *started.front();
    one.name = name;
    std::lock_guard guard(lock);
    one.thread = StartThread(
        std::move(name), [&one, body = std::move(body), over = std::move(over)]() mutable {
            Guarded(body);
            body = nullptr; // what it owns goes before the thread counts as ended
            one.ended = true;
            if (over)
                over();
        });
    all.splice(all.end(), started);
}

bool Threads::JoinEnded()
{
    std::list<std::shared_ptr<One>> ended;
    std::unique_lock guard(lock);
    for (auto at = all.begin(); at != all.end();) {
        auto next = std::next(at);
        if ((*at)->ended)
            ended.splice(ended.end(), all, at);
        at = next;
    }
    bool none_left = all.empty();
    guard.unlock();
    for (auto& one : ended)
        one->thread.join();
    return none_left;
}

void Threads::JoinAll()
{
    std::unique_lock guard(lock);
    auto last = std::exchange(all, {});
    guard.unlock(); // their last steps may start others
    for (auto& one : last)
        one->thread.join();
}

std::vector<std::string> Threads::Running() const
{
    std::vector<std::string> names;
    std::lock_guard guard(lock);
    for (const auto& one : all)
        if (!one->ended)
            names.push_back(one->name);
    return names;
}

} // namespace engine
