#include "wire/RawBytes.h"

#include <cstring>

#include "core/HugePages.h"

RawBytes::RawBytes(std::span<const uint8_t> copied)
{
    if (copied.empty())
        return;
    *this = Uncleared(copied.size());
    std::memcpy(bytes.get(), copied.data(), copied.size());
}

RawBytes RawBytes::Uncleared(size_t size)
{
    RawBytes result;
    if (size > 0) {
        result.bytes = std::shared_ptr<uint8_t[]>(new uint8_t[size]);
        UseHugePages(result.bytes.get(), size);
    }
    result.count = size;
    return result;
}
