#pragma once
// An array that copies have in common and that nobody changes: one piece of memory, eight bytes to
// hold it. A model has millions of these. An absent array has size 0 and tests as false.

#include <algorithm>
#include <atomic>
#include <cstddef>
#include <cstdint>
#include <new>
#include <span>
#include <type_traits>
#include <utility>

#include "core/Pieces.h"

template <class T>
class SharedArray {
    static_assert(std::is_trivially_copyable_v<T> && alignof(T) <= 8);

public:
    SharedArray() = default;
    explicit SharedArray(std::span<const T> values) : block(Allocate(values.size()))
    {
        std::copy(values.begin(), values.end(), Values(block));
    }
    SharedArray(const SharedArray& other) : block(other.block)
    {
        if (block)
            block->owners.fetch_add(1, std::memory_order_relaxed);
    }
    SharedArray(SharedArray&& other) noexcept : block(std::exchange(other.block, nullptr)) {}
    SharedArray& operator=(SharedArray other) noexcept
    {
        std::swap(block, other.block);
        return *this;
    }
    ~SharedArray()
    {
        if (block && block->owners.fetch_sub(1, std::memory_order_acq_rel) == 1)
            Free(block);
    }

    explicit operator bool() const { return block; }
    size_t size() const { return block ? block->size : 0; }
    std::span<const T> All() const
    {
        return block ? std::span<const T>(Values(block), block->size) : std::span<const T>();
    }
    const T& operator[](size_t i) const { return All()[i]; }
    const T* begin() const { return All().data(); }
    const T* end() const { return begin() + size(); }
    bool operator==(const SharedArray&) const = default; // the same array, not equal values

private:
    struct alignas(8) Block {
        std::atomic<uint32_t> owners;
        uint32_t size : 31, in_pieces : 1;
    };
    static Block* Allocate(size_t size)
    {
        const size_t bytes = sizeof(Block) + size * sizeof(T);
        const bool in_pieces = Pieces::Take(bytes);
        return new (Pieces::Allocate(bytes, in_pieces))
            Block{1, static_cast<uint32_t>(size), in_pieces};
    }
    static void Free(Block* block) { Pieces::Free(block, block->in_pieces); }
    static T* Values(Block* block) { return reinterpret_cast<T*>(block + 1); }

    Block* block = nullptr;
};
