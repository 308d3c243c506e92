#pragma once
// A page of a list that goes on changing while another thread still reads what it was. Whoever
// shares it reads it as it is now: the next change goes into a copy, if it must.

#include <atomic>
#include <cstdint>
#include <memory>

#include "core/Pieces.h"

template <class T>
class SharedPage { // one thread's, but for what Share returns
public:
    SharedPage() = default; // none
    static SharedPage New() { return SharedPage(Pieces::MakeLarge<Content>()); }
    explicit operator bool() const { return bool(content); }

    const T& Read() const { return content->value; }
    T& Write()
    {
        if (content->readers.load(std::memory_order_acquire) > 0) {
            // With memory of its own: among others that end soon it would hold a whole piece.
            content = std::make_shared<Content>(content->value);
        }
        return content->value;
    }

    // These bytes of it, for any thread.
    std::shared_ptr<const uint8_t> Share(const void* part) const
    {
        content->readers.fetch_add(1, std::memory_order_relaxed);
        return {static_cast<const uint8_t*>(part), [held = content](const uint8_t*) {
                    held->readers.fetch_sub(1, std::memory_order_release);
                }};
    }

private:
    struct Content {
        Content() = default;
        explicit Content(const T& value) : value(value) {}
        T value{};
        std::atomic<int> readers = 0;
    };
    explicit SharedPage(std::shared_ptr<Content> content) : content(std::move(content)) {}
    std::shared_ptr<Content> content;
};
