#include "cloud/CloudNetworking.h"

#include "cloud/CloudIdentity.h"
#include "cloud/CloudNote.h"
#include "cloud/MultiPlayerNetworking.h"
#include "cloud/Rally.h"
#include "core/BkgndThread.h"
#include "core/QuorvaneVersion.h"
#include "core/SceneLoader.h"
#include "engine/scene/Template.h"
#include "link/NetworkConn.h"
#include "navigation/Navigation.h"
#include "wire/DownloadStats.h"
#include "wire/GenericThreadConnection.h"

using namespace engine;

ENGINE_COMPONENT(CloudNetworking)

namespace {

constexpr int64_t WAITING_AT_MOST = 20971520; // bytes
constexpr int MESSAGES_A_FRAME = 25;
constexpr const char* MODEL = "/m/";

struct CSettings { // "hello" says the version as well
    std::string cmd, username;
    uint32_t color = 0;
    int flags = 0;
    std::vector<double> param;
};
struct CHello {
    std::string cmd = "hello";
    int version = RB_VERSION_ID;
    std::string username;
    uint32_t color = 0;
    int flags = 0;
    std::vector<double> param;
};
struct CVisitModel {
    std::string cmd = "visit_model", key;
    int64_t cached = 0;
};
struct CForceMute {
    std::string cmd = "force_mute";
    int id = 0, done = 0;
};
struct CSharedData {
    std::string cmd = "shared_data";
    int id = 0;
    std::string name;
    std::vector<double> param;
};
BOOST_DESCRIBE_STRUCT(CSettings, (), (cmd, username, color, flags, param))
BOOST_DESCRIBE_STRUCT(CHello, (), (cmd, version, username, color, flags, param))
BOOST_DESCRIBE_STRUCT(CVisitModel, (), (cmd, key, cached))
BOOST_DESCRIBE_STRUCT(CForceMute, (), (cmd, id, done))
BOOST_DESCRIBE_STRUCT(CSharedData, (), (cmd, id, name, param))

template <class M>
M WithSettings(M message, const MultiPlayer::PlayerSettings& mine)
{
    message.username = mine.user_name;
    message.color = mine.PackedColor();
    message.flags = mine.flags;
    message.param = mine.param;
    return message;
}

} // namespace

struct CloudNetworking::Link {
    BoundedSizeQueue<SCommand> in_queue{WAITING_AT_MOST};

    // ── The sender ──
    std::mutex lock; // guards what follows
    std::condition_variable_any ready;
    std::deque<std::string> out_queue;
    RawBytes position_packet; // the newest one, once the queue is empty
    bool closed = false;

    void Enqueue(std::string text)
    {
        {
            std::lock_guard hold(lock);
            out_queue.push_back(std::move(text));
        }
        ready.notify_all();
    }
    void SetPosition(RawBytes packet)
    {
        {
            std::lock_guard hold(lock);
            position_packet = std::move(packet);
        }
        ready.notify_all();
    }
    void Close()
    {
        {
            std::lock_guard hold(lock);
            closed = true;
        }
        ready.notify_all();
        in_queue.Close();
    }
    void Th_Send(RetryWebSocket& ws)
    {
        constexpr double FOREVER = 1e9;
        auto any = [this] { return closed || !out_queue.empty() || !position_packet.empty(); };
        for (;;) {
            std::unique_lock hold(lock);
            while (!any())
                Clock::Wait(ready, hold, FOREVER, any);
            if (closed)
                return;
            if (!out_queue.empty()) {
                const std::string text = std::move(out_queue.front());
                out_queue.pop_front();
                hold.unlock();
                ws.Send(text);
            } else {
                const RawBytes packet = std::exchange(position_packet, {});
                hold.unlock();
                ws.SendMessage({packet.begin(), packet.end()});
            }
            ws.WaitForRoom();
        }
    }

