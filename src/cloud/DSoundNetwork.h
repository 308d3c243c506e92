#pragma once
// Speech between the people of a session. The engine captures, codes and plays it; DSoundClient
// carries it: what must arrive by a WebSocket, the rest by UDP.
//
// Main thread.

#include <cstdint>
#include <string>

#include "engine/audio/Voice.h"
#include "engine/scene/Template.h"

struct ClientConnectionDetails { // of the voice server
    std::string server_host;
    uint16_t server_tcp_port = 0, server_udp_port = 0;
    std::string room_key;
};

class DSoundClient;

class DSoundNetwork : public engine::Component { // beside a Voice
public:
    void InitializeAsClient(const ClientConnectionDetails& details);
    bool& sending(); // does my microphone count?

    static bool IsActive();                  // the microphone is taken
    static float GetEmittedSoundAmplitude(); // how loud I speak now, as others see it; 0 to 1
    static bool IsBadConnection(int client_id);

    void OnFrame() override;
    void OnDisabled() override;

private:
    engine::Ref<engine::Voice> Voice() const;
    DSoundClient* client = nullptr; // the voice owns it while this runs
};
BOOST_DESCRIBE_STRUCT(DSoundNetwork, (engine::Component), ())
