#include "wire/SocketBinaryConnection.h"

#include "wire/DownloadStats.h"

SocketBinaryConnection::SocketBinaryConnection(std::unique_ptr<engine::TcpSocket> socket)
    : socket(std::move(socket))
{
}

int SocketBinaryConnection::Receive(std::span<uint8_t> input)
{
    const int received = socket->Receive(input);
    if (received > 0)
        DownloadStats::main_download.Add(static_cast<float>(received));
    return received;
}

void SocketBinaryConnection::SendAll(std::span<const uint8_t> rawdata)
{
    if (!socket->SendAll(rawdata))
        throw ConnectionLost("the desktop no longer receives");
}

void SocketBinaryConnection::Shutdown()
{
    socket->Shutdown();
}
