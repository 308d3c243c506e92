#pragma once
// Cuts a byte stream into records: a JSON text, one zero byte, then as many raw bytes as the text's
// `rawlength` says. Payloads are received straight into their final memory.

#include <cstdint>
#include <limits>
#include <memory>
#include <string_view>

#include "wire/IBinaryConnection.h"
#include "wire/QCommand.h"

class Demultiplexer {
public:
    // Read, a text takes up to thirty times as much.
    static constexpr size_t LONGEST_TEXT = 32 << 20;

    // `stream_length`: of a stream that is known to end, such as a file. A payload that would go
    // beyond it ends the stream.
    explicit Demultiplexer(IBinaryConnection& source, size_t longest_text = LONGEST_TEXT,
                           int64_t stream_length = std::numeric_limits<int64_t>::max())
        : source(source), longest_text(longest_text), stream_length(stream_length)
    {
    }

    // Waits for the next whole record. None: the stream has ended, maybe inside a record, or it
    // broke a limit, which is logged. BadRecord: the text is no JSON.
    std::unique_ptr<QCommand> Next();

    int64_t total_bytes = 0;     // received
    int64_t total_raw_bytes = 0; // of these, in the payloads of whole records
    int64_t whole_records = 0;   // bytes up to the end of the last whole record

private:
    bool ReceiveMore();
    void PrepareInput();
    bool Th_ContinueReceiving(std::span<uint8_t> rest);

    static constexpr size_t INITIAL_SIZE = 8192;

    IBinaryConnection& source;
    const size_t longest_text;
    const int64_t stream_length;
    std::unique_ptr<uint8_t[]> input{new uint8_t[INITIAL_SIZE]};
    size_t input_size = INITIAL_SIZE;
    // What is received but not yet cut lies between recv_start and recv_end. Before `searched`
    // there is no zero byte, so a long text is searched only once.
    size_t recv_start = 0, searched = 0, recv_end = 0;
};
