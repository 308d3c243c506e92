#include "cloud/MultiPlayerNetworking.h"

#include <random>

#include "cloud/Rally.h"
#include "core/Offered.h"
#include "core/SceneLoader.h"
#include "link/IUserSide.h"
#include "link/NetworkConn.h"
#include "wire/GenericThreadConnection.h"

using namespace engine;

namespace {

struct MMultiEdit { // the first message
    std::string cmd = "multiedit", hash, user_name;
    uint32_t color = 0;
    int flags = 0;
    std::vector<double> param;
    int reloading = 0;
};
struct MRenamePlayer {
    std::string cmd = "rename_player", user_name;
    uint32_t color = 0;
    int flags = 0;
    std::vector<double> param;
};
struct MForceCmd {
    std::string cmd;
    int id = 0, flags = 0;
};
struct MSharedData {
    std::string cmd = "shared_data";
    int id = 0;
    std::string v;
    std::vector<double> param;
};
BOOST_DESCRIBE_STRUCT(MMultiEdit, (), (cmd, hash, user_name, color, flags, param, reloading))
BOOST_DESCRIBE_STRUCT(MRenamePlayer, (), (cmd, user_name, color, flags, param))
BOOST_DESCRIBE_STRUCT(MForceCmd, (), (cmd, id, flags))
BOOST_DESCRIBE_STRUCT(MSharedData, (), (cmd, id, v, param))

// My position, in the stream of records: the only one without a command.
struct MPositionMsg : KBase {
    int rawlength = 0;
    MultiPlayer::PositionUpdate update;

    std::span<const uint8_t> GetRawData() const override
    {
        return {update.rawdata.begin(), update.rawdata.end()};
    }
    bool FollowedByFeedbackFlush() const override { return false; }
    bool LogOutboundPacket() const override { return false; }
    bool IsPositionPacket() const override { return !update.required; }
};
BOOST_DESCRIBE_STRUCT(MPositionMsg, (KBase), (rawlength))

} // namespace

struct MultiPlayerNetworking::CCommand {
    std::string cmd, v;
    int id = 0;
    uint32_t count = 0;
    std::vector<std::string> names;
    int flags = 0;
    std::optional<std::vector<double>> param;
    BOOST_DESCRIBE_CLASS(CCommand, (), (cmd, v, id, count, names, flags, param), (), ())
};

const std::string& MultiPlayerNetworking::GetProcessUid()
{
    static const std::string uid = [] {
        constexpr int DIGITS = 45;
        std::random_device random;
        std::string digits;
        for (int i = 0; i < DIGITS; ++i)
            digits += char('0' + random() % 10);
        return digits;
    }();
    return uid;
}

// ── Life ──

std::shared_ptr<MultiPlayerNetworking>
MultiPlayerNetworking::Create(std::string code_hash, CollabSession::Listener listener,
                              const CollabSession::Entrance& entrance)
{
    auto session = std::make_shared<MultiPlayerNetworking>();
    session->code_hash = std::move(code_hash);
    session->listener = std::move(listener);
    session->entrance = entrance;
    SceneLoader::OneShotEvent([session] { session->Start(); });
    return session;
}

std::shared_ptr<MultiPlayerNetworking> MultiPlayerNetworking::Self()
{
    return std::static_pointer_cast<MultiPlayerNetworking>(shared_from_this());
}

