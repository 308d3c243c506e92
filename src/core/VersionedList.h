#pragma once
// A list that tells its readers cheaply whether it has changed since they last looked: they keep
// the version they saw and compare it.

#include <algorithm>
#include <functional>
#include <iterator>
#include <stdexcept>
#include <utility>
#include <vector>

#include "core/IdentityToken.h"

template <class T>
class VersionedList {
public:
    int Count() const { return static_cast<int>(contents.size()); }
    const T& operator[](int i) const { return contents.at(i); }
    auto begin() const { return contents.begin(); }
    auto end() const { return contents.end(); }
    const std::vector<T>& ToArray() const { return contents; }

    void Set(int i, T item) { Changed().at(i) = std::move(item); }
    void Add(T item) { Changed().push_back(std::move(item)); }
    void AddRange(std::vector<T> items)
    {
        Changed();
        if (contents.empty())
            contents.swap(items);
        else
            contents.insert(contents.end(), std::move_iterator(items.begin()),
                            std::move_iterator(items.end()));
    }
    void RemoveAt(int i) { RemoveRange(i, 1); }
    void RemoveRange(int i, int count)
    {
        if (i < 0 || count < 0 || count > Count() - i)
            throw std::out_of_range("VersionedList: no such range");
        Changed().erase(contents.begin() + i, contents.begin() + i + count);
    }
    void Clear()
    {
        if (!contents.empty())
            Changed().clear();
    }
    // Hands back what it held: of many items, whoever frees them may be another thread.
    std::vector<T> Replace(std::vector<T> items)
    {
        if (!contents.empty() || !items.empty())
            Changed().swap(items);
        return items;
    }
    // Equal items keep their order. Counts as a change even if nothing moves.
    template <class Less = std::less<T>>
    void Sort(Less less = {})
    {
        std::stable_sort(Changed().begin(), contents.end(), less);
    }

    IdentityToken Version() const
    {
        if (!version)
            version = IdentityToken::New();
        return version;
    }

private:
    std::vector<T>& Changed()
    {
        version = {};
        return contents;
    }

    std::vector<T> contents;
    mutable IdentityToken version; // none since the last change, until someone asks
};
