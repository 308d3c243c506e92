#include "wire/EarlyCache.h"

#include <algorithm>
#include <fstream>

#include "core/BkgndThread.h"
#include "engine/frame/Frame.h"
#include "wire/GenericThreadConnection.h"

using namespace engine;

namespace {

constexpr size_t CHECKSUM_LENGTH = 20;
constexpr int SKIPS_AT_ONCE = 16;
constexpr int64_t MOST_WAITING = 1 << 30;                              // bytes
constexpr uint64_t TRIM_ABOVE = 128'000'000, TRIM_BELOW = 120'000'000; // bytes

} // namespace

EarlyCache::EarlyCache(DataSender data_sender)
    : data_sender(std::move(data_sender)), utc_start_time(Clock::Date())
{
    std::error_code ignored; // without the folder every body is asked for
    std::filesystem::create_directories(CacheDir(), ignored);
    this->data_sender(*NewRecord<KCacheReqGet>());
}

bool EarlyCache::Th_Enqueue(std::unique_ptr<QCommand> command, Queue& in_queue)
{
    if (command->cmd == "fcache" && !waiting.empty())
        return GotBody(*command, in_queue);
    if (done && waiting.empty())
        return in_queue.LockEnqueue(std::move(command));
    if (command->cmd == "fcache")
        throw BadRecord("not expecting a 'fcache' message at this point");

    MoreWaiting next{std::move(command), {}};
    if (next.cmd->cmd == "cache" && !done)
        next = ReplyToIncomingCacheMessage(*next.cmd);
    if (next.cmd->cmd == "texturescomplete" && !done) {
        SendSkip();
        done = true;
    }
    if (waiting.empty() && next.wait_hash.empty())
        return in_queue.LockEnqueue(std::move(next.cmd));
    next.size = next.cmd->SizeEstimate();
    waiting_size += next.size;
    waiting.push_back(std::move(next));
    if (waiting_size > MOST_WAITING)
        throw BadRecord("too much waits for a body that doesn't come");
    return true;
}

bool EarlyCache::GotBody(const QCommand& fcache, Queue& in_queue)
{
    WriteCache(waiting.front().wait_hash, fcache.rawdata);
    waiting.front().cmd->rawdata = fcache.rawdata;
    waiting.front().wait_hash.clear();
    while (!waiting.empty() && waiting.front().wait_hash.empty()) {
        auto complete = std::move(waiting.front().cmd);
        waiting_size -= waiting.front().size;
        waiting.pop_front();
        if (!in_queue.LockEnqueue(std::move(complete)))
            return false;
    }
    return true;
}

EarlyCache::MoreWaiting EarlyCache::ReplyToIncomingCacheMessage(const QCommand& cache)
{
    if (cache.rawdata.size() < CHECKSUM_LENGTH)
        throw BadRecord("'cache' command too short");
    const std::span<const uint8_t> payload(cache.rawdata);
    std::string hash = Checksum2Hash(payload.first(CHECKSUM_LENGTH));
    const auto text = payload.subspan(CHECKSUM_LENGTH);
    MoreWaiting answered{std::make_unique<QCommand>(), {}};
    GenericThreadConnection::FromJsonOverwrite(
        {reinterpret_cast<const char*>(text.data()), text.size()}, *answered.cmd);

    bool found = DontNeedThisDataAtAll(*answered.cmd);
    if (!found) {
        if (auto body = TryLoadFromCache(hash)) {
            answered.cmd->rawdata = std::move(*body);
            found = true;
        }
    }
    if (found) {
        if (++skip_count == SKIPS_AT_ONCE)
            SendSkip();
        return answered;
    }
    if (skip_count == 0) {
        auto request = NewRecord<KCacheReqGet>();
        request->get = 1;
        data_sender(*request);
    } else {
        auto request = NewRecord<KCacheReqSkipGet>();
        request->skip = std::exchange(skip_count, 0);
        request->get = 1;
        data_sender(*request);
    }
    answered.wait_hash = std::move(hash);
    return answered;
}

void EarlyCache::SendSkip()
{
    if (skip_count == 0)
        return;
    auto request = NewRecord<KCacheReqSkip>();
    request->skip = std::exchange(skip_count, 0);
    data_sender(*request);
}

bool EarlyCache::DontNeedThisDataAtAll(const QCommand& command)
{
    return command.cmd == "custom_scene_data" && command.name != "android_s.unitybundle" &&
           command.name != "android_t.unitybundle";
}

// ── The folder ──

Path EarlyCache::CacheDir()
{
    return DataFolder() / "lcache";
}

std::string EarlyCache::Checksum2Hash(std::span<const uint8_t> checksum)
{
    constexpr char DIGITS[] = "0123456789abcdef";
    std::string hash;
    for (uint8_t byte : checksum) {
        hash += DIGITS[byte >> 4];
        hash += DIGITS[byte & 15];
    }
    return hash;
}

std::optional<RawBytes> EarlyCache::TryLoadFromCache(const std::string& hash)
{
    const Path path = CacheDir() / hash;
    try {
        FileReader file(path);
        if (file.Size() == 0)
            return std::nullopt; // the battery ran out before the disk had it
        RawBytes body = RawBytes::Uncleared(file.Size());
        for (auto rest = body.Writable(); !rest.empty();) {
            const size_t count = file.Read(rest);
            if (count == 0)
                return std::nullopt;
            rest = rest.subspan(count);
        }
        MarkUsed(path); // or trimming deletes what this load needs
        return body;
    } catch (const std::exception&) { // then it is asked for
        return std::nullopt;
    }
}

void EarlyCache::WriteCache(const std::string& hash, std::span<const uint8_t> data)
{
    const Path path = CacheDir() / hash;
    Path unfinished = path;
    unfinished += "~";
    try {
        std::ofstream file(unfinished, std::ios::binary | std::ios::trunc);
        file.write(reinterpret_cast<const char*>(data.data()),
                   static_cast<std::streamsize>(data.size()));
        file.close();
        if (!file)
            throw std::runtime_error("can't write " + unfinished.string());
        ReplaceFile(unfinished, path);
        MarkUsed(path);
    } catch (const std::exception& failure) {
        Log::Warning("a body wasn't kept for the next load: " + std::string(failure.what()));
        std::error_code ignored;
        std::filesystem::remove(unfinished, ignored);
    }
}

void EarlyCache::StartCleanup(Time start)
{
    BkgndThread::Start("trim lcache", [start] { Th_CleanupCache(start); });
}

void EarlyCache::Th_CleanupCache(Time start)
{
    std::vector<FileEntry> files = ListFiles(CacheDir());
    uint64_t total = 0;
    for (const FileEntry& file : files)
        total += file.size;
    if (total <= TRIM_ABOVE)
        return;
    std::stable_sort(files.begin(), files.end(),
                     [](const FileEntry& a, const FileEntry& b) { return a.used < b.used; });
    for (const FileEntry& file : files) {
        if (file.used > start || total < TRIM_BELOW)
            return;
        std::error_code ignored; // another connection's trimming may have been faster
        std::filesystem::remove(CacheDir() / file.name, ignored);
        total -= file.size;
    }
}
