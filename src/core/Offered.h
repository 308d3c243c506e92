#pragma once
// How a lower room reaches an upper one: it declares an interface, the upper room offers itself as
// the implementation when it starts and takes that back at its end.
//
//     Offer<IModelRoot>(this); // upper room; a later offer replaces an earlier one
//     TakeBack<IModelRoot>(this);
//
//     if (auto root = Offered<IModelRoot>()) // lower room, any thread
//         root->Refresh();
//     Offered<IModelRoot>()->Refresh(); // throws when nobody offers it

#include <atomic>
#include <stdexcept>
#include <string>

#include "core/RunState.h"

class NotOffered : public std::logic_error {
public:
    explicit NotOffered(const std::string& what) : std::logic_error("nobody offers " + what) {}
};

template <class I>
class OfferedPointer {
public:
    explicit OfferedPointer(I* implementation) : implementation(implementation) {}
    explicit operator bool() const { return implementation != nullptr; }
    I* operator->() const { return &**this; }
    I& operator*() const
    {
        if (!implementation)
            throw NotOffered(__PRETTY_FUNCTION__);
        return *implementation;
    }

private:
    I* implementation;
};

template <class I>
struct OfferedSlot {
    std::atomic<I*> implementation = nullptr;
    inline static RunState<OfferedSlot> current;
};

template <class I>
void Offer(I* implementation)
{
    OfferedSlot<I>::current->implementation = implementation;
}

// Harmless when another implementation has taken its place. End the threads that may use it first.
template <class I>
void TakeBack(I* implementation)
{
    OfferedSlot<I>::current->implementation.compare_exchange_strong(implementation, nullptr);
}

template <class I>
OfferedPointer<I> Offered()
{
    return OfferedPointer<I>(OfferedSlot<I>::current->implementation);
}
