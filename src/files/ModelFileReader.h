#pragma once
// The records of a model file, in their order. Such a file is what a desktop streams, stored: it
// begins with "clearmodel" and ends with "texturescomplete". One object serves one thread.
//
//     ModelFileReader file(path);
//     while (auto record = file.Next())
//         …

#include <memory>

#include "engine/platform/Files.h"
#include "wire/Demultiplexer.h"

class ModelFileReader {
public:
    explicit ModelFileReader(const engine::Path& path);
    // None at the end. BadRecord, with words for the person: this is no model, or it breaks off.
    std::unique_ptr<QCommand> Next();
    // At the end: the file had no "modelcomplete", without which nothing shows. One was added.
    bool MayLackParts() const { return was_completed; }

private:
    struct Bytes : IBinaryConnection {
        explicit Bytes(const engine::Path& path) : file(path) {}
        int Receive(std::span<uint8_t> input) override;
        void SendAll(std::span<const uint8_t>) override {}
        void Shutdown() override {}
        engine::FileReader file;
    };
    // Of a record's text. More than any that is written, and no danger to the memory.
    static constexpr size_t LONGEST_TEXT = 512u << 20;

    Bytes bytes;
    Demultiplexer records;
    bool has_begun = false, has_model = false, was_completed = false, is_whole = false;
    std::unique_ptr<QCommand> next; // read already; none: it comes from the file
};
