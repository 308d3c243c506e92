#pragma once
// A record as it travels: a JSON text, one zero byte, and as many raw bytes as its "rawlength"
// says.

#include <cstdint>
#include <optional>
#include <string>
#include <vector>

#include <nlohmann/json.hpp>

namespace peers {

using Json = nlohmann::ordered_json;
using Bytes = std::vector<uint8_t>;

struct Frame {
    Json record;
    Bytes raw;
};

// Fills in "rawlength" unless the record says something else.
Bytes Pack(const Frame& frame);

// Cuts what arrives into frames.
class Unpacker {
public:
    void Add(const uint8_t* bytes, size_t count);
    std::optional<Frame> Next(); // throws nlohmann::json::exception when a text is no JSON

private:
    Bytes buffer;
    size_t start = 0;
};

std::vector<Frame> ReadFrames(const std::string& file); // a stored model
void WriteFrames(const std::string& file, const std::vector<Frame>& frames);

std::string ToHex(const Bytes& bytes);
Bytes FromHex(const std::string& hex);
Bytes ReadFile(const std::string& file);
void WriteFile(const std::string& file, const Bytes& bytes);

} // namespace peers