    // ── The socket's thread ──
    std::optional<SCommand> waiting; // for its payload
    void Received(std::span<const uint8_t> bytes, bool is_text)
    {
        DownloadStats::main_download.Add(float(bytes.size()));
        if (is_text)
            return ReceivedText({reinterpret_cast<const char*>(bytes.data()), bytes.size()});
        if (!waiting) {
            SCommand position;
            position.cmd = "_player_pos";
            position.rawdata.assign(bytes.begin(), bytes.end());
            in_queue.LockEnqueue(std::move(position));
            return;
        }
        if (waiting->rawdata.size() + bytes.size() > size_t(waiting->rawlength)) {
            Log::Error("too much data after '" + waiting->cmd + "'");
            return waiting.reset();
        }
        waiting->rawdata.insert(waiting->rawdata.end(), bytes.begin(), bytes.end());
        if (waiting->rawdata.size() == size_t(waiting->rawlength))
            in_queue.LockEnqueue(*std::exchange(waiting, std::nullopt));
    }
    void ReceivedText(std::string_view text)
    {
        if (waiting)
            Log::Error("expected binary message after '" + waiting->cmd + "'");
        waiting.reset();
        if (!text.starts_with('{'))
            return Log::Error("unexpected non-JSON message");
        auto command = GenericThreadConnection::FromJson<SCommand>(text);
        if (command.rawlength > 0)
            waiting = std::move(command);
        else
            in_queue.LockEnqueue(std::move(command));
    }
};

// ── Life ──

bool CloudNetworking::IsValidRemoteModel(const std::string& base_url, const std::string& url)
{
    return !base_url.empty() && url.starts_with(base_url + MODEL);
}

template <class M>
void CloudNetworking::Enqueue(const M& message)
{
    link->Enqueue(ToJson(message));
}

void CloudNetworking::LoadRemoteModel(const RemoteModel& remote, bool trusted)
{
    const std::string &base_url = remote.base_url.value(), &url = remote.url;
    if (!IsValidRemoteModel(base_url, url))
        throw std::invalid_argument("cannot parse URL, do something about it");
    multiplayer = object->Below<MultiPlayer>(true).at(0);
    if (remote.muted)
        multiplayer->SendVoiceData(false);
    link = std::make_shared<Link>();
    published_settings = MultiPlayer::MySettings();
    Enqueue(WithSettings(CHello(), published_settings));

    cloud_server = base_url;
    model_name = remote.name;
    CVisitModel visit;
    visit.key = url.substr(base_url.size() + std::string_view(MODEL).size());
    CloudCache::Trim(visit.key);
    stream =
        std::make_shared<InflatedStream>(trusted ? CloudCache::FileOf(visit.key) : std::nullopt);
    visit.cached = stream->CachedSize();
    Log::Info("OpenCacheFile: " + std::to_string(visit.cached) + " bytes already for " + visit.key);
    Enqueue(visit);
    SceneLoader::OneShotEvent([cloud = Ref(this)] {
        if (cloud)
            cloud->StartWebSocket();
    });
}

namespace {
// The hub shares ownership of what it is given; a component belongs to its scene.
class Connection : public ICloudConnection {
public:
    explicit Connection(Ref<CloudNetworking> cloud) : cloud(cloud) {}
    void Shutdown() override
    {
        if (cloud)
            cloud->Shutdown();
    }
    bool IsDisconnected() const override { return !cloud || cloud->IsDisconnected(); }
    bool HasPresence() const override { return cloud && cloud->GetMultiPlayer(); }
    void SendPositionUpdate() override { cloud->SendPositionUpdate(); }
    void CloudExecuteOperations(const RecordList& operations) override
    {
        cloud->CloudExecuteOperations(operations);
    }
    std::optional<std::string> TryGetRemoteFilename() const override
    {
        if (!cloud || cloud->ModelName().empty())
            return std::nullopt;
        return cloud->ModelName() + ".qourvane";
    }

private:
    Ref<CloudNetworking> cloud;
};
} // namespace

void CloudNetworking::StartWebSocket()
{
    constexpr size_t HTTP = 4; // letters: "https" becomes "wss"
    const std::string url = "ws" + cloud_server.substr(HTTP) + "/cloudmodel/";
    Log::Info(url);
    SceneLoader::Get<NetworkConn>()->AcceptedCloudConnection(
        stream, std::make_shared<Connection>(this), false);
    ws = std::make_shared<RetryWebSocket>();
    ws->on_open = [link = link, weak = std::weak_ptr(ws)] {
        BkgndThread::Start("cloud model sender", [link, weak] {
            if (auto ws = weak.lock())
                link->Th_Send(*ws);
        });
    };
    ws->on_message = [link = link](std::span<const uint8_t> bytes, bool is_text) {
        link->Received(bytes, is_text);
    };
    ws->on_error = [](const std::string& why) {
        Log::Warning("WebSocket error: " + why);
        NetworkConn::ReportGenericNetworkError();
    };
    ws->on_close = [link = link, cloud = Ref(this)] {
        link->Close();
        if (cloud) // else another model has taken its place
            CloudIdentity::EndCloudModel("Connection error");
    };
    ws->Connect(url + "?uid=" + MultiPlayerNetworking::GetProcessUid());
}

