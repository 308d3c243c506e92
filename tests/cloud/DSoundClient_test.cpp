#include "cloud/DSoundClient.h"

#include <gmock/gmock.h>

#include "cloud/ChannelServer.h"
#include "core/RunTest.h"
#include "engine/frame/Frame.h"

using namespace engine;

namespace {

using Packet = std::vector<uint8_t>;

class VoiceServer : public RunTest {
protected:
    VoiceServer()
    {
        const size_t colon = server.Address().rfind(':');
        details = {"127.0.0.1", uint16_t(std::stoi(server.Address().substr(colon + 1))),
                   udp.Local().port, "room"};
        client = std::make_unique<DSoundClient>(voice, details);
        client->Connect();
        socket = server.Socket();
        EXPECT_EQ(server.PathOf(socket), "/v2");
        EXPECT_EQ(server.Next()->bytes, R"({"cmd":"join","room_key":"room"})");
    }
    ~VoiceServer() override
    {
        client = nullptr;
        DestroyNow(voice->object);
    }

    Packet Received() // the next datagram; none: it isn't there
    {
        Packet packet(100);
        Address from;
        packet.resize(size_t(std::max(udp.Receive(packet, from), 0)));
        return packet;
    }
    // Whether that becomes so.
    static bool IsBad(int id, bool bad)
    {
        const auto end = std::chrono::steady_clock::now() + PATIENCE;
        while (DSoundNetwork::IsBadConnection(id) != bad) {
            if (std::chrono::steady_clock::now() > end)
                return false;
            std::this_thread::yield();
        }
        return true;
    }
    bool ConnectsAnew()
    {
        const auto end = std::chrono::steady_clock::now() + PATIENCE;
        while (!server.HasNewSocket() && std::chrono::steady_clock::now() < end)
            client->KeepAlive(0.02f);
        return server.HasNewSocket();
    }
    // Seconds until a datagram comes; what the client does in each frame.
    float UntilOneComes(Packet& packet)
    {
        constexpr float FRAME = 0.02f;
        const auto end = std::chrono::steady_clock::now() + PATIENCE;
        for (float seconds = FRAME;; seconds += FRAME) {
            client->ReadMessages();
            client->KeepAlive(FRAME);
            packet = Received();
            if (!packet.empty() || std::chrono::steady_clock::now() > end)
                return seconds;
        }
    }

    ChannelServer server;
    UdpSocket udp{Address{0x7F000001, 0}};
    ClientConnectionDetails details;
    Ref<Voice> voice = SceneObject::Create("Voice")->Add<Voice>();
    std::unique_ptr<DSoundClient> client;
    int socket = 0;
};

} // namespace

TEST_F(VoiceServer, SeesEachOfItsTimeStampsAgainSoon)
{
    for (int i = 0; i < 300; ++i) // 6 s
        client->KeepAlive(0.02f);
    EXPECT_TRUE(Received().empty()) << "nobody could know whose it is";

    server.Say(socket, R"({"cmd":"key","key":[1,2,3]})");
    Packet packet;
    UntilOneComes(packet);
    EXPECT_EQ(packet, (Packet{1, 2, 3, 0x9F, Voice::MAGIC[1], 0, 0}));

    server.SendBytes(socket, std::string("\x9F\xC7\x01\x34\x12", 5));
    server.Say(socket, R"({"cmd":"bad","id":1})");
    ASSERT_TRUE(IsBad(1, true)); // so the stamp has arrived, too
    while (!Received().empty()) {
    }
    const float seconds = UntilOneComes(packet);
    EXPECT_EQ(packet, (Packet{1, 2, 3, 0x9F, Voice::MAGIC[1], 0x34, 0x12}));
    EXPECT_LE(seconds, 0.25f);
}

TEST_F(VoiceServer, SeesTheClientAgainAfterALostLine)
{
    server.Say(socket, R"({"cmd":"key","key":[1,2,3]})");
    Packet packet;
    UntilOneComes(packet);
    server.Cut(socket);
    ASSERT_TRUE(ConnectsAnew());
    socket = server.Socket();
    EXPECT_EQ(server.Next()->bytes, R"({"cmd":"join","room_key":"room"})");
    while (!Received().empty()) {
    }
    server.Say(socket, R"({"cmd":"key","key":[4,5,6]})");
    UntilOneComes(packet);
    EXPECT_EQ(packet, (Packet{4, 5, 6, 0x9F, Voice::MAGIC[1], 0, 0}));
}

TEST_F(VoiceServer, SaysWhoIsHardToHear)
{
    server.Say(socket, R"({"cmd":"bad","id":7})");
    EXPECT_TRUE(IsBad(7, true));
    EXPECT_FALSE(DSoundNetwork::IsBadConnection(8));
    server.Say(socket, R"({"cmd":"good","id":7})");
    EXPECT_TRUE(IsBad(7, false));
}

TEST_F(VoiceServer, SeesTheClientAgainWhenItsLineIsDead)
{
    client = std::make_unique<DSoundClient>(voice, details);
    client->silence = 1;
    client->Connect();
    server.Hold(server.Socket());
    EXPECT_TRUE(ConnectsAnew());
}

// As by a firewall that lets the WebSocket pass.
TEST_F(VoiceServer, KeepsTheClientWhoseDatagramsAreRefused)
{
    details.server_udp_port = UdpSocket(Address{0x7F000001, 0}).Local().port; // closed again
    client = std::make_unique<DSoundClient>(voice, details);
    client->Connect();
    socket = server.Socket();
    server.Say(socket, R"({"cmd":"key","key":[1,2,3]})");
    server.Say(socket, R"({"cmd":"bad","id":1})");
    ASSERT_TRUE(IsBad(1, true));   // so the key has arrived, too
    for (int i = 0; i < 1000; ++i) // 20 s
        client->KeepAlive(0.02f);
    server.Say(socket, R"({"cmd":"bad","id":2})");
    EXPECT_TRUE(IsBad(2, true)) << "it listens elsewhere";
}
