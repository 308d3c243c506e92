/*
 * Hands out views from the front of a span that shrinks with each read, so a length is checked
 * before its bytes are touched.
 */
#include "engine/platform/ByteReader.h"

namespace engine {

ByteReader::ByteReader(std::span<const uint8_t> bytes) : rest(bytes) {}

size_t ByteReader::Left() const
{
    return rest.size();
}

std::span<const uint8_t> ByteReader::ReadBytes(size_t count)
{
    if (count > rest.size())
        throw BadRecord("the data ends " + std::to_string(count - rest.size()) +
                        " bytes too early");
    auto bytes = rest.first(count);
    rest = rest.subspan(count);
    return bytes;
}

size_t ByteReader::CheckCount(int64_t count, size_t bytes_each) const
{
    // Dividing what is left can't overflow as multiplying the count could: with 10 bytes left and
    // 4 each, 2 passes and 3 throws.
    if (count < 0 || (bytes_each > 0 && static_cast<uint64_t>(count) > rest.size() / bytes_each))
        throw BadRecord("a count of " + std::to_string(count) + " doesn't fit into the data");
    return static_cast<size_t>(count);
}

} // namespace engine
