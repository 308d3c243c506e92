#pragma once
// What the whole process shares: made at its first use, taken down by EndRun
// (EndRun.h), made anew after it.
// So static objects neither depend on an order of starting nor leak from one test into the next.
//
//     static RunState<SnapOptions> snap_options;
//     double SnapRadius() { return snap_options->radius; }

#include <atomic>
#include <functional>

namespace run_state {
// Runs `make` under the one lock of all run states; a state may use others while it is made.
void Make(const std::function<void()>& make);
void AtEnd(std::function<void()> take_down); // only within Make
void TakeDownAll();                          // the newest first
} // namespace run_state

template <class T>
class RunState {
public:
    constexpr RunState() = default;
    RunState(const RunState&) = delete;

    T& operator*() const { return *Get(); } // any thread
    T* operator->() const { return Get(); }
    bool Exists() const { return value.load() != nullptr; }

private:
    T* Get() const
    {
        if (T* made = value.load(std::memory_order_acquire))
            return made;
        run_state::Make([this] {
            if (value.load())
                return; // another thread was faster
            T* made = new T();
            value = made;
            run_state::AtEnd([this, made] {
                value = nullptr;
                delete made;
            });
        });
        return value.load();
    }

    mutable std::atomic<T*> value = nullptr;
};
