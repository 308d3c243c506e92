#include "cloud/InflatedStream.h"

#include <algorithm>
#include <filesystem>
#include <fstream>
#include <mutex>

#include <zlib.h>

#include "engine/frame/Log.h"

using namespace engine;
namespace fs = std::filesystem;

namespace {

constexpr const char *CACHE = ".modelcache", *COMPLETE = ".complete";
constexpr size_t READ_AT_ONCE = 15000; // bytes

Path MarkerOf(const Path& cache_file)
{
    return cache_file.string() + COMPLETE;
}

void RemoveCache(const Path& file)
{
    std::error_code ignored;
    fs::remove(MarkerOf(file), ignored); // first: it must not speak for another file
    fs::remove(file, ignored);
}

} // namespace

// ── Files ──

std::optional<Path> CloudCache::FileOf(const std::string& token)
{
    constexpr size_t LONGEST = 100;
    auto allowed = [](unsigned char c) {
        return (c >= '0' && c <= '9') || (c >= 'a' && c <= 'z') || (c >= 'A' && c <= 'Z') ||
               c == '-' || c == '_';
    };
    if (token.empty() || token.size() > LONGEST || !std::ranges::all_of(token, allowed))
        return std::nullopt;
    return DataFolder() / (token + CACHE);
}

std::optional<CloudCache> CloudCache::Find(const std::string& token)
{
    const auto file = FileOf(token);
    std::error_code missing;
    const auto size = file ? fs::file_size(*file, missing) : 0;
    if (!file || missing)
        return std::nullopt;
    return CloudCache{int64_t(size), fs::exists(MarkerOf(*file), missing)};
}

void CloudCache::Trim(const std::string& keep_token)
{
    constexpr size_t OTHERS = 9;
    auto lower = [](std::string text) {
        std::ranges::transform(text, text.begin(), [](unsigned char c) { return tolower(c); });
        return text;
    };
    Guarded([&] {
        auto files = ListFiles(DataFolder(), CACHE);
        std::erase_if(files, [&](const FileEntry& file) {
            return lower(file.name) == lower(keep_token + CACHE);
        });
        std::ranges::stable_sort(files, {}, &FileEntry::written);
        for (size_t i = 0; i + OTHERS < files.size(); ++i) {
            Log::Info("Clear old cache file: " + files[i].name);
            RemoveCache(DataFolder() / files[i].name);
        }
    });
}

// The file is read up to where it ended when it was opened, then it grows.
struct InflatedStream::Cache {
    std::mutex lock; // guards all: the stream ends on another thread
    Path path;
    std::fstream file;
    int64_t unread = 0;

    std::vector<uint8_t> Read()
    {
        std::lock_guard hold(lock);
        std::vector<uint8_t> bytes(size_t(std::min<int64_t>(unread, READ_AT_ONCE)));
        if (bytes.empty() || !file.is_open())
            return {};
        file.read(reinterpret_cast<char*>(bytes.data()), std::streamsize(bytes.size()));
        bytes.resize(size_t(file.gcount()));
        unread = bytes.empty() ? 0 : unread - int64_t(bytes.size());
        return bytes;
    }
    // False: nothing more will be kept.
    bool Append(const std::vector<uint8_t>& data, bool done)
    {
        std::lock_guard hold(lock);
        if (!file.is_open())
            return false;
        file.clear();
        file.seekp(0, std::ios::end);
        file.write(reinterpret_cast<const char*>(data.data()), std::streamsize(data.size()));
        file.flush();
        const bool good = bool(file);
        if (good && !done)
            return true;
        Log::Info("Cache file: " + std::to_string(file.tellp()) + " bytes, " +
                  (good ? "complete" : "WRITE ERROR"));
        file.close();
        if (good)
            std::ofstream marker(MarkerOf(path));
        return false;
    }
    void Close()
    {
        std::lock_guard hold(lock);
        file.close();
    }
};

struct InflatedStream::Inflater {
    z_stream stream{};
    Inflater()
    {
        if (inflateInit(&stream) != Z_OK)
            throw std::bad_alloc();
    }
    ~Inflater() { inflateEnd(&stream); }
};

// ── The stream ──

InflatedStream::InflatedStream(std::optional<Path> cache_file)
    : inflater(std::make_unique<Inflater>()), cache(std::make_unique<Cache>())
{
    if (!cache_file)
        return;
    cache->path = *cache_file;
    std::ofstream(*cache_file, std::ios::app); // makes it
    cache->file.open(*cache_file, std::ios::in | std::ios::out | std::ios::binary);
    std::error_code missing;
    const auto size = fs::file_size(*cache_file, missing);
    if (!cache->file.is_open() || missing)
        return;
    cached_size = cache->unread = int64_t(size);
    cache_is_open = true;
}

InflatedStream::~InflatedStream() = default;

void InflatedStream::ZExec(std::vector<uint8_t> data, bool done)
{
    incoming.Enqueue({std::move(data), done});
}

void InflatedStream::Shutdown()
{
    cache->Close();
    cache_is_open = false;
    incoming.Close();
}

bool InflatedStream::NextCompressedBlock()
{
    block = cache->Read();
    if (block.empty()) {
        auto next = incoming.BlockDequeue();
        if (!next)
            return false;
        if (cache_is_open)
            cache_is_open = cache->Append(next->data, next->done);
        block = std::move(next->data);
    }
    inflater->stream.next_in = block.data();
    inflater->stream.avail_in = uInt(block.size());
    return true;
}

int InflatedStream::Receive(std::span<uint8_t> input)
{
    z_stream& stream = inflater->stream;
    for (;;) {
        stream.next_out = input.data();
        stream.avail_out = uInt(input.size());
        const int result = stream.avail_in > 0 ? inflate(&stream, Z_SYNC_FLUSH) : Z_BUF_ERROR;
        if (result == Z_STREAM_END)
            inflateReset(&stream); // what is left in the block begins the next one
        if (const size_t produced = input.size() - stream.avail_out)
            return int(produced);
        if (result != Z_OK && result != Z_STREAM_END && result != Z_BUF_ERROR) {
            Log::Error("a cloud model can't be inflated; its cache is deleted");
            Shutdown();
            if (!cache->path.empty())
                RemoveCache(cache->path); // the next visit loads it afresh
            return 0;
        }
        if (stream.avail_in == 0 && !NextCompressedBlock())
            return 0;
    }
}
