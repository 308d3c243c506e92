/*
 * Packs Opus packets into one page and hands them out again as views into it, without copying.
 * Reader::Next moves through lacing bytes and packets in step; Refuse drops the page, so a bad one
 * stays at its end.
 */
#include "notes/VoicePage.h"

#include <algorithm>
#include <numeric>
#include <stdexcept>

RawBytes VoicePage::Write(std::span<const uint8_t> packets, std::span<const int> sizes)
{
    std::vector<uint8_t> page{0};
    for (int size : sizes) {
        // A size of 600 gives 255, 255, 90, and 510 gives 255, 255, 0: the closing byte is needed
        // even when it is 0.
        page.insert(page.end(), size_t(size / 255), 255);
        page.push_back(uint8_t(size % 255));
    }
    const size_t lacing = page.size() - 1;
    if (lacing > 255)
        throw std::length_error("a voice page with too large packets");
    page[0] = uint8_t(lacing);
    page.insert(page.end(), packets.begin(), packets.end());
    page.resize((page.size() + 3) / 4 * 4);
    return RawBytes(page);
}

std::span<const uint8_t> VoicePage::Reader::Refuse()
{
    bad = true;
    page = {};
    return {};
}

std::span<const uint8_t> VoicePage::Reader::Next()
{
    if (page.empty())
        return {};
    const uint8_t* bytes = page.data();
    if (lacing == 0) {
        if (bytes[0] == 0 || bytes[0] >= page.size())
            return Refuse();
        lacing = 1;
        lacing_end = packet = size_t(bytes[0]) + 1;
    }
    if (lacing == lacing_end)
        return {};
    size_t size = 0;
    while (lacing < lacing_end && bytes[lacing] == 255) {
        size += 255;
        ++lacing;
    }
    if (lacing == lacing_end)
        return Refuse();
    size += bytes[lacing++];
    // The subtraction cannot wrap, since packet starts at most at the page's size and grows only
    // by sizes checked here.
    if (size == 0 || size > page.size() - packet)
        return Refuse();
    packet += size;
    return {bytes + packet - size, size};
}
