#pragma once
// Carries work from any number of threads to exactly one. The consumer may wait for the next item
// and takes the lock once a batch, not once an item.

#include <algorithm>
#include <atomic>
#include <condition_variable>
#include <mutex>
#include <optional>
#include <utility>
#include <vector>

#include "engine/frame/Frame.h"

template <class T>
class TwoEndedQueue {
public:
    // Any thread. False: the queue is closed, and the item is gone.
    bool Enqueue(T item)
    {
        {
            std::lock_guard hold(lock);
            if (closed)
                return false;
            in_list.push_back(std::move(item));
            if (in_list.size() > 1)
                return true; // the consumer has been woken for the first one
        }
        arrived.notify_one();
        return true;
    }

    // The consumer. Waits for the oldest item; none: the queue is closed.
    std::optional<T> BlockDequeue()
    {
        if (!Refill(true))
            return std::nullopt;
        std::optional<T> item(std::move(out_list.back()));
        out_list.pop_back();
        return item;
    }

    // The consumer. The oldest item, which stays in the queue; null when there is none yet, or when
    // the queue is closed. Never waits.
    T* TryPeek() { return Refill(false) ? &out_list.back() : nullptr; }

    // Any thread, for good: whoever waits returns, and nothing more is handed out. What is queued
    // is freed here, the batch that the consumer has already taken by the consumer's next call.
    void Close()
    {
        std::vector<T> dropped; // freed after the lock: items may have owners that post or wait
        {
            std::lock_guard hold(lock);
            closed = true;
            dropped.swap(in_list);
        }
        arrived.notify_all();
    }

    bool Closed() const { return closed; }

private:
    // Makes sure that out_list holds the oldest item as its last.
    bool Refill(bool wait)
    {
        if (closed) {
            out_list.clear();
            return false;
        }
        if (!out_list.empty())
            return true;
        std::unique_lock hold(lock);
        auto ready = [this] { return closed || !in_list.empty(); };
        while (wait && !ready())
            engine::Clock::Wait(arrived, hold, FOREVER, ready);
        if (in_list.empty())
            return false;
        out_list.swap(in_list); // hands the consumer's emptied memory back to the producers
        hold.unlock();
        std::reverse(out_list.begin(), out_list.end());
        return true;
    }

    static constexpr double FOREVER = 1e9;

    std::mutex lock; // guards in_list, and closed while it changes
    std::condition_variable_any arrived;
    std::atomic<bool> closed = false;
    std::vector<T> in_list;  // oldest first
    std::vector<T> out_list; // the consumer's alone; newest first
};
