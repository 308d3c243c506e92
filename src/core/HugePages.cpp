#include "core/HugePages.h"

#include <cstdint>

#include <sys/mman.h>

void UseHugePages(void* memory, size_t bytes)
{
    const auto begin = reinterpret_cast<uintptr_t>(memory);
    const uintptr_t first = (begin + HUGE_PAGE - 1) / HUGE_PAGE * HUGE_PAGE,
                    end = (begin + bytes) / HUGE_PAGE * HUGE_PAGE;
    if (first < end)
        madvise(reinterpret_cast<void*>(first), end - first, MADV_HUGEPAGE);
}
