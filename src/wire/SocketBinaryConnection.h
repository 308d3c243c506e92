#pragma once
// The byte stream over a TCP socket. The socket is closed with its last owner.

#include <atomic>
#include <memory>

#include "engine/platform/Net.h"
#include "wire/IBinaryConnection.h"

class SocketBinaryConnection : public IBinaryConnection {
public:
    explicit SocketBinaryConnection(std::unique_ptr<engine::TcpSocket> socket);
    int Receive(std::span<uint8_t> input) override;
    void SendAll(std::span<const uint8_t> rawdata) override;
    void Shutdown() override;
    void KeepAlive(bool on) override { socket->KeepAlive(on); }

private:
    std::unique_ptr<engine::TcpSocket> socket;
    std::atomic<bool> is_over = false; // we ended it, or have said that it broke
};
