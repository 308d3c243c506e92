#pragma once
// One-line helpers for lists.

#include <span>
#include <stdexcept>
#include <type_traits>
#include <utility>
#include <vector>

template <class T>
T& Last(std::vector<T>& list)
{
    return list.at(list.size() - 1);
}
template <class T>
const T& Last(const std::vector<T>& list)
{
    return list.at(list.size() - 1);
}

// Removes the last element and returns it.
template <class T>
T Pop(std::vector<T>& list)
{
    T last = std::move(Last(list));
    list.pop_back();
    return last;
}

template <class List>
auto GetValueOrDefault(const List& list, int index, typename List::value_type otherwise = {})
{
    return index >= 0 && static_cast<size_t>(index) < list.size() ? list[index] : otherwise;
}
