#include "core/Pieces.h"

#include <atomic>
#include <cstdint>
#include <cstdlib>
#include <new>
#include <stdexcept>

#include <sys/mman.h>

#include "core/HugePages.h"

thread_local constinit bool Pieces::in_use = false;

#if defined(__SANITIZE_ADDRESS__) // the checker sees only what has memory of its own

void* Pieces::Allocate(size_t bytes)
{
    return ::operator new(bytes);
}

void Pieces::Free(void* memory) noexcept
{
    ::operator delete(memory);
}

#else

namespace {

constexpr size_t SIZE = HUGE_PAGE, ALIGNMENT = 8;

// At the beginning of a piece.
struct alignas(ALIGNMENT) Piece {
    // How many things are in it. While a thread fills it, it counts as full of the smallest ones:
    // making them then costs no atomic step.
    std::atomic<int64_t> things;
};
constexpr int64_t FULL = SIZE / ALIGNMENT;

void Remove(Piece* piece, int64_t things)
{
    if (piece->things.fetch_sub(things, std::memory_order_acq_rel) == things)
        munmap(piece, SIZE);
}

Piece* NewPiece()
{
    // Twice the size holds an aligned piece; the rest goes back untouched.
    void* const room =
        mmap(nullptr, 2 * SIZE, PROT_READ | PROT_WRITE, MAP_PRIVATE | MAP_ANONYMOUS, -1, 0);
    if (room == MAP_FAILED)
        throw std::bad_alloc();
    auto* const begin = static_cast<std::byte*>(room);
    const size_t before = -reinterpret_cast<uintptr_t>(begin) % SIZE;
    if (before)
        munmap(begin, before);
    munmap(begin + before + SIZE, SIZE - before);
    UseHugePages(begin + before, SIZE);
    return new (begin + before) Piece{FULL};
}

// The piece that a thread fills.
struct Filling {
    Piece* piece = nullptr;
    size_t used = SIZE;
    int64_t things = 0;

    void Leave()
    {
        if (piece)
            Remove(std::exchange(piece, nullptr), FULL - things);
    }
    ~Filling() { Leave(); }
};
thread_local Filling filling;

} // namespace

void* Pieces::Allocate(size_t bytes)
{
    bytes = (bytes + ALIGNMENT - 1) / ALIGNMENT * ALIGNMENT;
    Filling& to = filling;
    if (bytes > SIZE - to.used) {
        if (bytes > SIZE - sizeof(Piece))
            throw std::length_error("too large for a piece of memory");
        Piece* const next = NewPiece(); // first, so that a refusal changes nothing
        to.Leave();
        to.piece = next;
        to.used = sizeof(Piece);
        to.things = 0;
    }
    ++to.things;
    return reinterpret_cast<std::byte*>(to.piece) + std::exchange(to.used, to.used + bytes);
}

void Pieces::Free(void* memory) noexcept
{
    Remove(reinterpret_cast<Piece*>(reinterpret_cast<uintptr_t>(memory) & ~(SIZE - 1)), 1);
}

#endif
