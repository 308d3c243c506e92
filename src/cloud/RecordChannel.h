#pragma once
// A desktop's records through the cloud: the binary messages of a channel, as the byte stream that
// the desktop link reads. The channel's texts are about something else. A relay link and a session
// are built on it.

#include <memory>
#include <string>
#include <string_view>

#include "cloud/ByteStream.h"
#include "cloud/RetryWebSocket.h"
#include "wire/IBinaryConnection.h"

class RecordChannel : public IBinaryConnection, public std::enable_shared_from_this<RecordChannel> {
public:
    static constexpr const char* NO_SERVER = "No cloud server is set up."; // for people
    ~RecordChannel() override;                                             // closes the channel

    // ── The desktop's records; any thread ──
    int Receive(std::span<uint8_t> input) override { return incoming_raw.Receive(input); }
    void SendAll(std::span<const uint8_t> rawdata) override;

protected:
    // The server that the preference names, or else the setting; empty: neither does.
    static std::string ServerOf(const char* preference, const char* setting);
    // The channel's thread.
    void Received(std::span<const uint8_t> bytes, bool is_text);
    virtual void ReceivedText(std::string_view text) = 0;
    // Main thread, once: the first bytes are here.
    virtual void StartDirectCloudConnection() = 0;
    // Closes the channel and ends the stream; what has come is still read.
    void EndStream();

    std::shared_ptr<RetryWebSocket> ws; // none: not started

private:
    ByteStream incoming_raw;
    bool first_direct_message = false; // the channel's thread alone
};