void CloudNetworking::Shutdown()
{
    link->Close(); // at once: the socket's thread may wait for room
    SceneLoader::OneShotEvent([ws = ws, multiplayer = multiplayer] {
        if (ws)
            ws->Close();
        if (multiplayer)
            multiplayer->RemoveAllRemotePlayers();
    });
}

void CloudNetworking::OnDestroyed()
{
    if (link)
        link->Close();
    if (ws)
        ws->Close();
}

// ── Sending ──

void CloudNetworking::SendPositionUpdate()
{
    if (!ws)
        return multiplayer->RemoveAllRemotePlayers();
    auto update = multiplayer->TryGetPositionUpdate(false);
    if (!update)
        return;
    if (const auto& mine = MultiPlayer::MySettings(); !published_settings.SameSettings(mine)) {
        published_settings = mine;
        Enqueue(WithSettings(CSettings{"rename_player"}, mine));
    }
    link->SetPosition(std::move(update->rawdata));
}

void CloudNetworking::CloudExecuteOperations(const RecordList& operations)
{
    for (const auto& record : operations)
        link->Enqueue(record->ToJson());
}

void CloudNetworking::MuteButtonClicked(int id, bool change_to_muted)
{
    Enqueue(CForceMute{"force_mute", id, change_to_muted});
}

void CloudNetworking::UpdateSharedData(const std::string& key,
                                       const std::vector<double>& parameters)
{
    CSharedData change;
    change.id = shared_data_mgr.AcquireLock(key);
    change.name = key;
    change.param = parameters;
    Enqueue(change);
}

void CloudNetworking::Rally(Vector3 center, Vector3 forward, Vector3 right, float scale)
{
    Enqueue(RallyMessage(center, forward, right, scale));
}

// ── What the cloud says ──

void CloudNetworking::OnFrame()
{
    for (int i = 0; link && i < MESSAGES_A_FRAME; ++i) {
        auto command = link->in_queue.LockNonBlockingDequeue();
        if (!command)
            return;
        Guarded([&] { Handle(*command); });
    }
}

void CloudNetworking::Handle(SCommand& command)
{
    const std::string& cmd = command.cmd;
    if (MultiPlayer::Accept(multiplayer, {cmd, command.id, command.name, command.col, command.done,
                                          command.count, command.names, command.param}))
        return;
    if (cmd == "_player_pos")
        multiplayer->CloudPlayerPosition(RawBytes(command.rawdata), false);
    else if (cmd == "zexec")
        stream->ZExec(std::move(command.rawdata), command.done > 0);
    else if (cmd == "shared_data")
        shared_data_mgr.HandleIncomingMsg(command.name,
                                          command.param.value_or(std::vector<double>()));
    else if (cmd == "shared_data_ack")
        shared_data_mgr.ReceiveAcknowledgement(command.name, command.id);
    else if (cmd == "note" || cmd == "note_del")
        CloudNote::MessageNote(command);
    else if (cmd == "teleport")
        Navigation::TeleportCommand(command.param.value_or(std::vector<double>()));
    else if (cmd == "invalid_hash")
        InvalidHash();
    else
        Log::Warning("'cloud' message with unknown cmd '" + cmd + "'");
}

void CloudNetworking::InvalidHash()
{
    const bool was_cached = stream->CacheIsOpen() && stream->CachedSize() > 0;
    NetworkConn::ShowMessageBox(
        {.title = "Invalid or deleted model",
         .is_red = true,
         .text =
             was_cached
                 ? "This model has been deleted on the server. It was previously cached on this "
                   "device (at least partially), so for now you may still see it here."
                 : "This model doesn't exist on the server. It may have been deleted or the URL "
                   "is otherwise invalid.",
         .force_non_modal = true});
    if (!was_cached)
        CloudIdentity::EndCloudModel("");
}
