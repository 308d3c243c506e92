#pragma once
// The byte stream under every record connection: a socket, a relay, a file of records.

#include <cstdint>
#include <span>
#include <stdexcept>

// What `SendAll` throws when the other end is gone.
class ConnectionLost : public std::runtime_error {
public:
    using std::runtime_error::runtime_error;
};

class IBinaryConnection {
public:
    virtual ~IBinaryConnection() = default;
    // Waits for bytes and places some of them into `input`. Gives their number; 0 or less when the
    // stream has ended or failed.
    virtual int Receive(std::span<uint8_t> input) = 0;
    virtual void SendAll(std::span<const uint8_t> rawdata) = 0;
    // Ends the stream both ways; a waiting `Receive` then returns 0 or less. Any thread.
    virtual void Shutdown() = 0;
    // On: notices soon that the other end is out of reach, also while nothing is sent.
    virtual void KeepAlive(bool) {}
};
