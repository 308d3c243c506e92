#include "cloud/CloudSession.h"

#include <arpa/inet.h>

#include "cloud/CloudIdentity.h"
#include "core/Offered.h"
#include "core/SceneLoader.h"
#include "engine/platform/Preferences.h"
#include "link/IUserSide.h"
#include "link/NetworkConn.h"
#include "wire/GenericThreadConnection.h"

using namespace engine;

struct CloudSession::CCommand {
    std::string cmd;
    std::optional<std::string> v;
    ModelList models;
    BOOST_DESCRIBE_CLASS(CCommand, (), (cmd, v, models), (), ())
};

std::shared_ptr<CloudSession> CloudSession::Create(std::string device_key)
{
    auto session = std::make_shared<CloudSession>();
    SceneLoader::OneShotEvent(
        [session, device_key = std::move(device_key)] { session->Start(device_key); });
    return session;
}

std::shared_ptr<CloudSession> CloudSession::Self()
{
    return std::static_pointer_cast<CloudSession>(shared_from_this());
}

// Connecting a datagram socket only chooses the way; nothing is sent.
std::string CloudSession::GetLocalIP()
{
    constexpr uint16_t PORT = 17352;
    try {
        UdpSocket probe{Address()};
        probe.Connect(Settings::Get("route_address", "192.0.2.1"), PORT);
        const std::string address = probe.Local().Text();
        return address.substr(0, address.find(':'));
    } catch (const std::exception&) {
        Log::Warning("GetLocalIP() failed");
        return "";
    }
}

std::string CloudSession::Server()
{
    return ServerOf("unity_quest_connection_server", "relay_server");
}

void CloudSession::Start(const std::string& device_key)
{
    if (!IsCurrent())
        return;
    CloudIdentity::SessionChanged()();
    const std::string server = Server();
    const bool has_server = !server.empty();
    ws = std::make_shared<RetryWebSocket>();
    const std::weak_ptr weak = Self();
    ws->on_message = [weak](std::span<const uint8_t> bytes, bool is_text) {
        if (auto session = weak.lock())
            session->Received(bytes, is_text);
    };
    ws->on_error = [](const std::string&) { CloudIdentity::ConnectionError()(); };
    ws->on_close = [weak, has_server] {
        if (auto session = weak.lock())
            session->Shutdown(has_server); // without one there is nothing to try again
    };
    ws->Connect(has_server ? server + "?devid=" + device_key + "&cinfo=" + GetLocalIP() : "");
}

void CloudSession::Shutdown(bool try_to_reconnect)
{
    SceneLoader::OneShotEvent([session = Self(), try_to_reconnect] {
        session->EndStream();
        CloudIdentity::StopSession(*session, try_to_reconnect);
    });
}

void CloudSession::ReceivedText(std::string_view text)
{
    auto command = GenericThreadConnection::FromJson<CCommand>(text);
    SceneLoader::OneShotEvent(
        [session = Self(), command = std::move(command)] { session->AcceptMessage(command); });
}

bool CloudSession::IsCurrent()
{
    if (CloudIdentity::Session().get() == this)
        return true;
    Shutdown(false);
    return false;
}

void CloudSession::SetState(SessionState next)
{
    state = next;
    CloudIdentity::SessionChanged()();
}

void CloudSession::AcceptMessage(const CCommand& command)
{
    if (!IsCurrent())
        return;
    if (command.cmd == "unique_id") {
        if (!command.v || command.v->empty() || !unique_short_id.empty())
            return;
        unique_short_id = *command.v;
        CloudIdentity::InitializeUniqueShortId(unique_short_id);
        SetState(SessionState::Connected);
    } else if (command.cmd == "model_list") {
        CloudIdentity::UpdateModelList(*this, command.models);
    } else if (command.cmd == "close_link") {
        Shutdown(true);
        SceneLoader::Get<NetworkConn>()->ShutdownConnOver(*this);
    }
}

void CloudSession::StartDirectCloudConnection()
{
    if (!IsCurrent())
        return;
    if (state != SessionState::Connected)
        return Shutdown(false); // nobody can know the code yet
    SceneLoader::Get<NetworkConn>()->AcceptedCloudConnection(shared_from_this(), nullptr, false);
    if (auto user = Offered<IUserSide>())
        user->CloseCloudModelDialog();
    SetState(SessionState::DirectCloud);
}
