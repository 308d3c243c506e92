#pragma once
// A value that one thread replaces while others read it. Readers keep the version they got, whole
// and unchanged, for as long as they like.

#include <memory>
#include <mutex>
#include <utility>

template <class T>
class Published {
public:
    Published() : value(std::make_shared<const T>()) {}
    explicit Published(T first) : value(std::make_shared<const T>(std::move(first))) {}

    void Set(T next)
    {
        auto made = std::make_shared<const T>(std::move(next));
        std::unique_lock hold(lock);
        value.swap(made);
        hold.unlock(); // the old version may be freed here
    }
    std::shared_ptr<const T> Get() const
    {
        std::lock_guard hold(lock);
        return value;
    }

private:
    mutable std::mutex lock; // held for a copy of the pointer only
    std::shared_ptr<const T> value;
};