void MultiPlayerNetworking::Start()
{
    const std::string server = ServerOf("unity_multiedit_server", "multiedit_server");
    ws = std::make_shared<RetryWebSocket>();
    // The channel lives longer than this: each handler asks whether it still matters.
    const std::weak_ptr weak = Self();
    auto later = [weak](auto act) {
        return [weak, act](auto... values) {
            if (auto session = weak.lock())
                act(*session, values...);
        };
    };
    ws->on_open = [weak, later] {
        SceneLoader::OneShotEvent(later([](MultiPlayerNetworking& s) { s.ChannelOpened(); }));
    };
    ws->on_message = later([](MultiPlayerNetworking& session, std::span<const uint8_t> bytes,
                              bool is_text) { session.Received(bytes, is_text); });
    ws->on_error = later(
        [has_server = !server.empty()](MultiPlayerNetworking& session, const std::string& why) {
            session.DisplayError(has_server ? "Network error (" + why + ")" : NO_SERVER);
        });
    ws->on_close = later([](MultiPlayerNetworking& session) { session.ChannelClosed(); });
    if (!multiplayer)
        multiplayer =
            Instantiate(SceneLoader::Get<NetworkConn>()->multiPlayerPrefab)->Get<MultiPlayer>();
    if (entrance.muted)
        multiplayer->SendVoiceData(false);
    ws->Connect(server.empty() ? "" : server + "?uid=" + GetProcessUid());
}

void MultiPlayerNetworking::ChannelOpened()
{
    if (!multiplayer)
        return ws->Close();
    published_settings = MultiPlayer::MySettings();
    if (entrance.view_only)
        published_settings->flags |= MultiPlayer::FLAG_READONLY;
    MMultiEdit join;
    join.hash = code_hash;
    std::erase(join.hash, ' ');
    join.user_name = published_settings->user_name;
    join.color = published_settings->PackedColor();
    join.flags = published_settings->flags;
    join.param = published_settings->param;
    join.reloading = entrance.reloading;
    Send(join);
}

void MultiPlayerNetworking::ChannelClosed()
{
    // The link may have noticed it, too, and asks to end what has ended by itself.
    ReloadHint();
    End();
}

void MultiPlayerNetworking::ReloadHint()
{
    if (!std::exchange(session_will_reload, false))
        return;
    // The link may have ended already, and with it what the session forbade.
    const bool view_only = published_settings->flags & MultiPlayer::FLAG_READONLY;
    CollabSession::Reload(code_hash, {.view_only = view_only});
}

bool MultiPlayerNetworking::IsComingBack() const
{
    const auto linked = SceneLoader::Get<NetworkConn>()->IsConnectedCollaboratively();
    return entrance.reloading && linked.get() != this;
}

void MultiPlayerNetworking::Shutdown()
{
    SceneLoader::OneShotEvent([session = Self()] { session->End(); });
}

void MultiPlayerNetworking::End()
{
    session_will_reload = false;
    DoneStartingUp();
    if (multiplayer)
        Destroy(std::exchange(multiplayer, nullptr)->object);
    EndStream();
}

void MultiPlayerNetworking::DoneStartingUp()
{
    if (auto done = std::exchange(listener.done_starting_up, nullptr))
        SceneLoader::OneShotEvent(done);
}

void MultiPlayerNetworking::DisplayConnectionProgress(const std::string& progress)
{
    if (listener.on_connection_progress)
        SceneLoader::OneShotEvent(
            [tell = listener.on_connection_progress, progress] { tell(progress); });
}

void MultiPlayerNetworking::DisplayError(const std::string& error)
{
    Log::Warning(error);
    // Asked now: an error ends the session right away. One that comes back by itself says nothing.
    if (listener.on_error && multiplayer && !session_will_reload)
        SceneLoader::OneShotEvent(
            [tell = std::exchange(listener.on_error, nullptr), error] { tell(error); });
}

// ── Sending ──

template <class M>
void MultiPlayerNetworking::Send(const M& message)
{
    if (ws)
        ws->Send(ToJson(message));
}

void MultiPlayerNetworking::SendPositionUpdate()
{
    if (!multiplayer)
        return;
    auto update = multiplayer->TryGetPositionUpdate(true);
    if (!update)
        return;
    const auto& mine = MultiPlayer::MySettings();
    if (published_settings && !published_settings->SameSettings(mine)) {
        published_settings = mine;
        MRenamePlayer rename;
        rename.user_name = mine.user_name;
        rename.color = mine.PackedColor();
        rename.flags = mine.flags;
        rename.param = mine.param;
        Send(rename);
    }
    auto message = NewRecord<MPositionMsg>();
    message->rawlength = int(update->rawdata.size());
    message->update = std::move(*update);
    SceneLoader::Get<NetworkConn>()->ExecuteDirectOperation(message);
}

