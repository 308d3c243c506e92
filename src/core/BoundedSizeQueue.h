#pragma once
// Carries measured items from one producer to a consumer that never waits. The producer waits
// instead: a fast network can't fill the memory with records that nobody has handled yet.

#include <algorithm>
#include <condition_variable>
#include <cstdint>
#include <deque>
#include <mutex>
#include <optional>
#include <utility>

#include "engine/frame/Frame.h"

// What the queue asks its items; a pointer to one will do.
class IBoundedSizeQueueMeasurable {
public:
    virtual ~IBoundedSizeQueueMeasurable() = default;
    virtual int64_t SizeEstimate() const = 0; // bytes
};

template <class T>
class BoundedSizeQueue {
public:
    explicit BoundedSizeQueue(int64_t limit) : limit(limit) {}

    // The producer. Takes the item at once, then waits while more than the limit is queued.
    // False: the queue is closed, and the item is gone.
    bool LockEnqueue(T item)
    {
        const int64_t size = Estimate(item);
        std::unique_lock hold(lock);
        if (closed)
            return false;
        queue.emplace_back(std::move(item), size);
        occupied += size;
        auto may_go_on = [this] { return closed || occupied <= limit; };
        while (!may_go_on())
            engine::Clock::Wait(signal, hold, FOREVER, may_go_on);
        return !closed;
    }

    // The consumer. The oldest item; none when there is none, or when the queue is closed.
    std::optional<T> LockNonBlockingDequeue()
    {
        std::unique_lock hold(lock);
        if (queue.empty())
            return std::nullopt;
        auto [item, size] = std::move(queue.front());
        queue.pop_front();
        const bool held_back = occupied > limit;
        occupied -= size;
        const bool wake = held_back && occupied <= limit;
        hold.unlock();
        if (wake)
            signal.notify_all();
        return std::optional<T>(std::move(item));
    }

    // How many items wait now.
    size_t Count()
    {
        std::lock_guard hold(lock);
        return queue.size();
    }

    // Any thread, for good: a waiting producer returns, and what is queued is freed.
    void Close()
    {
        std::deque<std::pair<T, int64_t>> dropped; // freed after the lock
        {
            std::lock_guard hold(lock);
            closed = true;
            occupied = 0;
            dropped.swap(queue);
        }
        signal.notify_all();
    }

private:
    static int64_t Estimate(const T& item)
    {
        if constexpr (requires { item->SizeEstimate(); })
            return std::max<int64_t>(0, item->SizeEstimate());
        else
            return std::max<int64_t>(0, item.SizeEstimate());
    }

    static constexpr double FOREVER = 1e9;

    std::mutex lock; // guards all that follows
    std::condition_variable_any signal;
    // Each item with the size it was counted with: its own estimate may change while it waits.
    std::deque<std::pair<T, int64_t>> queue;
    int64_t occupied = 0;
    const int64_t limit;
    bool closed = false;
};
