/*
 * Defines a queue interface and a binary heap that implements it in a vector. Entry i has its
 * parent at (i - 1) / 2 and its children at 2i + 1 and 2i + 2, and no child has a higher priority
 * than its parent, so the front is the maximum. Adding an entry lets it rise from the end;
 * removing one fills the gap with the last entry and moves that to its level. The heap's public
 * methods lock its mutex, while its private helpers expect it to be locked. Walking through a
 * queue uses up a copy.
 */
#pragma once
// Queues that hand out the element with the highest priority first. Any thread.

#include <algorithm>
#include <memory>
#include <mutex>
#include <optional>
#include <stdexcept>
#include <utility>
#include <vector>

template <class P, class E>
class PriorityQueue {
public:
    virtual ~PriorityQueue() = default;

    virtual void Enqueue(E element, P priority) = 0;
    // These three throw std::out_of_range when it is empty.
    virtual std::pair<E, P> DequeueWithPriority() = 0;
    virtual P MaxPriority() const = 0;
    virtual E Peek() const = 0;
    // Another thread can get in between two calls, so an element and its priority belong together
    // only when DequeueWithPriority returns both.
    E Dequeue() { return DequeueWithPriority().first; }

    // One entry, if there is such a one.
    virtual void Remove(const E& element, const P& priority) = 0;
    virtual void Remove(const E& element) = 0;
    virtual void Clear() = 0;
    virtual size_t Count() const = 0;
    // With several threads the answer may be out of date at once; a Dequeue after it can still
    // throw.
    bool IsEmpty() const { return Count() == 0; }
    virtual std::unique_ptr<PriorityQueue> Copy() const = 0;

    // Walks in order of priority through a copy; the queue stays as it is.
    //
    //     for (auto each = queue.GetEnumerator(); each.MoveNext();)
    //         Use(each.Current());
    class Enumerator {
    public:
        explicit Enumerator(const PriorityQueue& queue) : all(queue.Copy()), rest(all->Copy()) {}
        bool MoveNext()
        {
            // Cleared first, so that Current throws after the end, as it does before the first
            // MoveNext.
            current.reset();
            if (!rest->IsEmpty())
                current = rest->Dequeue();
            return current.has_value();
        }
        const E& Current() const
        {
            if (!current)
                throw std::out_of_range("No current element!");
            return *current;
        }
        void Reset()
        {
            rest = all->Copy();
            current.reset();
        }

    private:
        // The order matters: rest is copied from all. The walk empties rest, while all stays whole
        // for Reset.
        std::unique_ptr<PriorityQueue> all, rest;
        std::optional<E> current;
    };
    Enumerator GetEnumerator() const { return Enumerator(*this); }
};

// A binary heap. Entries with equal priority leave in the same order on every device.
template <class P, class E>
class HeapPriorityQueue : public PriorityQueue<P, E> {
public:
    // The capacity is only reserved; the heap grows beyond it.
    explicit HeapPriorityQueue(size_t initialCapacity = 20) : initialCapacity(initialCapacity)
    {
        heapArray.reserve(initialCapacity);
    }
    // A mutex can't be copied, so the copy gets its own. The entries are copied in the body, where
    // the other queue's lock is held.
    HeapPriorityQueue(const HeapPriorityQueue& other) : initialCapacity(other.initialCapacity)
    {
        std::lock_guard hold(other.locker);
        heapArray = other.heapArray;
    }

    void Enqueue(E element, P priority) override
    {
        std::lock_guard hold(locker);
        heapArray.push_back({std::move(priority), std::move(element)});
        MoveUp(heapArray.size() - 1);
    }
    std::pair<E, P> DequeueWithPriority() override
    {
        std::lock_guard hold(locker);
        // A copy, since Top returns a reference to the place that RemoveAt overwrites. On an empty
        // queue it throws before anything has changed.
        Entry top = Top();
        RemoveAt(0);
        return {std::move(top.element), std::move(top.priority)};
    }
    P MaxPriority() const override
    {
        std::lock_guard hold(locker);
        return Top().priority;
    }
    E Peek() const override
    {
        std::lock_guard hold(locker);
        return Top().element;
    }

    void Remove(const E& element, const P& priority) override
    {
        std::lock_guard hold(locker);
        // Nothing below an entry of lower priority can have this one.
        std::vector<size_t> open{0};
        while (!open.empty()) {
            const size_t at = open.back();
            open.pop_back();
            // Also ends the walk below the last level and on an empty heap.
            if (at >= heapArray.size() || heapArray[at].priority < priority)
                continue;
            // Neither is less than the other, so they are equal; P needs no operator but <.
            if (!(priority < heapArray[at].priority) && heapArray[at].element == element)
                return RemoveAt(at);
            // The right child goes on the stack first, so the left one is looked at first.
            open.push_back(2 * at + 2);
            open.push_back(2 * at + 1);
        }
    }
    void Remove(const E& element) override
    {
        std::lock_guard hold(locker);
        // Without a priority to prune by, this looks through the whole array. Of several equal
        // elements the first in the array goes, which needn't be the one with the highest
        // priority.
        auto found = std::ranges::find(heapArray, element, &Entry::element);
        if (found != heapArray.end())
            RemoveAt(size_t(found - heapArray.begin()));
    }
    void Clear() override
    {
        std::lock_guard hold(locker);
        heapArray = {};
        heapArray.reserve(initialCapacity);
    }
    size_t Count() const override
    {
        std::lock_guard hold(locker);
        return heapArray.size();
    }
    std::unique_ptr<PriorityQueue<P, E>> Copy() const override
    {
        return std::make_unique<HeapPriorityQueue>(*this);
    }

private:
    struct Entry {
        P priority;
        E element;
    };

    const Entry& Top() const
    {
        if (heapArray.empty())
            throw std::out_of_range("Queue is empty!");
        return heapArray.front();
    }
    bool Less(size_t a, size_t b) const { return heapArray[a].priority < heapArray[b].priority; }
    void MoveUp(size_t at)
    {
        // Stops at a parent of equal priority, so ties don't swap.
        for (size_t parent; at > 0 && Less(parent = (at - 1) / 2, at); at = parent)
            std::swap(heapArray[parent], heapArray[at]);
    }
    void MoveDown(size_t at)
    {
        for (size_t child; (child = 2 * at + 1) < heapArray.size(); at = child) {
            // The higher child has to rise, or it would end up below its lower sibling. On a tie
            // the left one does.
            if (child + 1 < heapArray.size() && Less(child, child + 1))
                ++child;
            if (!Less(at, child))
                return;
            std::swap(heapArray[at], heapArray[child]);
        }
    }
    void RemoveAt(size_t at)
    {
        std::swap(heapArray[at], heapArray.back());
        heapArray.pop_back();
        // The entry was the last one, so nothing has taken its place.
        if (at >= heapArray.size())
            return;
        // The entry that fills the gap may come from another branch, so it can be too high or too
        // low here. In 10, 3, 9, 2, 1, 8, 7, removing the 2 puts the 7 below the 3, and it must
        // rise. At most one of the two calls moves anything.
        MoveUp(at);
        MoveDown(at);
    }

    const size_t initialCapacity;
    mutable std::mutex locker;    // guards heapArray
    std::vector<Entry> heapArray; // no child above its parent
};
