#include "cloud/DSoundClient.h"

#include "core/BkgndThread.h"
#include "core/SceneLoader.h"
#include "engine/platform/Json.h"
#include "link/NetworkConn.h"
#include "wire/GenericThreadConnection.h"

using namespace engine;

namespace {

// In place of a packet's first byte: its last two are a time stamp.
constexpr uint8_t FIRST_MAGIC_BYTE_V2 = 0x9F;
static_assert(FIRST_MAGIC_BYTE_V2 != Voice::MAGIC[0]);

constexpr float UNTIL_SEEN = 3, ONCE_SEEN = 45; // seconds between two signs of life
constexpr float ECHO_WITHIN = 0.2f;             // seconds, of a time stamp
constexpr float AGAIN = 3;                      // seconds after a connection
constexpr size_t LARGEST_DATAGRAM = 65536;

struct DSCommand {
    std::string cmd;
    std::vector<uint8_t> key;
    int id = 0;
};
struct SJoin {
    std::string cmd = "join", room_key;
};
BOOST_DESCRIBE_STRUCT(DSCommand, (), (cmd, key, id))
BOOST_DESCRIBE_STRUCT(SJoin, (), (cmd, room_key))

std::span<const uint8_t> BytesOf(const std::string& text)
{
    return {reinterpret_cast<const uint8_t*>(text.data()), text.size()};
}

} // namespace

struct DSoundClient::Link {
    using Packet = std::vector<uint8_t>;

    std::atomic<uint16_t> _v_timestamp = 0;
    std::atomic<bool> seen = false; // the server gets datagrams
    std::atomic<bool> failed = false, ended = false;

    std::mutex lock; // guards what follows
    std::unique_ptr<UdpSocket> udp;
    std::optional<Packet> client_key; // begins each datagram
    std::vector<Packet> received;     // by the WebSocket

    void Control(std::string_view text)
    {
        if (!text.starts_with('{'))
            return Log::Error("DSound: unexpected non-JSON message");
        const auto message = GenericThreadConnection::FromJson<DSCommand>(text);
        std::lock_guard hold(Bad().lock);
        if (message.cmd == "key") {
            std::lock_guard hold_key(lock);
            client_key = message.key;
        } else if (message.cmd == "udp_ready") {
            seen = true;
        } else if (message.cmd == "bad") {
            Bad().ids.insert(message.id);
        } else if (message.cmd == "good") {
            Bad().ids.erase(message.id);
        } else {
            Log::Warning("DSound message with unknown command '" + message.cmd + "'");
        }
    }

    std::span<const uint8_t> WithoutTimeStamp(std::span<uint8_t> packet)
    {
        constexpr size_t MARKED = 4; // bytes at least
        if (packet.size() < MARKED || packet[0] != FIRST_MAGIC_BYTE_V2)
            return packet;
        _v_timestamp = uint16_t(packet[packet.size() - 2] | packet[packet.size() - 1] << 8);
        packet[0] = Voice::MAGIC[0];
        return packet.first(packet.size() - 2);
    }
};

DSoundClient::BadConnections& DSoundClient::Bad()
{
    static RunState<BadConnections> bad;
    return *bad;
}

DSoundClient::DSoundClient(Ref<Voice> voice, ClientConnectionDetails addr)
    : voice(voice), addr(std::move(addr))
{
}

void DSoundClient::Connect()
{
    {
        std::lock_guard hold(Bad().lock);
        Bad().ids.clear();
    }
    link = std::make_shared<Link>();
    most_recently_sent_timestamp = 0;
    delay_before_keepalive_delay = delay_before_empty_packet = 0;
    delay_before_connecting = AGAIN;

    ws = std::make_unique<WebSocketClient>();
    ws->on_open = [link = link, addr = addr, voice = voice] {
        auto udp = std::make_unique<UdpSocket>(Address());
        udp->Connect(addr.server_host, addr.server_udp_port);
        {
            std::lock_guard hold(link->lock);
            link->udp = std::move(udp);
        }
        Log::Info("DSound connected");
        SceneLoader::OneShotEvent([voice] {
            if (voice)
                voice->Connected();
        });
    };
    ws->on_message = [link = link](std::span<const uint8_t> bytes, bool is_text) {
        if (is_text)
            return link->Control({reinterpret_cast<const char*>(bytes.data()), bytes.size()});
        std::lock_guard hold(link->lock);
        link->received.emplace_back(bytes.begin(), bytes.end());
    };
    ws->on_error = [link = link](const std::string& why) {
        Log::Warning("DSound WebSocket error: " + why);
        link->failed = true;
    };
    ws->on_close = [link = link] {
        Log::Info("DSound disconnected");
        link->ended = true;
    };
    ws->Connect("ws://" + addr.server_host + ":" + std::to_string(addr.server_tcp_port) + "/v2",
                silence);
    SJoin join;
    join.room_key = addr.room_key;
    ws->Send(BytesOf(ToJson(join)), true); // as soon as it is open
}

void DSoundClient::ReadMessages()
{
    std::vector<Link::Packet> packets;
    {
        std::lock_guard hold(link->lock);
        packets.swap(link->received);
        static thread_local std::vector<uint8_t> datagram(LARGEST_DATAGRAM);
        Address from;
        while (link->udp) {
            const int size = link->udp->Receive(datagram, from);
            if (size <= 0)
                break;
            packets.emplace_back(datagram.begin(), datagram.begin() + size);
        }
    }
    for (auto& packet : packets)
        if (voice)
            voice->Received(link->WithoutTimeStamp(packet));
}

std::vector<uint8_t> DSoundClient::WithTimeStamp(std::span<const uint8_t> before,
                                                 std::span<const uint8_t> packet)
{
    std::vector<uint8_t> out(before.begin(), before.end());
    out.insert(out.end(), packet.begin(), packet.end());
    out.at(before.size()) = FIRST_MAGIC_BYTE_V2;
    const uint16_t stamp = link->_v_timestamp;
    out.push_back(uint8_t(stamp));
    out.push_back(uint8_t(stamp >> 8));
    most_recently_sent_timestamp = stamp;
    return out;
}

void DSoundClient::SendReliable(std::span<const uint8_t> packet)
{
    ws->Send(WithTimeStamp({}, packet), false);
}

void DSoundClient::SendUnreliable(std::span<const uint8_t> packet)
{
    std::lock_guard hold(link->lock);
    if (!link->client_key || !link->udp)
        return;
    // In another network nothing gets out, which the WebSocket notices late.
    if (!link->udp->Send(WithTimeStamp(*link->client_key, packet)))
        link->failed = link->ended = true;
}

void DSoundClient::KeepAlive(float seconds)
{
    if (link->failed.exchange(false) && !std::exchange(failure_is_known, true))
        NetworkConn::ReportGenericNetworkError();
    if (link->ended) {
        delay_before_connecting -= seconds;
        if (delay_before_connecting <= 0)
            Connect();
        return;
    }
    if (link->seen)
        failure_is_known = false;

    delay_before_keepalive_delay -= seconds;
    if (delay_before_keepalive_delay <= 0) {
        most_recently_sent_timestamp = -1;
        delay_before_keepalive_delay = link->seen ? ONCE_SEEN : UNTIL_SEEN;
    }
    if (most_recently_sent_timestamp != link->_v_timestamp) {
        delay_before_empty_packet -= seconds;
        if (delay_before_empty_packet > 0)
            return;
        SendUnreliable(Voice::MAGIC);
    }
    delay_before_empty_packet = ECHO_WITHIN;
}
