#pragma once
// Byte strings that arrive one by one, as the stream that a record connection reads.

#include <algorithm>
#include <cstdint>
#include <span>
#include <vector>

#include "core/TwoEndedQueue.h"

class ByteStream {
public:
    void Add(std::span<const uint8_t> bytes) // any thread
    {
        if (!bytes.empty())
            incoming.Enqueue({bytes.begin(), bytes.end()});
    }
    void End() { incoming.Enqueue({}); } // any thread; what came before is still read

    // The reader. Waits for bytes; 0: the stream has ended.
    int Receive(std::span<uint8_t> input)
    {
        if (next_index == next.size()) {
            auto arrived = incoming.BlockDequeue();
            if (!arrived || arrived->empty()) {
                incoming.Close(); // whoever asks again hears the same
                return 0;
            }
            next = std::move(*arrived);
            next_index = 0;
        }
        const size_t count = std::min(input.size(), next.size() - next_index);
        std::copy_n(next.begin() + ptrdiff_t(next_index), count, input.begin());
        next_index += count;
        return int(count);
    }

private:
    TwoEndedQueue<std::vector<uint8_t>> incoming;
    std::vector<uint8_t> next; // is being read
    size_t next_index = 0;
};
