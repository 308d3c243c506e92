#include "wire/GenericThreadConnection.h"

#include <fstream>
#include <thread>

#include <fcntl.h>
#include <sys/stat.h>

#include "Patience.h"
#include "core/RunTest.h"
#include "peers/Models.h"
#include "wire/Demultiplexer.h"
#include "wire/EarlyCache.h"
#include "wire/KApplyGeometry.h"
#include "wire/KSimpleCommand.h"
#include "wire/LogLines.h"
#include "wire/MemoryConnection.h"

using namespace engine;

namespace {

struct KTestPosition : KBase {
    std::string cmd = "pos";
    int number = 0;
    bool LogOutboundPacket() const override { return false; }
    bool IsPositionPacket() const override { return true; }
};
BOOST_DESCRIBE_STRUCT(KTestPosition, (KBase), (cmd, number))

class TestConnection : public GenericThreadConnection {
protected:
    std::string ClassName() const override { return "TestConnection"; }
    void LogOutboundPacket(const std::string& json) override { Log::Info("sent " + json); }
};

class Connection : public RunTest {
protected:
    ~Connection() override
    {
        if (connection)
            connection->Shutdown();
    }
    void Start(bool early = false)
    {
        connection = std::make_shared<TestConnection>();
        connection->Start(bytes, early);
    }
    std::unique_ptr<QCommand> Next()
    {
        const auto end = std::chrono::steady_clock::now() + PATIENCE;
        while (std::chrono::steady_clock::now() < end) {
            if (auto command = connection->GetCommand())
                return command;
            std::this_thread::sleep_for(std::chrono::milliseconds(1));
        }
        ADD_FAILURE() << "no record came";
        return std::make_unique<QCommand>();
    }
    static bool Eventually(const std::function<bool()>& holds)
    {
        const auto end = std::chrono::steady_clock::now() + PATIENCE;
        while (!holds() && std::chrono::steady_clock::now() < end)
            std::this_thread::sleep_for(std::chrono::milliseconds(1));
        return holds();
    }

