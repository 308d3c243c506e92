#pragma once
// The pages in which voices travel and are kept: the number of lacing bytes, the lacing bytes, then
// the Opus packets one after the other, and zeros up to a multiple of 4. A packet's size is laced
// as a 255 for each whole 255 bytes and one more byte for the rest.

#include <span>
#include <vector>

#include "wire/RawBytes.h"

struct VoicePage {
    static constexpr int RATE = 48000;   // samples a second
    static constexpr int SAMPLES = 2880; // in a packet: 60 ms
    static constexpr int PACKETS = 11;   // in a page; the last one may hold fewer

    // std::length_error if the lacing takes more than 255 bytes.
    static RawBytes Write(std::span<const uint8_t> packets, std::span<const int> sizes);

    // Goes through a page packet by packet. Any thread; allocates nothing.
    class Reader {
    public:
        Reader() = default; // at the end
        explicit Reader(RawBytes page) : page(std::move(page)) {}
        // Empty at the end, and for a page that makes no sense: then IsBad.
        std::span<const uint8_t> Next();
        bool IsBad() const { return bad; }

    private:
        std::span<const uint8_t> Refuse();
        RawBytes page;
        size_t lacing = 0, lacing_end = 0, packet = 0; // places in the page; 0: not begun
        bool bad = false;
    };
};
