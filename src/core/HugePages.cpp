#include "core/HugePages.h"

#include <cstdint>
#include <mutex>
#include <new>
#include <utility>

#include <sys/mman.h>

void UseHugePages(void* memory, size_t bytes)
{
    const auto begin = reinterpret_cast<uintptr_t>(memory);
    const uintptr_t first = (begin + HUGE_PAGE - 1) / HUGE_PAGE * HUGE_PAGE,
                    end = (begin + bytes) / HUGE_PAGE * HUGE_PAGE;
    if (first < end)
        madvise(reinterpret_cast<void*>(first), end - first, MADV_HUGEPAGE);
}

#if defined(__SANITIZE_ADDRESS__) // the checker sees only what has memory of its own

void* TakeHugePages(size_t count)
{
    return ::operator new(HUGE_PAGE* count, std::align_val_t(HUGE_PAGE));
}

void ReturnHugePages(void* pages, size_t) noexcept
{
    ::operator delete(pages, std::align_val_t(HUGE_PAGE));
}

KeepHugePages::KeepHugePages() = default;
KeepHugePages::~KeepHugePages() = default;

#else

namespace {

struct KeptPage { // at its beginning
    KeptPage* next;
};
constinit struct {
    std::mutex lock;
    int keepers = 0;
    KeptPage* first = nullptr; // without keepers there are none
    // Addresses for the next ones. While the system hands out any, no thread gets a page.
    std::byte* reserved = nullptr;
    size_t reserved_count = 0;
} kept;

std::byte* NewPages(size_t count)
{
    // One more holds as many aligned ones; the rest goes back untouched.
    const size_t bytes = count * HUGE_PAGE;
    void* const room = mmap(nullptr, bytes + HUGE_PAGE, PROT_READ | PROT_WRITE,
                            MAP_PRIVATE | MAP_ANONYMOUS, -1, 0);
    if (room == MAP_FAILED)
        throw std::bad_alloc();
    auto* const begin = static_cast<std::byte*>(room);
    const size_t before = -reinterpret_cast<uintptr_t>(begin) % HUGE_PAGE;
    if (before)
        munmap(begin, before);
    munmap(begin + before + bytes, HUGE_PAGE - before);
    UseHugePages(begin + before, bytes);
    return begin + before;
}

} // namespace

void* TakeHugePages(size_t count)
{
    if (count > 1)
        return NewPages(count);
    constexpr size_t AT_ONCE = 64;
    std::lock_guard hold(kept.lock);
    if (kept.first)
        return std::exchange(kept.first, kept.first->next);
    if (kept.reserved_count == 0) {
        kept.reserved = NewPages(AT_ONCE);
        kept.reserved_count = AT_ONCE;
    }
    return kept.reserved + --kept.reserved_count * HUGE_PAGE;
}

void ReturnHugePages(void* pages, size_t count) noexcept
{
    {
        std::lock_guard hold(kept.lock);
        if (kept.keepers > 0) {
            for (auto* page = static_cast<std::byte*>(pages); count > 0; --count, page += HUGE_PAGE)
                kept.first = new (page) KeptPage{kept.first};
            return;
        }
    }
    munmap(pages, count * HUGE_PAGE);
}

KeepHugePages::KeepHugePages()
{
    std::lock_guard hold(kept.lock);
    ++kept.keepers;
}

KeepHugePages::~KeepHugePages()
{
    KeptPage* rest = nullptr;
    {
        std::lock_guard hold(kept.lock);
        if (--kept.keepers == 0)
            rest = std::exchange(kept.first, nullptr);
    }
    while (rest)
        munmap(std::exchange(rest, rest->next), HUGE_PAGE);
}

#endif
