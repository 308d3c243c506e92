#pragma once
// The payload of a record. Copies share the same bytes, so a payload goes from the reader to the
// thread that builds from it without being copied. Whoever fills it does so before handing it on.

#include <cstddef>
#include <cstdint>
#include <memory>
#include <span>

class RawBytes {
public:
    RawBytes() = default;
    explicit RawBytes(std::span<const uint8_t> copied);

    // Memory that nobody has cleared: it costs nothing until bytes are written there.
    // Throws std::bad_alloc.
    static RawBytes Uncleared(size_t size);

    const uint8_t* data() const { return bytes.get(); }
    size_t size() const { return count; }
    bool empty() const { return count == 0; }
    const uint8_t* begin() const { return bytes.get(); }
    const uint8_t* end() const { return bytes.get() + count; }
    std::span<uint8_t> Writable() { return {bytes.get(), count}; }

private:
    std::shared_ptr<uint8_t[]> bytes;
    size_t count = 0;
};
