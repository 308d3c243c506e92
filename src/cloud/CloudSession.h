#pragma once
// The live link to a desktop that can't reach the headset by itself: both go through the cloud's
// relay. The relay gives a short code, which people type into their desktop; from its first word on
// the link carries records as a cable does. CloudIdentity keeps the current one.
//
// Main thread, except the byte stream.

#include <memory>
#include <optional>
#include <string>

#include "cloud/RecordChannel.h"

class CloudSession : public RecordChannel {
public:
    enum class SessionState {
        Connecting,
        Connected,
        DirectCloud
    }; // the code is known; records run

    static std::shared_ptr<CloudSession> Create(std::string device_key); // starts soon

    SessionState State() const { return state; }
    const std::string& Code() const { return unique_short_id; } // empty: none yet
    static std::string GetLocalIP(); // towards the internet; empty: there is no way
    static std::string Server();     // of the relay; empty: nobody has named one

    void Shutdown() override { Shutdown(false); } // soon; any thread
    void Shutdown(bool try_to_reconnect);

private:
    struct CCommand;
    std::shared_ptr<CloudSession> Self();
    void Start(const std::string& device_key);
    void ReceivedText(std::string_view text) override;
    bool IsCurrent(); // false: another one has taken its place, and it ends
    void AcceptMessage(const CCommand& command);
    void StartDirectCloudConnection() override;
    void SetState(SessionState next);

    std::string unique_short_id;
    SessionState state = SessionState::Connecting;
};
