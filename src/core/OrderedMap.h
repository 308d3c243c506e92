#pragma once
// A map and a set that are walked in the order of first insertion, on every run and every device.
// They are used like the standard library's. Entries stay where they are until they are erased.

#include <algorithm>
#include <bit>
#include <cstdint>
#include <functional>
#include <initializer_list>
#include <iterator>
#include <list>
#include <stdexcept>
#include <tuple>
#include <utility>
#include <vector>

namespace ordered {

// What both have in common: a list of entries, and a table that finds them by their key. Each place
// of the table holds an entry or none, and an entry lies at the first free place from its own on.
// So it needs no memory but its node in the list, and is mostly found at the first look.
template <class Key, class Entry, class KeyOf, class Hash>
class Base {
public:
    using value_type = Entry;
    using iterator = typename std::list<Entry>::iterator;
    using const_iterator = typename std::list<Entry>::const_iterator;

    Base() = default;
    Base(const Base& other) : entries(other.entries), table(other.table.size())
    {
        for (auto entry = entries.begin(); entry != entries.end(); ++entry)
            Put({Mixed(KeyOf()(*entry)), entry});
    }
    Base(Base&& other) noexcept
        : entries(std::move(other.entries)), table(std::exchange(other.table, {}))
    {
    }
    Base& operator=(Base other) noexcept
    {
        entries.swap(other.entries); // iterators go along
        table.swap(other.table);
        return *this;
    }

    iterator begin() { return entries.begin(); }
    iterator end() { return entries.end(); }
    const_iterator begin() const { return entries.begin(); }
    const_iterator end() const { return entries.end(); }
    size_t size() const { return entries.size(); }
    bool empty() const { return entries.empty(); }

    iterator find(const Key& key)
    {
        const Place* found = Find(key);
        return found ? found->entry : entries.end();
    }
    const_iterator find(const Key& key) const
    {
        const Place* found = Find(key);
        return found ? const_iterator(found->entry) : entries.end();
    }
    bool contains(const Key& key) const { return Find(key); }

    size_t erase(const Key& key)
    {
        const Place* found = Find(key);
        if (!found)
            return 0;
        const auto entry = found->entry;
        Free(size_t(found - table.data()));
        entries.erase(entry);
        return 1;
    }
    iterator erase(const_iterator position)
    {
        Free(size_t(Find(KeyOf()(*position)) - table.data()));
        return entries.erase(position);
    }
    void clear()
    {
        table.clear();
        entries.clear();
    }

protected:
    // The entry of this key, made from the arguments if there was none.
    template <class... A>
    std::pair<iterator, bool> Make(const Key& key, A&&... arguments)
    {
        const uint64_t hash = Mixed(key);
        if (const Place* found = Find(key, hash))
            return {found->entry, false};
        if (table.size() < 2 * (entries.size() + 1))
            Index(entries.size() + 1);
        entries.emplace_back(std::forward<A>(arguments)...);
        const auto made = std::prev(entries.end());
        Put({hash, made});
        return {made, true};
    }

private:
    struct Place {
        uint64_t hash = 0; // 0: free
        iterator entry;
    };

    // Many hashes differ only in their lower or upper bits.
    static uint64_t Mixed(const Key& key)
    {
        const uint64_t hash = uint64_t(Hash()(key)) * 0x9E3779B97F4A7C15;
        return (hash ^ hash >> 32) | uint64_t(1) << 63;
    }
    size_t Next(size_t place) const { return (place + 1) & (table.size() - 1); }
    size_t Way(size_t from, size_t to) const { return (to - from) & (table.size() - 1); }

    const Place* Find(const Key& key) const { return Find(key, Mixed(key)); }
    const Place* Find(const Key& key, uint64_t hash) const
    {
        if (table.empty())
            return nullptr;
        for (size_t i = hash & (table.size() - 1); table[i].hash; i = Next(i))
            if (table[i].hash == hash && KeyOf()(*table[i].entry) == key)
                return &table[i];
        return nullptr;
    }
    void Put(const Place& place)
    {
        size_t i = place.hash & (table.size() - 1);
        while (table[i].hash)
            i = Next(i);
        table[i] = place;
    }
    // What stands behind the gap, since its own place was taken, moves up.
    void Free(size_t gap)
    {
        for (size_t i = Next(gap); table[i].hash; i = Next(i))
            if (Way(table[i].hash, i) >= Way(gap, i))
                table[std::exchange(gap, i)] = table[i];
        table[gap].hash = 0;
    }
    // Makes the table anew, with room for so many entries.
    void Index(size_t count)
    {
        std::vector<Place> old(std::bit_ceil(std::max<size_t>(2 * count, 8)));
        table.swap(old);
        for (const Place& place : old)
            if (place.hash)
                Put(place);
    }

    std::list<Entry> entries;
    std::vector<Place> table; // none, or a power of two of which at most half are taken
};

struct First {
    const auto& operator()(const auto& entry) const { return entry.first; }
};
struct Itself {
    const auto& operator()(const auto& entry) const { return entry; }
};

} // namespace ordered

template <class Key, class Value, class Hash = std::hash<Key>>
class OrderedMap : public ordered::Base<Key, std::pair<const Key, Value>, ordered::First, Hash> {
public:
    OrderedMap() = default;
    OrderedMap(std::initializer_list<std::pair<const Key, Value>> first)
    {
        for (const auto& [key, value] : first)
            emplace(key, value);
    }

    // Nothing happens when the key is there.
    template <class... A>
    auto emplace(const Key& key, A&&... value)
    {
        return this->Make(key, std::piecewise_construct, std::forward_as_tuple(key),
                          std::forward_as_tuple(std::forward<A>(value)...));
    }
    // A new value keeps the old one's place.
    void insert_or_assign(const Key& key, Value value)
    {
        auto [entry, made] = emplace(key, std::move(value));
        if (!made)
            entry->second = std::move(value); // untouched by emplace, since the key was there
    }
    Value& operator[](const Key& key) { return emplace(key).first->second; }
    Value& at(const Key& key) { return Existing(*this, key)->second; }
    const Value& at(const Key& key) const { return Existing(*this, key)->second; }

private:
    static auto Existing(auto& map, const Key& key)
    {
        auto found = map.find(key);
        if (found == map.end())
            throw std::out_of_range("OrderedMap: no such key");
        return found;
    }
};

template <class Key, class Hash = std::hash<Key>>
class OrderedSet : public ordered::Base<Key, Key, ordered::Itself, Hash> {
public:
    OrderedSet() = default;
    OrderedSet(std::initializer_list<Key> first)
    {
        for (const auto& key : first)
            insert(key);
    }
    // True: it wasn't there.
    bool insert(const Key& key) { return this->Make(key, key).second; }
};
