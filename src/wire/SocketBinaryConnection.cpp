#include "wire/SocketBinaryConnection.h"

#include <system_error>

#include "engine/frame/Log.h"
#include "wire/DownloadStats.h"

SocketBinaryConnection::SocketBinaryConnection(std::unique_ptr<engine::TcpSocket> socket)
    : socket(std::move(socket))
{
}

int SocketBinaryConnection::Receive(std::span<uint8_t> input)
{
    const int received = socket->Receive(input);
    const int reason = errno;
    if (received > 0)
        DownloadStats::main_download.Add(static_cast<float>(received));
    else if (received < 0 && !is_over.exchange(true))
        engine::Log::Warning("The connection broke: " + std::generic_category().message(reason));
    return received;
}

void SocketBinaryConnection::SendAll(std::span<const uint8_t> rawdata)
{
    if (!socket->SendAll(rawdata))
        throw ConnectionLost("the desktop no longer receives");
    DownloadStats::main_upload.Add(static_cast<float>(rawdata.size()));
}

void SocketBinaryConnection::Shutdown()
{
    is_over = true;
    socket->Shutdown();
}
