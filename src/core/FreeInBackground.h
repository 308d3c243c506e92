#pragma once
// Frees what so many things belong to that a frame can't wait for it, such as a hundred thousand
// picks: the shared worker does it (BkgndThread). Any thread.

#include <memory>

void FreeInBackground(std::shared_ptr<const void> last_owner);

// Shared by whoever needs it; the last one to let go leaves it to FreeInBackground.
template <class T, class... A>
std::shared_ptr<T> FreedInBackground(A&&... from)
{
    return {new T(std::forward<A>(from)...),
            [](T* old) { FreeInBackground(std::shared_ptr<T>(old)); }};
}
