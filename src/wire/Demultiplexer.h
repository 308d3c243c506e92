#pragma once
// Cuts a byte stream into records: a JSON text, one zero byte, then as many raw bytes as the text's
// `rawlength` says. Payloads are received straight into their final memory.

#include <cstdint>
#include <memory>
#include <string_view>

#include "wire/IBinaryConnection.h"
#include "wire/QCommand.h"

class Demultiplexer {
public:
    static constexpr size_t LONGEST_TEXT = 32
                                           << 20; // read, a text takes up to thirty times as much

    explicit Demultiplexer(IBinaryConnection& source, size_t longest_text = LONGEST_TEXT)
        : source(source), longest_text(longest_text)
    {
    }

    // Waits for the next whole record. None: the stream has ended, maybe inside a record, or it
    // broke a limit, which is logged. BadRecord: the text is no JSON.
    std::unique_ptr<QCommand> Next();

    int64_t total_bytes = 0;     // received
    int64_t total_raw_bytes = 0; // of these, in the payloads of whole records

private:
    bool ReceiveMore();
    void PrepareInput();
    bool Th_ContinueReceiving(std::span<uint8_t> rest);

    static constexpr size_t INITIAL_SIZE = 8192;

    IBinaryConnection& source;
    const size_t longest_text;
    std::unique_ptr<uint8_t[]> input{new uint8_t[INITIAL_SIZE]};
    size_t input_size = INITIAL_SIZE;
    // What is received but not yet cut lies between recv_start and recv_end. Before `searched`
    // there is no zero byte, so a long text is searched only once.
    size_t recv_start = 0, searched = 0, recv_end = 0;
};
