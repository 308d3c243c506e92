#include "wire/Demultiplexer.h"

#include <cstring>
#include <new>

#include "engine/frame/Log.h"
#include "wire/GenericThreadConnection.h"

using namespace engine;

std::unique_ptr<QCommand> Demultiplexer::Next()
{
    const void* zero;
    while (!(zero = std::memchr(input.get() + searched, 0, recv_end - searched))) {
        searched = recv_end;
        if (!ReceiveMore())
            return nullptr;
    }
    const size_t text_end = static_cast<const uint8_t*>(zero) - input.get();
    std::string_view json(reinterpret_cast<const char*>(input.get()) + recv_start,
                          text_end - recv_start);
    auto command = std::make_unique<QCommand>();
    GenericThreadConnection::FromJsonOverwrite(json, *command);
    const int64_t text_length = static_cast<int64_t>(text_end + 1 - recv_start);
    command->text_length = text_length;
    recv_start = searched = text_end + 1;

    if (command->rawlength > 0) {
        if (command->rawlength > stream_length - whole_records - text_length)
            return nullptr;
        const size_t size = static_cast<size_t>(command->rawlength);
        try {
            command->rawdata = RawBytes::Uncleared(size);
        } catch (const std::bad_alloc&) {
            Log::Error("no memory for the " + std::to_string(size) + " bytes of a record");
            return nullptr;
        }
        const size_t here = std::min(size, recv_end - recv_start);
        auto payload = command->rawdata.Writable();
        std::memcpy(payload.data(), input.get() + recv_start, here);
        recv_start = searched = recv_start + here;
        if (!Th_ContinueReceiving(payload.subspan(here)))
            return nullptr;
        total_raw_bytes += command->rawlength;
    }
    whole_records += text_length + std::max(0, command->rawlength);
    return command;
}

bool Demultiplexer::ReceiveMore()
{
    if (recv_start == recv_end)
        recv_start = searched = recv_end = 0;
    if (recv_end - recv_start >= longest_text) {
        Log::Error("a record's text is longer than " + std::to_string(longest_text) + " bytes");
        return false;
    }
    try {
        PrepareInput();
    } catch (const std::bad_alloc&) {
        Log::Error("no memory for a record's text of more than " + std::to_string(input_size) +
                   " bytes");
        return false;
    }
    const int count = source.Receive({input.get() + recv_end, input_size - recv_end});
    if (count <= 0)
        return false;
    if (static_cast<size_t>(count) > input_size - recv_end)
        throw std::logic_error("IBinaryConnection.Receive() got more data than asked for");
    total_bytes += count;
    recv_end += count;
    return true;
}

void Demultiplexer::PrepareInput()
{
    constexpr size_t ROOM = 512, WORTH_MOVING = 256;
    if (recv_end == 0 && input_size > 128 * INITIAL_SIZE) { // after a very long text
        input.reset(new uint8_t[INITIAL_SIZE]);
        input_size = INITIAL_SIZE;
    }
    if (input_size - recv_end >= ROOM)
        return;
    const size_t left = recv_end - recv_start;
    if (recv_start >= WORTH_MOVING) {
        std::memmove(input.get(), input.get() + recv_start, left);
    } else {
        std::unique_ptr<uint8_t[]> larger(new uint8_t[2 * input_size]);
        std::memcpy(larger.get(), input.get() + recv_start, left);
        input = std::move(larger);
        input_size *= 2;
    }
    searched -= recv_start;
    recv_start = 0;
    recv_end = left;
}

bool Demultiplexer::Th_ContinueReceiving(std::span<uint8_t> rest)
{
    while (!rest.empty()) {
        const int count = source.Receive(rest);
        if (count <= 0)
            return false;
        total_bytes += count;
        if (static_cast<size_t>(count) > rest.size()) {
            Log::Error("IBinaryConnection.Receive() got more data than asked for");
            return false;
        }
        rest = rest.subspan(count);
    }
    return true;
}
