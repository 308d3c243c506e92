#include "geometry/Allocations.h"

#include <cstdlib>
#include <new>

thread_local int allocations = 0, fails_at = 0;

#ifndef __SANITIZE_ADDRESS__
[[gnu::noinline]] void* operator new(size_t size)
{
    if (++allocations != fails_at)
        if (void* memory = std::malloc(size ? size : 1))
            return memory;
    throw std::bad_alloc();
}
[[gnu::noinline]] void operator delete(void* memory) noexcept
{
    std::free(memory);
}
[[gnu::noinline]] void operator delete(void* memory, size_t) noexcept
{
    std::free(memory);
}
#endif
