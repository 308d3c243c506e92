#pragma once
// A binary heap that hands out the entry with the smallest key first. Only keys are compared, and
// entries with equal keys leave in an order that is the same with every compiler, unlike those of
// the library's heap.

#include <cstddef>
#include <span>
#include <utility>
#include <vector>

template <class T>
class HeapQ {
public:
    using Item = std::pair<float, T>;

    void Push(float key, T value)
    {
        items.emplace_back(key, std::move(value));
        SiftDown(0, items.size() - 1);
    }

    // These four throw std::out_of_range when it is empty.
    T Pop() { return PopItem().second; }
    Item PopItem()
    {
        Item result = std::move(items.at(0));
        Item last = std::move(items.back());
        items.pop_back();
        if (!items.empty()) {
            items.front() = std::move(last);
            SiftUp(0);
        }
        return result;
    }
    const T& First() const { return items.at(0).second; }
    float FirstKey() const { return items.at(0).first; }

    // Push, then Pop.
    T PushPop(float key, T value)
    {
        if (items.empty() || key <= items.front().first)
            return value;
        Item result = std::exchange(items.front(), Item(key, std::move(value)));
        SiftUp(0);
        return std::move(result.second);
    }

    void Clear() { items.clear(); }
    int Count() const { return static_cast<int>(items.size()); }
    bool Empty() const { return items.empty(); }
    std::span<const Item> CurrentItems() const { return items; } // in heap order

private:
    // Towards the root, as far as the parents' keys are greater.
    void SiftDown(size_t startpos, size_t pos)
    {
        Item item = std::move(items[pos]);
        while (pos > startpos) {
            size_t parent = (pos - 1) / 2;
            if (!(item.first < items[parent].first))
                break;
            items[pos] = std::move(items[parent]);
            pos = parent;
        }
        items[pos] = std::move(item);
    }

    // All the way down along the smaller children, then back up to its place: an entry from the end
    // of the heap nearly always belongs there.
    void SiftUp(size_t pos)
    {
        const size_t startpos = pos;
        Item item = std::move(items[pos]);
        for (size_t child; (child = 2 * pos + 1) < items.size(); pos = child) {
            if (child + 1 < items.size() && items[child + 1].first <= items[child].first)
                ++child;
            items[pos] = std::move(items[child]);
        }
        items[pos] = std::move(item);
        SiftDown(startpos, pos);
    }

    std::vector<Item> items;
};
