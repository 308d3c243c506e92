#include "core/InMainThread.h"

#include <condition_variable>
#include <exception>
#include <memory>
#include <mutex>
#include <stdexcept>
#include <utility>

#include "core/SceneLoader.h"
#include "engine/frame/Frame.h"

void RunInMainThread(std::function<void()> step)
{
    struct Answer {
        std::mutex lock;
        std::condition_variable_any came;
        bool is_there = false;
        std::exception_ptr failure =
            std::make_exception_ptr(std::runtime_error("the program has ended"));
    };
    const auto answer = std::make_shared<Answer>();
    // Goes with the posted action, whether it has run or not, and when that holds no failure more.
    std::shared_ptr<void> last(nullptr, [answer](void*) {
        {
            std::lock_guard hold(answer->lock);
            answer->is_there = true;
        }
        answer->came.notify_all();
    });
    SceneLoader::OneShotEvent([answer, last = std::move(last), step = std::move(step)] {
        answer->failure = nullptr;
        try {
            step();
        } catch (...) {
            answer->failure = std::current_exception();
        }
    });
    constexpr double FOREVER = 1e9;
    std::unique_lock hold(answer->lock);
    auto is_there = [&] { return answer->is_there; };
    while (!is_there())
        engine::Clock::Wait(answer->came, hold, FOREVER, is_there);
    if (auto failure = std::exchange(answer->failure, nullptr)) // now this thread alone holds it
        std::rethrow_exception(failure);
}
