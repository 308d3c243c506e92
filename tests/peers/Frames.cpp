/*
 * Packs frames for sending or storing, and cuts a stream of bytes into frames again however it was
 * split on the way. Unpacker buffers what Add brings until Next finds a complete frame, so a
 * caller adds some bytes and then calls Next until it returns nothing. A stored model is packed
 * frames one after another, so WriteFrames and ReadFrames go through Pack and Unpacker too.
 * FromHex and the two file helpers report failure with std::runtime_error.
 */
#include "peers/Frames.h"

#include <algorithm>
#include <fstream>
#include <iterator>
#include <stdexcept>

namespace peers {

Bytes Pack(const Frame& frame)
{
    Json record = frame.record;
    if (!frame.raw.empty() && !record.contains("rawlength"))
        record["rawlength"] = frame.raw.size();
    const std::string text = record.dump();
    // The dump escapes control characters, so the first zero byte in the result is the one that
    // ends the text.
    Bytes bytes(text.begin(), text.end());
    bytes.push_back(0);
    bytes.insert(bytes.end(), frame.raw.begin(), frame.raw.end());
    return bytes;
}

void Unpacker::Add(const uint8_t* bytes, size_t count)
{
    // Bytes already read are dropped only once they fill more than half of the buffer, so small
    // frames don't move the rest each time.
    if (start > buffer.size() / 2) {
        buffer.erase(buffer.begin(), buffer.begin() + static_cast<ptrdiff_t>(start));
        start = 0;
    }
    buffer.insert(buffer.end(), bytes, bytes + count);
}

std::optional<Frame> Unpacker::Next()
{
    const auto from = buffer.begin() + static_cast<ptrdiff_t>(start);
    const auto zero = std::find(from, buffer.end(), 0);
    if (zero == buffer.end())
        return std::nullopt;
    // An incomplete frame leaves `start` alone: the same text is parsed again at the next call,
    // when more raw bytes may be there.
    Frame frame{Json::parse(from, zero), {}};
    // A missing or negative length means no raw bytes.
    const auto length = std::max<int64_t>(0, frame.record.value("rawlength", int64_t{0}));
    if (buffer.end() - (zero + 1) < length)
        return std::nullopt;
    frame.raw.assign(zero + 1, zero + 1 + length);
    start = static_cast<size_t>(zero + 1 + length - buffer.begin());
    return frame;
}

std::vector<Frame> ReadFrames(const std::string& file)
{
    const Bytes bytes = ReadFile(file);
    Unpacker unpacker;
    unpacker.Add(bytes.data(), bytes.size());
    std::vector<Frame> frames;
    while (auto frame = unpacker.Next())
        frames.push_back(std::move(*frame));
    return frames;
}

void WriteFrames(const std::string& file, const std::vector<Frame>& frames)
{
    Bytes all;
    for (const Frame& frame : frames) {
        const Bytes packed = Pack(frame);
        all.insert(all.end(), packed.begin(), packed.end());
    }
    WriteFile(file, all);
}

std::string ToHex(const Bytes& bytes)
{
    constexpr char DIGITS[] = "0123456789abcdef";
    std::string hex;
    hex.reserve(bytes.size() * 2);
    for (uint8_t byte : bytes) {
        hex += DIGITS[byte >> 4];
        hex += DIGITS[byte & 15];
    }
    return hex;
}

Bytes FromHex(const std::string& hex)
{
    auto digit = [](char c) {
        const std::string digits = "0123456789abcdef";
        const auto value = digits.find(static_cast<char>(std::tolower(c)));
        if (value == std::string::npos)
            throw std::runtime_error("not a hexadecimal digit");
        return value;
    };
    if (hex.size() % 2)
        throw std::runtime_error("an odd number of hexadecimal digits");
    Bytes bytes;
    // The first digit is the upper half: "7f" gives 7 << 4 | 15 = 127.
    for (size_t i = 0; i < hex.size(); i += 2)
        bytes.push_back(static_cast<uint8_t>(digit(hex[i]) << 4 | digit(hex[i + 1])));
    return bytes;
}

Bytes ReadFile(const std::string& file)
{
    std::ifstream in(file, std::ios::binary);
    if (!in)
        throw std::runtime_error("can't read " + file);
    return Bytes(std::istreambuf_iterator<char>(in), {});
}

void WriteFile(const std::string& file, const Bytes& bytes)
{
    std::ofstream out(file, std::ios::binary);
    out.write(reinterpret_cast<const char*>(bytes.data()),
              static_cast<std::streamsize>(bytes.size()));
    // Closing writes out what is still buffered, so the check below also notices a failure at that
    // point.
    out.close();
    if (!out)
        throw std::runtime_error("can't write " + file);
}

} // namespace peers
