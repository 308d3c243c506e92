#pragma once
// The live link to a desktop that can't reach the headset by itself: both go through the cloud's
// relay. The relay gives a short code, which people type into their desktop; from its first word on
// the link carries records as a cable does. CloudIdentity keeps the current one.
//
// Main thread, except the byte stream.

#include <memory>
#include <optional>
#include <string>

#include "cloud/ByteStream.h"
#include "cloud/RetryWebSocket.h"
#include "wire/IBinaryConnection.h"

class CloudSession : public IBinaryConnection, public std::enable_shared_from_this<CloudSession> {
public:
    enum class SessionState {
        Connecting,
        Connected,
        DirectCloud
    }; // the code is known; records run

    static std::shared_ptr<CloudSession> Create(std::string device_key); // starts soon
    ~CloudSession() override;

    SessionState State() const { return state; }
    const std::string& Code() const { return unique_short_id; } // empty: none yet
    static std::string GetLocalIP(); // towards the internet; empty: there is no way

    // ── The desktop's records; any thread ──
    int Receive(std::span<uint8_t> input) override { return incoming_raw.Receive(input); }
    void SendAll(std::span<const uint8_t> rawdata) override;
    void Shutdown() override { Shutdown(false); } // soon
    void Shutdown(bool try_to_reconnect);

private:
    struct CCommand;
    void Start(const std::string& device_key);
    void Received(std::span<const uint8_t> bytes, bool is_text);
    bool IsCurrent(); // false: another one has taken its place, and it ends
    void AcceptMessage(const CCommand& command);
    void StartDirectCloudConnection();
    void SetState(SessionState next);

    std::string unique_short_id;
    std::shared_ptr<RetryWebSocket> ws;
    ByteStream incoming_raw;
    bool first_direct_message = false; // the socket's thread alone
    SessionState state = SessionState::Connecting;
};
