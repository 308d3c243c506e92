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
    if (next)
        return std::move(next);
    auto record = records.Next();
    if (!record) {
        if (!is_whole || records.whole_records != int64_t(bytes.file.Size()))
            throw BadRecord("truncated file");
        return nullptr;
    }
    if (!has_begun && record->cmd != "clearmodel")
        throw BadRecord("Invalid file format");
    has_begun = true;
    has_model = has_model || record->cmd == "modelcomplete";
    is_whole = is_whole || record->cmd == "texturescomplete";
    if (!is_whole || has_model)
        return record;
    next = std::move(record);
    has_model = was_completed = true;
    auto added = std::make_unique<QCommand>();
    added->cmd = "modelcomplete";
    return added;
}
