#pragma once
// The way of voices to their server. A WebSocket joins the room, brings the key that begins each
// datagram, and carries what must arrive; UDP carries speech. The server puts a time stamp at the
// end of what it sends and wants to see the newest one soon in what it gets: so it measures the
// way. If the connection ends by itself, another one takes its place.
//
// Main thread, unless it says otherwise.

#include <atomic>
#include <memory>
#include <mutex>
#include <set>
#include <vector>

#include "cloud/DSoundNetwork.h"
#include "engine/platform/Net.h"

class DSoundClient : public engine::VoiceTransport {
public:
    DSoundClient(engine::Ref<engine::Voice> voice, ClientConnectionDetails addr);

    void Connect() override;
    void ReadMessages() override;
    void SendReliable(std::span<const uint8_t> packet) override;
    void SendUnreliable(std::span<const uint8_t> packet) override;
    void KeepAlive(float seconds); // each frame, with the time since the last one
    int silence = 20; // seconds of real time: a server that says nothing for so long has gone

    // Whose packets come badly; any thread.
    struct BadConnections {
        std::mutex lock;
        std::set<int> ids;
    };
    static BadConnections& Bad();

private:
    struct Link; // one connection: what the socket's thread shares with this
    std::vector<uint8_t> WithTimeStamp(std::span<const uint8_t> before,
                                       std::span<const uint8_t> packet);

    engine::Ref<engine::Voice> voice;
    ClientConnectionDetails addr;
    std::shared_ptr<Link> link;
    std::unique_ptr<engine::WebSocketClient> ws;
    float delay_before_connecting = 0;    // seconds, once the connection has ended
    bool failure_is_known = false;        // to the person, since voices could be heard last
    int most_recently_sent_timestamp = 0; // -1: say something, whatever it is
    float delay_before_keepalive_delay = 0, delay_before_empty_packet = 0; // seconds
};