void MultiPlayerNetworking::MuteButtonClicked(int id, bool change_to_muted)
{
    Send(MForceCmd{"force_mute", id, change_to_muted});
}
void MultiPlayerNetworking::ViewOnlyButtonClicked(int id, bool change_to_viewonly)
{
    Send(MForceCmd{"force_readonly", id, change_to_viewonly});
}
void MultiPlayerNetworking::UpdateSharedData(const std::string& key,
                                             const std::vector<double>& parameters)
{
    if (!ws)
        return;
    MSharedData change;
    change.id = shared_data_mgr.AcquireLock(key);
    change.v = key;
    change.param = parameters;
    Send(change);
}
void MultiPlayerNetworking::Rally(Vector3 center, Vector3 forward, Vector3 right, float scale)
{
    Send(RallyMessage(center, forward, right, scale));
}

// ── Receiving ──

void MultiPlayerNetworking::ReceivedText(std::string_view text)
{
    if (!text.starts_with('{'))
        return Log::Error("unexpected non-JSON message");
    auto command = GenericThreadConnection::FromJson<CCommand>(text);
    SceneLoader::OneShotEvent(
        [session = Self(), command = std::move(command)] { session->AcceptMessage(command); });
}

void MultiPlayerNetworking::StartDirectCloudConnection()
{
    if (!multiplayer)
        return;                                              // it has ended meanwhile
    const bool view_only = MultiPlayer::IsEditingDisabled(); // a new link forgets it
    SceneLoader::Get<NetworkConn>()->AcceptedCloudConnection(Self(), nullptr, true);
    MultiPlayer::DisableEditing(view_only);
    if (auto user = Offered<IUserSide>())
        user->CloseCloudModelDialog();
}

void MultiPlayerNetworking::ReceiveRemotePlayerPosition(const RawBytes& rawdata)
{
    if (multiplayer)
        multiplayer->CloudPlayerPosition(rawdata, true);
}

void MultiPlayerNetworking::AcceptMessage(const CCommand& command)
{
    if (!multiplayer)
        return; // it has ended meanwhile
    const std::string& cmd = command.cmd;
    if (MultiPlayer::Accept(multiplayer, {cmd, command.id, command.v, command.count, command.flags,
                                          int(command.count), command.names, command.param}))
        return;
    if (cmd == "client_accepted") {
        DisplayConnectionProgress("connected, waiting for data to be ready");
        session_will_reload = true;
        self_client_id = command.id;
        if (entrance.view_only)
            MultiPlayer::DisableEditing(true);
    } else if (cmd == "connection_progress") {
        DisplayConnectionProgress(command.v);
    } else if (cmd == "bad_hash") {
        DoneStartingUp();
        DisplayError("No SketchUp running with code \"" + code_hash + "\"");
    } else if (cmd == "force_readonly") {
        multiplayer->MsgForceReadOnly(command.flags);
    } else if (cmd == "shared_data") {
        shared_data_mgr.HandleIncomingMsg(command.v, command.param.value_or(std::vector<double>()));
    } else if (cmd == "shared_data_ack") {
        shared_data_mgr.ReceiveAcknowledgement(command.v, command.id);
    } else if (cmd == "note") {
        NetworkConn::ShowMessageBox({.title = command.names.at(0), .text = command.names.at(1)});
    } else if (cmd == "reload_hint") {
        ReloadHint();
    } else if (cmd == "close_link") {
        // Without a word after a "reload_hint": then one is coming back. Otherwise nobody joins
        // again, even if the channel closes next.
        if (SceneLoader::Get<NetworkConn>()->ShutdownConnOver(*this) &&
            std::exchange(session_will_reload, false))
            CollabSession::SayThatItHasEnded("The host has ended it.");
    } else {
        Log::Warning("cloudsession message with unknown cmd '" + cmd + "'");
    }
}
