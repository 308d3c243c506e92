#pragma once
// Two queues, oldest first.

#include <list>
#include <mutex>
#include <optional>
#include <stdexcept>
#include <unordered_map>
#include <vector>

// An element leaves from any place in constant time. It can be in the queue once. Whoever uses it
// from several threads locks it.
template <class T>
class RandomAccessQueue {
public:
    void Enqueue(T element) // std::invalid_argument when it is there already
    {
        if (Contains(element))
            throw std::invalid_argument("Element is in Queue!");
        list.push_back(element);
        table.emplace(std::move(element), std::prev(list.end()));
    }
    T Dequeue()
    {
        if (list.empty())
            throw std::out_of_range("Queue is empty");
        T oldest = std::move(list.front());
        table.erase(oldest);
        list.pop_front();
        return oldest;
    }
    void Remove(const T& element)
    {
        auto found = table.find(element);
        if (found == table.end())
            throw std::invalid_argument("Element is not in Queue!");
        list.erase(found->second);
        table.erase(found);
    }
    bool Contains(const T& element) const { return table.contains(element); }
    bool IsEmpty() const { return list.empty(); }
    void Clear()
    {
        table.clear();
        list.clear();
    }

private:
    std::list<T> list;
    std::unordered_map<T, typename std::list<T>::iterator> table;
};

// Any thread; never waits. Nothing in the program uses one yet.
template <class T>
class ThreadSafeQueue {
public:
    void Enqueue(T element)
    {
        std::lock_guard hold(lock);
        queue.push_back(std::move(element));
    }
    T Dequeue()
    {
        if (auto oldest = TryDequeue())
            return std::move(*oldest);
        throw std::out_of_range("Queue is empty");
    }
    std::optional<T> TryDequeue()
    {
        std::lock_guard hold(lock);
        if (queue.empty())
            return std::nullopt;
        std::optional<T> oldest(std::move(queue.front()));
        queue.pop_front();
        return oldest;
    }
    bool IsEmpty() const { return Count() == 0; }
    size_t Count() const
    {
        std::lock_guard hold(lock);
        return queue.size();
    }
    void Clear()
    {
        std::lock_guard hold(lock);
        queue.clear();
    }
    std::vector<T> Snapshot() const
    {
        std::lock_guard hold(lock);
        return {queue.begin(), queue.end()};
    }

private:
    mutable std::mutex lock; // guards queue
    std::list<T> queue;
};
