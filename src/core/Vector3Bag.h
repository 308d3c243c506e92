#pragma once
// Finds the values stored at a point or right beside it, with at most eight look-ups however many
// there are. Whoever needs an exact match compares the stored points.

#include <array>
#include <bit>
#include <cmath>
#include <cstdint>
#include <unordered_map>
#include <utility>
#include <vector>

#include "engine/scene/Value.h"

template <class T>
class Vector3Bag {
public:
    using Item = std::pair<engine::Vector3, T>; // the point as it was given, and its value

    void Add(engine::Vector3 key, T value)
    {
        contents[Nearest(key)].emplace_back(key, std::move(value));
    }

    // Removes the newest value at this point that the predicate accepts; false: there is none.
    template <class F>
    bool Remove(engine::Vector3 key, F&& accept)
    {
        auto found = contents.find(Nearest(key));
        if (found == contents.end())
            return false;
        auto& cell = found->second;
        for (size_t i = cell.size(); i-- > 0;) {
            if (accept(std::as_const(cell[i].second))) {
                cell.erase(cell.begin() + i);
                return true;
            }
        }
        return false;
    }

    void Clear() { contents.clear(); }

    // All that was stored within one cell of the point, the newest of each cell first.
    std::vector<Item> EnumItems(engine::Vector3 key) const
    {
        std::vector<Item> items;
        ForEachNear(key, [&](const Item& item) { items.push_back(item); });
        return items;
    }
    std::vector<T> EnumValues(engine::Vector3 key) const
    {
        std::vector<T> values;
        ForEachNear(key, [&](const Item& item) { values.push_back(item.second); });
        return values;
    }
    std::vector<Item> EnumAllItems() const // in no particular order
    {
        std::vector<Item> items;
        for (const auto& [key, cell] : contents)
            items.insert(items.end(), cell.begin(), cell.end());
        return items;
    }

private:
    static constexpr float INV_EPSILON = 100000; // cells are 0.01 mm apart

    // Whole numbers in single precision: beyond 167 m neighbouring cells merge.
    struct Cell {
        std::array<float, 3> keys;
        bool operator==(const Cell& other) const { return Bits() == other.Bits(); }
        std::array<uint32_t, 3> Bits() const
        {
            auto bits = [](float key) { return std::bit_cast<uint32_t>(key + 0.0f); }; // −0 is 0
            return {bits(keys[0]), bits(keys[1]), bits(keys[2])};
        }
    };
    struct Hash {
        size_t operator()(const Cell& cell) const
        {
            uint64_t hash = 0;
            for (uint32_t bits : cell.Bits())
                hash = (hash ^ bits) * 0x9E3779B97F4A7C15u;
            return hash ^ hash >> 32;
        }
    };

    static Cell Nearest(engine::Vector3 p)
    {
        return {std::nearbyint(p.x * INV_EPSILON), std::nearbyint(p.y * INV_EPSILON),
                std::nearbyint(p.z * INV_EPSILON)};
    }

    template <class F>
    void ForEachNear(engine::Vector3 p, F&& see) const
    {
        // The two keys around each coordinate; one, where single precision can't tell them apart.
        std::array<std::array<float, 2>, 3> keys;
        std::array<int, 3> counts;
        for (int axis = 0; axis < 3; ++axis) {
            const float floor = std::floor(p[axis] * INV_EPSILON);
            keys[axis] = {floor, floor + 1};
            counts[axis] = keys[axis][0] == keys[axis][1] ? 1 : 2;
        }
        for (int x = 0; x < counts[0]; ++x)
            for (int y = 0; y < counts[1]; ++y)
                for (int z = 0; z < counts[2]; ++z) {
                    auto found = contents.find({keys[0][x], keys[1][y], keys[2][z]});
                    if (found == contents.end())
                        continue;
                    for (auto item = found->second.rbegin(); item != found->second.rend(); ++item)
                        see(*item);
                }
    }

    std::unordered_map<Cell, std::vector<Item>, Hash> contents; // each cell: the newest last
};
