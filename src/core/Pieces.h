#pragma once
// Memory for the many small things of a large model: faces, their corners, their places. A thread
// makes them by the million and they mostly end together. So they lie side by side in pieces of
// 2 MiB, each as large as one huge page of the system, which is much cheaper to get than 512 small
// ones. A piece goes back with the last thing in it.
//
//     Pieces::Use use(faces > 10'000); // few things have memory of their own: one that lives on
//     auto face = Pieces::Make<Face>(…); // alone would hold a whole piece

#include <cstddef>
#include <memory>
#include <utility>

class Pieces {
public:
    // While it lives, Make and Allocate of this thread take memory from pieces, if `many`.
    class Use {
    public:
        explicit Use(bool many) : before(std::exchange(in_use, many)) {}
        ~Use() { in_use = before; }
        Use(const Use&) = delete;
        Use& operator=(const Use&) = delete;

    private:
        const bool before;
    };

    template <class T, class... Arguments>
    static std::shared_ptr<T> Make(Arguments&&... arguments)
    {
        if (in_use)
            return std::allocate_shared<T>(Allocator<T>(), std::forward<Arguments>(arguments)...);
        return std::make_shared<T>(std::forward<Arguments>(arguments)...);
    }

    // Large things, up to a megabyte. Always in pieces.
    struct Deleter {
        template <class T>
        void operator()(T* thing) const
        {
            thing->~T();
            Free(thing);
        }
    };
    template <class T>
    static std::unique_ptr<T, Deleter> MakeLarge()
    {
        static_assert(alignof(T) <= 8 && sizeof(T) <= 1 << 20);
        return std::unique_ptr<T, Deleter>(new (Allocate(sizeof(T))) T());
    }

    // For other things of up to 8 bytes' alignment, smaller than a piece. Always in pieces.
    static void* Allocate(size_t bytes);
    static void Free(void* memory) noexcept; // any thread

    // In pieces or alone, as Make does. Whoever asks keeps `in_pieces`, for Free.
    static constexpr size_t LARGEST = 64 << 10;
    static bool Take(size_t bytes) { return in_use && bytes <= LARGEST; }
    static void* Allocate(size_t bytes, bool in_pieces)
    {
        return in_pieces ? Allocate(bytes) : ::operator new(bytes);
    }
    static void Free(void* memory, bool in_pieces) noexcept
    {
        in_pieces ? Free(memory) : ::operator delete(memory);
    }

private:
    template <class T>
    struct Allocator {
        using value_type = T;
        Allocator() = default;
        template <class Other>
        Allocator(const Allocator<Other>&)
        {
        }
        T* allocate(size_t count)
        {
            static_assert(alignof(T) <= 8 && sizeof(T) <= LARGEST);
            return static_cast<T*>(Allocate(count * sizeof(T)));
        }
        void deallocate(T* memory, size_t) noexcept { Free(memory); }
        bool operator==(const Allocator&) const = default;
    };

    static thread_local bool in_use;
};
