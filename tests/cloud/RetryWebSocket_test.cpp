#include "cloud/RetryWebSocket.h"

#include <future>

#include <gmock/gmock.h>

#include "cloud/ChannelServer.h"
#include "core/RunTest.h"
#include "engine/frame/Drive.h"
#include "engine/frame/Frame.h"
#include "wire/LogLines.h"

using namespace engine;

namespace {

class Channels : public RunTest {
protected:
    Channels()
    {
        inner::SettleFrames(10);
        channel->on_message = [this](std::span<const uint8_t> bytes, bool) {
            std::lock_guard hold(lock);
            arrived.emplace_back(bytes.begin(), bytes.end());
        };
        channel->on_error = [this](const std::string& why) { error = why; };
        channel->on_close = [this] { closed = true; };
    }
    ~Channels() override
    {
        channel->Close();
        Until([this] { return closed; }); // its handlers write here
        inner::SettleFrames(0);
    }

    void Open() // up to the server's greeting
    {
        channel->Connect(server.Address() + "/room?uid=1");
        socket = server.Socket();
        EXPECT_EQ(server.PathOf(socket), "/room?uid=1&rws=1");
    }
    void Greet() { server.Say(socket, R"(@{"cmd":"hello","rws":"my-secret","gtimeout":35})"); }
    std::string Next() // what the server hears; the channel's own numbers aside
    {
        for (;;) {
            const auto next = server.Next();
            if (!next)
                return "nothing";
            if (!next->is_text || next->bytes.size() < 2 || next->bytes[0] != '@' ||
                next->bytes == "@-1")
                return next->bytes;
        }
    }
    void Pass(double seconds)
    {
        constexpr double STEP = 0.5;
        for (; seconds > 0; seconds -= STEP) {
            inner::Settle();
            Frame::Step(STEP);
        }
        inner::Settle();
    }
    template <class Holds>
    bool Until(Holds holds)
    {
        const auto end = std::chrono::steady_clock::now() + PATIENCE;
        while (!holds()) {
            if (std::chrono::steady_clock::now() > end)
                return false;
            RunPosted();
            std::this_thread::yield();
        }
        return true;
    }
    void Reconnect() // after a cut
    {
        server.Cut(socket);
        ASSERT_TRUE(Until([&] {
            Pass(0.5);
            return server.HasNewSocket();
        }));
        socket = server.Socket();
        EXPECT_EQ(server.PathOf(socket), "/room?uid=1&rws=my-secret");
    }

    ChannelServer server;
    int socket = 0;
    std::mutex lock;
    std::vector<std::string> arrived;
    std::string error;
    bool closed = false;
    std::shared_ptr<RetryWebSocket> channel = std::make_shared<RetryWebSocket>();
};

std::vector<uint8_t> Bytes(size_t count)
{
    std::vector<uint8_t> bytes(count);
    for (size_t i = 0; i < count; ++i)
        bytes[i] = uint8_t(i * 7 + i / 256);
    return bytes;
}

} // namespace

// Their handlers use what the run takes down at its end.
TEST_F(Channels, HaveEndedWhenTheRunHas)
{
    std::atomic<bool> entered = false, left = false;
    channel->on_message = [&](std::span<const uint8_t>, bool) {
        entered = true;
        std::this_thread::sleep_for(std::chrono::milliseconds(200));
        left = true;
    };
    Open();
    Greet();
    server.Say(socket, "word");
    EXPECT_TRUE(Until([&] { return entered.load(); }));
    EndRun();
    EXPECT_TRUE(left);
    EXPECT_TRUE(Until([&] { return left.load(); }));
}

TEST_F(Channels, CutLongStreamsIntoPieces)
{
    Open();
    Greet();
    const std::vector<std::vector<size_t>> cases{
        {30720}, {24576, 6145}, {24576, 24576, 24576}, {24576, 24576, 24576, 1}};
    for (const auto& pieces : cases) {
        size_t all = 0;
        for (const size_t piece : pieces)
            all += piece;
        const auto bytes = Bytes(all);
        channel->SendInPieces(bytes);
        std::string joined;
        for (const size_t piece : pieces) {
            const std::string next = Next();
            EXPECT_EQ(next.size(), piece) << "of " << all;
            joined += next;
        }
        EXPECT_EQ(joined, std::string(bytes.begin(), bytes.end()));
    }
}

TEST_F(Channels, SendWhatWaitedForTheGreetingInOrder)
{
    Open();
    channel->Send("first");
    EXPECT_THROW(channel->Send("@second"), std::logic_error);
    channel->SendMessage(std::vector<uint8_t>{'@', '2'}); // bytes may begin as they like
    Greet();
    EXPECT_EQ(Next(), "first");
    EXPECT_EQ(server.Next()->bytes, "@2");
}

TEST_F(Channels, GoOnWhereTheLineBrokeAndKeepTheirKeySecret)
{
    LogLines log;
    Open();
    Greet();
    for (const char* text : {"one", "two", "three"})
        channel->Send(text);
    for (int i = 0; i < 3; ++i)
        Next();
    server.Say(socket, "hello");
    ASSERT_TRUE(Until([&] {
        std::lock_guard hold(lock);
        return arrived.size() == 1;
    }));
    Reconnect();
    server.Say(socket, R"(@{"cmd":"reconnect","ack":2})");
    EXPECT_EQ(server.Next()->bytes, "@1"); // what has arrived here
    EXPECT_EQ(Next(), "three");
    channel->Send("four");
    EXPECT_EQ(Next(), "four");
    EXPECT_FALSE(log.Has("my-secret"));
    EXPECT_TRUE(log.Has("hello"));
}

TEST_F(Channels, EndAtAnAnswerThatCantBe)
{
    Open();
    Greet();
    channel->Send("one");
    Next();
    Reconnect();
    server.Say(socket, R"(@{"cmd":"reconnect","ack":1000})");
    EXPECT_EQ(Next(), "@-1");
    ASSERT_TRUE(server.WaitForEnd(socket));
    EXPECT_TRUE(server.HasHeardAll()) << "it has said more than goodbye";
    ASSERT_TRUE(Until([&] { return closed; }));
    EXPECT_EQ(error, "bogus ACK (too large)");
    EXPECT_TRUE(channel->IsClosed());
    Pass(10);
    EXPECT_FALSE(server.HasNewSocket());
}

// A handler may wait for the main thread, which may close the channel.
TEST_F(Channels, CanBeClosedWhileAHandlerWaits)
{
    std::promise<void> entered, leave;
    channel->on_message = [&](std::span<const uint8_t>, bool) {
        entered.set_value();
        leave.get_future().wait();
    };
    Open();
    Greet();
    server.Say(socket, "much to do");
    ASSERT_EQ(entered.get_future().wait_for(PATIENCE), std::future_status::ready);
    auto closing = std::async(std::launch::async, [&] { channel->Close(); });
    EXPECT_EQ(closing.wait_for(PATIENCE), std::future_status::ready);
    leave.set_value();
    EXPECT_TRUE(Until([&] { return closed; }));
}
