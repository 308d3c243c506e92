#include "wire/EarlyCache.h"

#include <fstream>

#include <fcntl.h>
#include <sys/stat.h>

#include "core/RunTest.h"
#include "peers/Frames.h"

using namespace engine;

namespace {

// One connection's cache, without threads: records in, answers and the queue out.
class Cache : public RunTest {
protected:
    void Arrive(std::string json, const std::string& raw = {})
    {
        auto command = std::make_unique<QCommand>();
        FromJson(json, *command);
        command->rawdata = RawBytes({reinterpret_cast<const uint8_t*>(raw.data()), raw.size()});
        cache.Th_Enqueue(std::move(command), queue);
    }
    void ArriveCached(const std::string& json, char checksum)
    {
        Arrive(R"({"cmd":"cache"})", std::string(20, checksum) + json);
    }
    // "cmd:name=payload" of all that reached the queue.
    std::vector<std::string> Queued()
    {
        std::vector<std::string> all;
        while (auto command = queue.LockNonBlockingDequeue())
            all.push_back((*command)->cmd + ":" + (*command)->name + "=" +
                          std::string((*command)->rawdata.begin(), (*command)->rawdata.end()));
        return all;
    }
    std::vector<std::string> Sent() { return std::exchange(sent, {}); }

    std::vector<std::string> sent;
    EarlyCache::Queue queue{1 << 30};
    EarlyCache cache{[this](const KBase& packet) { sent.push_back(packet.ToJson()); }};
};
using Texts = std::vector<std::string>;

TEST_F(Cache, RecordsKeepTheirOrderWhileABodyIsAwaited)
{
    EXPECT_EQ(Sent(), Texts{R"({"cmd":"fcache","get":0})"});
    ArriveCached(R"({"cmd":"texture","name":"known"})", 'k');
    EXPECT_EQ(Sent(), Texts{R"({"cmd":"fcache","get":1})"});
    Arrive(R"({"cmd":"fcache"})", "body");
    EXPECT_EQ(Queued(), Texts{"texture:known=body"});

    ArriveCached(R"({"cmd":"texture","name":"known again"})", 'k');
    ArriveCached(R"({"cmd":"texture","name":"new"})", 'n');
    EXPECT_EQ(Sent(), Texts{R"({"cmd":"fcache","skip":1,"get":1})"});
    Arrive(R"({"cmd":"debug","name":"1"})");
    ArriveCached(R"({"cmd":"texture","name":"newer"})", 'm');
    ArriveCached(R"({"cmd":"texture","name":"hit"})", 'k');
    EXPECT_EQ(Queued(), Texts{"texture:known again=body"});
    Arrive(R"({"cmd":"fcache"})", "N");
    EXPECT_EQ(Queued(), (Texts{"texture:new=N", "debug:1="}));
    Arrive(R"({"cmd":"fcache"})", "M");
    EXPECT_EQ(Queued(), (Texts{"texture:newer=M", "texture:hit=body"}));
}

TEST_F(Cache, EndsWithTexturesCompleteAndLeavesLaterRecordsAlone)
{
    ArriveCached(R"({"cmd":"texture"})", 'k');
    Arrive(R"({"cmd":"fcache"})", "body");
    Sent();
    for (int i = 0; i < 40; i++)
        ArriveCached(R"({"cmd":"texture"})", 'k');
    // Another platform's scene needs no body and gets none.
    ArriveCached(R"({"cmd":"custom_scene_data","name":"windows_s.unitybundle"})", 'w');
    Arrive(R"({"cmd":"texturescomplete"})");
    EXPECT_EQ(Sent(), (Texts{R"({"cmd":"fcache","skip":16})", R"({"cmd":"fcache","skip":16})",
                             R"({"cmd":"fcache","skip":9})"}));
    Queued();
    // The writer thread sends from here on: the reader must not.
    ArriveCached(R"({"cmd":"texture"})", 'x');
    EXPECT_EQ(Queued(), Texts{"cache:=" + std::string(20, 'x') + R"({"cmd":"texture"})"});
    EXPECT_TRUE(Sent().empty());
}

TEST_F(Cache, RefusesWhatBreaksTheRules)
{
    EXPECT_THROW(Arrive(R"({"cmd":"fcache"})", "body"), BadRecord);
    EXPECT_THROW(Arrive(R"({"cmd":"cache"})", "too short"), BadRecord);
    EXPECT_THROW(ArriveCached("{no json", 'k'), BadRecord);
}

TEST_F(Cache, WhatWaitsForABodyEndsWithTheMemoryForIt)
{
    auto megabytes = [&](int count) {
        auto command = std::make_unique<QCommand>();
        command->cmd = "debug";
        command->rawdata = RawBytes::Uncleared(size_t(count) << 20); // takes no memory unwritten
        cache.Th_Enqueue(std::move(command), queue);
    };
    // What has left counts no more.
    for (int i = 0; i < 3; i++) {
        ArriveCached(R"({"cmd":"texture"})", char('a' + i));
        megabytes(900);
        Arrive(R"({"cmd":"fcache"})", "body");
        while (queue.LockNonBlockingDequeue()) {
        }
    }
    ArriveCached(R"({"cmd":"texture"})", 'n');
    megabytes(900);
    EXPECT_THROW(megabytes(200), BadRecord);
}

TEST_F(Cache, ABodyThatTheDiskLostIsAskedForAgain)
{
    ArriveCached(R"({"cmd":"texture"})", 'k');
    Arrive(R"({"cmd":"fcache"})", "body");
    for (const FileEntry& file : ListFiles(EarlyCache::CacheDir()))
        std::filesystem::resize_file(EarlyCache::CacheDir() / file.name, 0);
    Sent();
    ArriveCached(R"({"cmd":"texture"})", 'k');
    EXPECT_EQ(Sent(), Texts{R"({"cmd":"fcache","get":1})"});
}

TEST_F(Cache, AFolderThatCantBeMadeOnlyCostsTheTransfer)
{
    std::filesystem::remove_all(EarlyCache::CacheDir());
    std::ofstream(EarlyCache::CacheDir()) << "a file of that name";
    for (int i = 0; i < 2; i++) {
        ArriveCached(R"({"cmd":"texture"})", 'k');
        Arrive(R"({"cmd":"fcache"})", "body");
    }
    EXPECT_EQ(Queued(), (Texts{"texture:=body", "texture:=body"}));
}

TEST_F(Cache, TrimmingSparesWhatThisLoadUsed)
{
    const auto now = time(nullptr);
    for (int i = 0; i < 130; i++) {
        const Path file = EarlyCache::CacheDir() / std::to_string(1000 + i);
        std::ofstream(file).close();
        std::filesystem::resize_file(file, 1'000'000);
        // The first twenty are the oldest, but this load uses them.
        const timespec times[2]{{now - 10'000 + i, 0}, {now - 10'000 + i, 0}};
        ASSERT_EQ(utimensat(AT_FDCWD, file.c_str(), times, 0), 0);
        if (i < 20)
            MarkUsed(file);
    }
    EarlyCache::Th_CleanupCache(Clock::Date() - std::chrono::seconds(100));
    EXPECT_EQ(ListFiles(EarlyCache::CacheDir()).size(), 119u);
    for (int i = 0; i < 20; i++)
        EXPECT_TRUE(std::filesystem::exists(EarlyCache::CacheDir() / std::to_string(1000 + i)));
    EXPECT_FALSE(std::filesystem::exists(EarlyCache::CacheDir() / "1030"));
    EXPECT_TRUE(std::filesystem::exists(EarlyCache::CacheDir() / "1031"));
}

} // namespace
