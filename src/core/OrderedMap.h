#pragma once
// A map and a set that are walked in the order of first insertion, on every run and every device.
// They are used like the standard library's. Entries stay where they are until they are erased.

#include <functional>
#include <initializer_list>
#include <iterator>
#include <list>
#include <stdexcept>
#include <tuple>
#include <unordered_set>
#include <utility>

namespace ordered {

// What both have in common: a list of entries, and a table that finds them by their key.
template <class Key, class Entry, class KeyOf, class Hash>
class Base {
public:
    using value_type = Entry;
    using iterator = typename std::list<Entry>::iterator;
    using const_iterator = typename std::list<Entry>::const_iterator;

    Base() = default;
    Base(const Base& other) : entries(other.entries) { Index(); }
    Base(Base&& other) noexcept : entries(std::move(other.entries)), table(std::move(other.table))
    {
        other.clear();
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
        auto found = table.find(key);
        return found == table.end() ? entries.end() : *found;
    }
    const_iterator find(const Key& key) const
    {
        auto found = table.find(key);
        return found == table.end() ? entries.end() : const_iterator(*found);
    }
    bool contains(const Key& key) const { return table.find(key) != table.end(); }

    size_t erase(const Key& key)
    {
        auto found = table.find(key);
        if (found == table.end())
            return 0;
        auto entry = *found;
        table.erase(found);
        entries.erase(entry);
        return 1;
    }
    iterator erase(const_iterator position)
    {
        table.erase(table.find(KeyOf()(*position)));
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
        if (auto found = table.find(key); found != table.end())
            return {*found, false};
        entries.emplace_back(std::forward<A>(arguments)...);
        auto made = std::prev(entries.end());
        try {
            table.insert(made);
        } catch (...) {
            entries.pop_back();
            throw;
        }
        return {made, true};
    }

private:
    struct Hasher {
        using is_transparent = void;
        size_t operator()(const Key& key) const { return Hash()(key); }
        size_t operator()(iterator entry) const { return Hash()(KeyOf()(*entry)); }
    };
    struct Same {
        using is_transparent = void;
        static const Key& Of(const Key& key) { return key; }
        static const Key& Of(iterator entry) { return KeyOf()(*entry); }
        bool operator()(const auto& a, const auto& b) const { return Of(a) == Of(b); }
    };

    void Index()
    {
        for (auto entry = entries.begin(); entry != entries.end(); ++entry)
            table.insert(entry);
    }

    std::list<Entry> entries;
    std::unordered_set<iterator, Hasher, Same> table;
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
