#pragma once
// A value that the first reader works out and all keep. Readers may come at the same time: they
// find the same, and one of the results stays. Forget it only where nobody reads, under the write
// lock.

#include <atomic>
#include <memory>

template <class T>
class Lazy {
public:
    Lazy() = default;
    Lazy(const Lazy&) = delete;
    ~Lazy() { Forget(); }

    template <class F>
    const T& Get(F&& compute) const
    {
        if (const T* known = value.load(std::memory_order_acquire))
            return *known;
        auto made = std::make_unique<const T>(compute());
        const T* first = nullptr;
        if (value.compare_exchange_strong(first, made.get(), std::memory_order_acq_rel))
            return *made.release();
        return *first;
    }
    void Forget() { delete value.exchange(nullptr); }

private:
    mutable std::atomic<const T*> value = nullptr;
};