    std::shared_ptr<MemoryConnection> bytes = std::make_shared<MemoryConnection>();
    std::shared_ptr<TestConnection> connection;
};

TEST_F(Connection, RecordsAreTheSameHoweverTheyArrive)
{
    std::vector<peers::Frame> frames = peers::MakeSquare().frames;
    frames.push_back({{{"cmd", "debug"}, {"name", std::string(100'000, 'x')}}, {}});
    frames.push_back({{{"cmd", "texture"}}, peers::Bytes(50'000, 0)});
    peers::Bytes all;
    for (const auto& frame : frames)
        for (uint8_t byte : peers::Pack(frame))
            all.push_back(byte);

    for (size_t piece : {size_t{1}, size_t{997}, size_t{8192}, all.size()}) {
        MemoryConnection source;
        for (size_t at = 0; at < all.size(); at += piece)
            source.Arrive(peers::Bytes(
                all.begin() + static_cast<ptrdiff_t>(at),
                all.begin() + static_cast<ptrdiff_t>(std::min(at + piece, all.size()))));
        source.End();
        Demultiplexer demultiplexer(source);
        for (const auto& frame : frames) {
            auto command = demultiplexer.Next();
            ASSERT_TRUE(command);
            EXPECT_EQ(command->cmd, frame.record["cmd"]);
            EXPECT_EQ(command->name, frame.record.value("name", ""));
            EXPECT_EQ(peers::Bytes(command->rawdata.begin(), command->rawdata.end()), frame.raw);
        }
        EXPECT_FALSE(demultiplexer.Next());
        EXPECT_EQ(demultiplexer.total_bytes, static_cast<int64_t>(all.size()));
    }
}

TEST_F(Connection, ATextWithoutEndIsGivenUp)
{
    LogLines log;
    MemoryConnection source;
    for (int i = 0; i < 100; i++)
        source.Arrive(peers::Bytes(10'000, ' '));
    Demultiplexer demultiplexer(source, 100'000);
    EXPECT_FALSE(demultiplexer.Next());
    EXPECT_TRUE(log.Has("text is longer than"));
    EXPECT_LT(demultiplexer.total_bytes, 200'000);
}

TEST_F(Connection, AnAnnouncedPayloadCostsNothingBeforeItComes)
{
    auto resident = [] {
        size_t size, pages;
        std::ifstream("/proc/self/statm") >> size >> pages;
        return pages * 4096;
    };
    MemoryConnection source;
    source.Arrive({{{"cmd", "texture"}, {"rawlength", 2147483647}}, peers::Bytes(100, 1)});
    std::thread end([&] {
        std::this_thread::sleep_for(std::chrono::milliseconds(20));
        source.End();
    });
    const size_t before = resident();
    size_t during = 0;
    std::thread look([&] {
        std::this_thread::sleep_for(std::chrono::milliseconds(10));
        during = resident();
    });
    EXPECT_FALSE(Demultiplexer(source).Next());
    look.join();
    end.join();
    EXPECT_LT(during, before + (size_t{1} << 30));
}

TEST_F(Connection, AnEndInsideARecordDropsItAndSaysDisconnected)
{
    Start();
    bytes->Arrive({{{"cmd", "debug"}}, {}});
    bytes->Arrive({{{"cmd", "texture"}, {"rawlength", 8}}, {1, 2}});
    bytes->End();
    EXPECT_EQ(Next()->cmd, "debug");
    EXPECT_EQ(Next()->cmd, "disconnected");
    EXPECT_TRUE(connection->IsDisconnected());
}

TEST_F(Connection, BadJsonIsShownEscapedAndClosesTheLink)
{
    LogLines log;
    Start();
    bytes->Arrive(peers::Bytes{'{', '<', '\n', 0});
    EXPECT_EQ(Next()->cmd, "disconnected");
    EXPECT_TRUE(log.Has("invalid JSON: {<60><10>"));
    EXPECT_TRUE(bytes->WasShutDown());
    EXPECT_EQ(GenericThreadConnection::_Escape("a<b\n", 2), "a<60>");
}

TEST_F(Connection, LoadsThatBreakOffDontFillTheDisk)
{
    std::filesystem::create_directories(EarlyCache::CacheDir());
    for (int i = 0; i < 130; i++) {
        const Path file = EarlyCache::CacheDir() / std::to_string(i);
        std::ofstream(file).close();
        std::filesystem::resize_file(file, 1'000'000);
        const timespec long_ago[2]{{1'000'000 + i, 0}, {1'000'000 + i, 0}};
        ASSERT_EQ(utimensat(AT_FDCWD, file.c_str(), long_ago, 0), 0);
    }
    Start(true);
    bytes->Arrive({{{"cmd", "clearmodel"}}, {}});
    bytes->End();
    EXPECT_TRUE(Eventually([] { return ListFiles(EarlyCache::CacheDir()).size() < 125; }));
}

TEST_F(Connection, EditsLeaveInOrderBeforeTheNewestPosition)
{
    Start(true); // nothing leaves until the writer starts
    bytes->Arrive({{{"cmd", "texturescomplete"}}, {}});
    for (int number : {1, 2}) {
        auto position = NewRecord<KTestPosition>();
        position->number = number;
        connection->SendObj(position);
    }
    connection->SendObjs({KSimpleCommand::edit_delete(), KApplyGeometry::Named("Erase")});
    EXPECT_EQ(Next()->cmd, "texturescomplete");
    EXPECT_EQ(bytes->Sent(1).size(), 1u);
    connection->StopEarlyMessageMode();
    connection->StopEarlyMessageMode(); // harmless
    auto sent = bytes->Sent(4);
    ASSERT_EQ(sent.size(), 4u);
    EXPECT_EQ(sent[0].dump(), R"({"cmd":"fcache","get":0})");
    EXPECT_EQ(sent[1].dump(), R"({"cmd":"edit_delete"})");
    EXPECT_EQ(sent[2].dump(), R"({"cmd":"apply","op_name":"Erase","selected":0})");
    EXPECT_EQ(sent[3].dump(), R"({"cmd":"pos","number":2})");
}

TEST_F(Connection, AFailedSendingEndsTheLink)
{
    Start();
    bytes->FailSending(); // while the reader waits for bytes that never come
    connection->SendObj(KSimpleCommand::edit_delete());
    EXPECT_TRUE(Eventually([&] { return connection->IsDisconnected(); }));
    EXPECT_EQ(Next()->cmd, "disconnected");
    std::weak_ptr<TestConnection> threads = connection;
    connection.reset();
    EXPECT_TRUE(Eventually([&] { return threads.expired(); })) << "a thread still runs";
}

TEST_F(Connection, AReaderInAFullQueueEndsAtShutdown)
{
    Start();
    for (int i = 0; i < 25; i++)
        bytes->Arrive({{{"cmd", "texture"}}, peers::Bytes(1 << 20, 1)});
    EXPECT_EQ(Next()->cmd, "texture");
    ASSERT_TRUE(Eventually([&] { return bytes->Waiting() == 4; })); // 20 MiB are queued
    connection->Shutdown();
    EXPECT_FALSE(connection->GetCommand());
    std::weak_ptr<TestConnection> threads = connection;
    connection.reset();
    EXPECT_TRUE(Eventually([&] { return threads.expired(); })) << "the reader still waits";
}

} // namespace
