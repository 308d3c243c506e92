#pragma once
// A cloud model as the byte stream that a desktop would send: compressed blocks go in, from the
// cache of the last visit and then from the server, which are kept for the next one.

#include <cstdint>
#include <memory>
#include <optional>
#include <string>
#include <vector>

#include "core/TwoEndedQueue.h"
#include "engine/platform/Files.h"
#include "wire/IBinaryConnection.h"

struct CloudCache {   // what is stored of a cloud model
    int64_t size = 0; // bytes
    bool complete = false;

    static std::optional<CloudCache> Find(const std::string& token); // none: never visited
    // None for a token that can't be a file's name: it may come from anybody.
    static std::optional<engine::Path> FileOf(const std::string& token);
    static void Trim(const std::string& keep_token); // the ten newest stay
};

class InflatedStream : public IBinaryConnection {
public:
    explicit InflatedStream(std::optional<engine::Path> cache_file); // none: keeps nothing
    ~InflatedStream() override;
    int64_t CachedSize() const { return cached_size; } // when it was opened
    bool CacheIsOpen() const { return cache_is_open; } // any thread

    void ZExec(std::vector<uint8_t> data, bool done); // the next block; done: the last one

    // ── The desktop link's threads ──
    int Receive(std::span<uint8_t> input) override;
    void SendAll(std::span<const uint8_t>) override {} // nobody listens there
    void Shutdown() override; // once it has returned, nothing more is written into the file

private:
    struct Incoming {
        std::vector<uint8_t> data;
        bool done = false;
    };
    struct Inflater;
    struct Cache;
    bool NextCompressedBlock(); // false: the stream has ended

    TwoEndedQueue<Incoming> incoming;
    std::unique_ptr<Inflater> inflater;
    std::unique_ptr<Cache> cache;
    int64_t cached_size = 0;
    std::atomic<bool> cache_is_open = false;
    std::vector<uint8_t> block; // is being inflated
};
