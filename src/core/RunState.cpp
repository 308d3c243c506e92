#include "core/RunState.h"

#include <mutex>
#include <vector>

namespace {

struct Register {
    std::recursive_mutex lock;
    std::vector<std::function<void()>> take_downs; // in the order in which the states were made
};

Register& All()
{
    static Register& all = *new Register; // never destroyed: static objects may outlive it
    return all;
}

} // namespace

void run_state::Make(const std::function<void()>& make)
{
    std::lock_guard hold(All().lock);
    make();
}

void run_state::AtEnd(std::function<void()> take_down)
{
    All().take_downs.push_back(std::move(take_down));
}

void run_state::TakeDownAll()
{
    for (;;) { // a state that goes may make another one
        std::function<void()> take_down;
        {
            std::lock_guard hold(All().lock);
            if (All().take_downs.empty())
                return;
            take_down = std::move(All().take_downs.back());
            All().take_downs.pop_back();
        }
        take_down(); // without the lock: it may wait for a thread that needs it
    }
}
