#pragma once
// Checked reading of little-endian bytes that come from outside. Any thread.

#include <cstdint>
#include <cstring>
#include <span>
#include <stdexcept>
#include <string>
#include <type_traits>

namespace engine {

// Ends the record, picture or file that broke its promise; whoever dispatches logs it and goes on.
class BadRecord : public std::runtime_error {
public:
    using std::runtime_error::runtime_error;
};

class ByteReader { // little-endian; BadRecord beyond the end
public:
    explicit ByteReader(std::span<const uint8_t> bytes);
    size_t Left() const;
    std::span<const uint8_t> ReadBytes(size_t count);
    // The count itself, if that many elements can still follow.
    size_t CheckCount(int64_t count, size_t bytes_each) const;

    template <class T>
    T Read()
    {
        static_assert(std::is_trivially_copyable_v<T>);
        T value;
        std::memcpy(static_cast<void*>(&value), ReadBytes(sizeof(T)).data(), sizeof(T));
        return value;
    }

private:
    std::span<const uint8_t> rest;
};

} // namespace engine
