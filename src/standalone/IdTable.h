#pragma once
// Ids of what an edit finds, and of what it adds.

#include <bit>
#include <cstdint>
#include <optional>
#include <vector>

// Draws ids from 1 to 2147483646. What it draws depends on the ids that are there and on nothing
// else, so the same edits give the same model on every run.
class FreshIds {
public:
    void Mix(int id) { state += Scatter(uint64_t(id)); } // in any order
    int Draw()                                           // may be taken: ask again
    {
        state += 0x9E3779B97F4A7C15u;
        return int(Scatter(state) % 2147483646u) + 1;
    }

private:
    static uint64_t Scatter(uint64_t x)
    {
        x = (x ^ x >> 30) * 0xBF58476D1CE4E5B9u;
        x = (x ^ x >> 27) * 0x94D049BB133111EBu;
        return x ^ x >> 31;
    }
    uint64_t state = 0;
};

// Finds an entry of a list by its id. Made afresh for each edit, maybe over 100,000 entries, so it
// is one array and not a hash table of nodes.
class IdTable {
public:
    void Reserve(size_t count) // of all that will be added
    {
        slots.assign(std::bit_ceil(count * 2 + 2), {});
    }
    bool TryAdd(int id, size_t place) // false: the id is there. Ids are above 0
    {
        Slot& slot = slots[Find(id)];
        if (slot.id == id)
            return false;
        slot = {id, uint32_t(place)};
        return true;
    }
    std::optional<size_t> Place(int id) const
    {
        if (id <= 0 || slots.empty())
            return std::nullopt;
        const Slot& slot = slots[Find(id)];
        return slot.id == id ? std::optional<size_t>(slot.place) : std::nullopt;
    }

private:
    struct Slot {
        int id = 0; // 0: free
        uint32_t place = 0;
    };
    // Where the id stands, or the free slot where it would. At least half of them are free.
    size_t Find(int id) const
    {
        const size_t mask = slots.size() - 1;
        size_t i = (uint32_t(id) * 0x9E3779B1u) >> 7 & mask;
        while (slots[i].id != 0 && slots[i].id != id)
            i = (i + 1) & mask;
        return i;
    }
    std::vector<Slot> slots;
};
