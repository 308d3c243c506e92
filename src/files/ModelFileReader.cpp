#include "files/ModelFileReader.h"

using engine::BadRecord;

ModelFileReader::ModelFileReader(const engine::Path& path)
    : bytes(path), records(bytes, LONGEST_TEXT, int64_t(bytes.file.Size()))
{
}

int ModelFileReader::Bytes::Receive(std::span<uint8_t> input)
{
    constexpr size_t MOST_AT_ONCE = 16 << 20;
    return int(file.Read(input.first(std::min(input.size(), MOST_AT_ONCE))));
}

std::unique_ptr<QCommand> ModelFileReader::Next()
{
    auto record = records.Next();
    if (!record) {
        if (!is_whole || records.whole_records != int64_t(bytes.file.Size()))
            throw BadRecord("truncated file");
        return nullptr;
    }
    if (!has_begun && record->cmd != "clearmodel")
        throw BadRecord("Invalid file format");
    has_begun = true;
    is_whole = is_whole || record->cmd == "texturescomplete";
    return record;
}
