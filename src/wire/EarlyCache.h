#pragma once
// Bodies of records kept from earlier loads. While a model loads, the desktop may send a record as
// "cache": its text and the checksum of its body. If the body is here, nothing more is sent;
// otherwise it is asked for, and follows as "fcache". Records reach the queue in the order in which
// they came, each with its body.
//
// More than a gigabyte of records behind one body ends the connection: the peer has forgotten it.
//
// The cache belongs to the reader thread and ends with "texturescomplete": its last answer leaves
// before that record is queued.

#include <chrono>
#include <deque>
#include <functional>
#include <memory>
#include <optional>
#include <span>
#include <string>

#include "core/BoundedSizeQueue.h"
#include "engine/platform/Files.h"
#include "wire/KBase.h"
#include "wire/QCommand.h"

class EarlyCache {
public:
    using DataSender = std::function<void(const KBase&)>; // writes at once
    using Queue = BoundedSizeQueue<std::unique_ptr<QCommand>>;
    using Time = std::chrono::system_clock::time_point;

    struct KCacheReqGet : KBase {
        std::string cmd = "fcache";
        int get = 0; // 0: the first record of a connection. 1: send the body
    };
    struct KCacheReqSkip : KBase {
        std::string cmd = "fcache";
        int skip = 0; // the last so many need no body
    };
    struct KCacheReqSkipGet : KBase {
        std::string cmd = "fcache";
        int skip = 0, get = 0;
    };

    explicit EarlyCache(DataSender data_sender);

    // Reader thread. False: the queue is closed. BadRecord: the peer broke the rules above.
    bool Th_Enqueue(std::unique_ptr<QCommand> command, Queue& in_queue);

    Time StartTime() const { return utc_start_time; }
    // Deletes the bodies used longest ago if the folder has become too large, on a thread of its
    // own; none that were used since `start`.
    static void StartCleanup(Time start);
    static void Th_CleanupCache(Time start);
    static engine::Path CacheDir();

private:
    struct MoreWaiting {
        std::unique_ptr<QCommand> cmd;
        std::string wait_hash; // the awaited body's name; empty: complete
        int64_t size = 0;      // as it was counted
    };

    MoreWaiting ReplyToIncomingCacheMessage(const QCommand& cache);
    bool GotBody(const QCommand& fcache, Queue& in_queue);
    void SendSkip();

    static std::string Checksum2Hash(std::span<const uint8_t> checksum);
    static std::optional<RawBytes> TryLoadFromCache(const std::string& hash);
    static void WriteCache(const std::string& hash, std::span<const uint8_t> data);
    static bool DontNeedThisDataAtAll(const QCommand& command); // made for another platform

    DataSender data_sender;
    std::deque<MoreWaiting> waiting; // while not empty, its first record awaits its body
    int64_t waiting_size = 0;        // bytes, as each was counted when it came
    int skip_count = 0;              // found here since the last answer
    bool done = false;               // "texturescomplete" has come
    const Time utc_start_time;
};
BOOST_DESCRIBE_STRUCT(EarlyCache::KCacheReqGet, (KBase), (cmd, get))
BOOST_DESCRIBE_STRUCT(EarlyCache::KCacheReqSkip, (KBase), (cmd, skip))
BOOST_DESCRIBE_STRUCT(EarlyCache::KCacheReqSkipGet, (KBase), (cmd, skip, get))
