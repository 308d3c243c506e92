#include "cloud/RecordChannel.h"

#include "core/SceneLoader.h"
#include "core/Trimmed.h"
#include "engine/platform/Preferences.h"
#include "wire/DownloadStats.h"

RecordChannel::~RecordChannel()
{
    if (ws)
        ws->Close();
}

std::string RecordChannel::ServerOf(const char* preference, const char* setting)
{
    const std::string server = Trimmed(engine::Preferences::Get(preference).value_or(""));
    return server.empty() ? engine::Settings::Get(setting) : server;
}

void RecordChannel::SendAll(std::span<const uint8_t> rawdata)
{
    if (ws->IsClosed()) // or edits would count as sent
        throw ConnectionLost("the cloud has ended the link");
    DownloadStats::main_upload.Add(float(rawdata.size()));
    ws->SendInPieces(rawdata);
    ws->WaitForRoom();
}

void RecordChannel::Received(std::span<const uint8_t> bytes, bool is_text)
{
    DownloadStats::main_download.Add(float(bytes.size()));
    if (is_text)
        return ReceivedText({reinterpret_cast<const char*>(bytes.data()), bytes.size()});
    if (!std::exchange(first_direct_message, true))
        SceneLoader::OneShotEvent(
            [link = shared_from_this()] { link->StartDirectCloudConnection(); });
    incoming_raw.Add(bytes);
}

void RecordChannel::EndStream()
{
    if (ws)
        ws->Close();
    incoming_raw.End();
}
