#pragma once
// Large memory that is about to be filled from end to end, such as a payload or a list of a million
// faces. The system gives it in pages of 2 MiB then, if it can: one of them is much cheaper to get
// than 512 small ones.

#include <cstddef>
#include <vector>

constexpr size_t HUGE_PAGE = 2 << 20;

// Before the first write. What lies in a huge page only in part stays as it is.
void UseHugePages(void* memory, size_t bytes);

// Room for so many, when the length is known before.
template <class T>
void ReserveLarge(std::vector<T>& list, size_t count)
{
    list.reserve(count);
    UseHugePages(list.data() + list.size(), (list.capacity() - list.size()) * sizeof(T));
}
