#include "link/NetworkConn.h"

#include "core/CheckFinite.h"
#include "core/Offered.h"
#include "core/Options.h"
#include "core/QuorvaneVersion.h"
#include "core/SceneLoader.h"
#include "engine/gpu/Camera.h"
#include "engine/platform/Net.h"
#include "engine/platform/Preferences.h"
#include "engine/scene/Template.h"
#include "link/ICloudSide.h"
#include "link/IStandaloneHandler.h"
#include "link/IToolSide.h"
#include "link/LocalThreadConnection.h"
#include "link/ModelSource.h"
#include "wire/DownloadStats.h"
#include "wire/SocketBinaryConnection.h"

using namespace engine;

ENGINE_COMPONENT(NetworkConn)

namespace {
RunState<int> _COUNT; // of the link's log lines
}

NetworkConn::NetworkConn() = default;
NetworkConn::~NetworkConn() = default;

Ref<Transform> UserHead()
{
    if (auto user = Offered<IUserSide>())
        return user->Head();
    return Camera::Main()->transform;
}

void NetworkConn::Log(const std::string& msg)
{
    engine::Log::Info("[" + std::to_string((*_COUNT)++) + "] " + msg);
}

std::string NetworkConn::NumberOfLastLine() const
{
    return "[" + std::to_string(*_COUNT - 1) + "] ";
}

// ── Connections ──

void NetworkConn::OnFixedStep()
{
    if (listener)
        AcceptNewConnection();
    HearNewcomers();
    // Only what is there now: a fast desktop would hold up the picture for the whole load.
    size_t waiting = local_conn ? local_conn->CommandsWaiting() : 0;
    for (; waiting > 0 && local_conn; waiting--) {
        const auto source = local_conn; // a record may replace the connection it came on
        auto record = source->GetCommand();
        if (!record)
            return;
        ProcessIncomingLocalCommand(source, *record, false);
    }
}

void NetworkConn::AcceptNewConnection()
{
    try {
        auto socket = listener->Accept();
        if (!socket)
            return;
        Log("Accepted connection from " + socket->Remote().Text());
        auto newcomer = LocalThreadConnection::Create(
            std::make_shared<SocketBinaryConnection>(std::move(socket)), true);
        auto my_window = NewRecord<KMyWindow>();
        my_window->quorvane_version = RB_VERSION_ID;
        newcomer->SendObj(my_window);
        newcomers.push_back(std::move(newcomer));
        constexpr size_t MOST_NEWCOMERS = 8; // each takes a thread
        if (newcomers.size() > MOST_NEWCOMERS) {
            newcomers.front()->Shutdown();
            newcomers.erase(newcomers.begin());
        }
    } catch (const std::system_error& failure) {
        engine::Log::Warning("Newly accepted connection error: " + std::string(failure.what()));
    }
}

// Whatever looks for open ports connects, too, and leaves without a word.
void NetworkConn::HearNewcomers()
{
    for (const auto& newcomer : std::vector(newcomers)) {
        const auto first = newcomer->GetCommand();
        if (!first)
            continue;
        std::erase(newcomers, newcomer);
        if (first->cmd == "disconnected") {
            newcomer->Shutdown(); // whoever only says so may stay
            continue;
        }
        TakeOver(newcomer);
        return ProcessIncomingLocalCommand(newcomer, *first, false);
    }
}

void NetworkConn::TakeOver(std::shared_ptr<LocalThreadConnection> desktop)
{
    CloseConnections();
    EndWhatItsLinkBegan(); // without a word, since a model mostly follows
    local_conn = std::move(desktop);
    KeepLinkAlive();
    DownloadStats::show_main = true;
    if (auto user = Offered<IUserSide>())
        user->CloseCloudModelDialog();
}

void NetworkConn::AcceptedCloudConnection(std::shared_ptr<IBinaryConnection> local_binary_conn,
                                          std::shared_ptr<ICloudConnection> new_cloud_conn,
                                          bool early_message_mode)
{
    CloseConnections();
    EndWhatItsLinkBegan();
    local_conn = LocalThreadConnection::Create(std::move(local_binary_conn), early_message_mode);
    cloud_conn = std::move(new_cloud_conn);
    DownloadStats::show_main = true;
}

void NetworkConn::CloseConnections()
{
    if (local_conn) {
        std::exchange(local_conn, nullptr)->Shutdown();
        DownloadStats::show_main = false;
    }
    if (cloud_conn)
        std::exchange(cloud_conn, nullptr)->Shutdown();
    if (model)
        model->DisableEditing(EditingIsDisabledByChoice()); // a session may have changed it
    SceneLoader::OneShotEvent([] {
        if (auto user = Offered<IUserSide>())
            user->RefreshSettingsDialog();
    });
}

void NetworkConn::CloseForGood()
{
    for (const auto& newcomer : std::exchange(newcomers, {}))
        newcomer->Shutdown();
    CloseConnections();
}

// While a model comes the headset sends nothing, so it wouldn't notice a desktop that is gone.
// Later its position goes out all the time, and a headset that rests shall not be woken.
void NetworkConn::KeepLinkAlive()
{
    if (local_conn)
        local_conn->BinaryConn()->KeepAlive(model_is_updating == true ||
                                            local_conn->InEarlyMessageMode());
}

void NetworkConn::ShutdownConn()
{
    CloseConnections();
    if (EndWhatItsLinkBegan())
        SetErrorTextOnController("Lost\nSkUp");
}

bool NetworkConn::ShutdownConnOver(const IBinaryConnection& carrier)
{
    if (!local_conn || local_conn->BinaryConn().get() != &carrier)
        return false;
    ShutdownConn();
    return true;
}

void NetworkConn::LoadRemoteModel(RemoteModel remote)
{
    constexpr std::string_view SESSION = "multiedit:";
    auto cloud = Offered<ICloudSide>();
    const std::string& url = remote.url;
    if (!remote.base_url)
        remote.base_url = cloud_base_url;
    if (url.starts_with(SESSION) && cloud) {
        ShutdownConn();
        cloud->RemoveCloudNetworking();
        cloud->JoinSession(url.substr(SESSION.size()));
    } else if (cloud && cloud->IsValidRemoteModel(*remote.base_url, url)) {
        ShutdownConn();
        cloud->RemoveCloudNetworking();
        cloud->LoadRemoteModel(remote);
    } else {
        engine::Log::Error("not a valid remote model url: " + url);
    }
}

// ── Queries ──

bool NetworkConn::EditsAreDisabled() const
{
    // A file on the headset is the person's own, also a copy of what only its desktop may change.
    const bool read_only = model->allowed_actions[Model::AA_READONLY] && !standalone_handler;
    return read_only || model->EditingDisabled();
}

bool NetworkConn::IsConnectedForEdits() const
{
    if (standalone_handler)
        return true;
    return local_conn && !local_conn->IsDisconnected() && !cloud_conn && !EditsAreDisabled();
}

bool NetworkConn::IsConnectedRemotely() const
{
    return cloud_conn && !cloud_conn->IsDisconnected();
}

bool NetworkConn::CanExecute(const KBase& operation) const
{
    return !standalone_handler || standalone_handler->CanExecute(operation);
}

std::shared_ptr<ISession> NetworkConn::IsConnectedCollaboratively() const
{
    return local_conn && !local_conn->IsDisconnected() ? local_conn->mp_session() : nullptr;
}

bool NetworkConn::IsConnectedMultiplayer() const
{
    if (auto session = IsConnectedCollaboratively())
        return session->HasPresence();
    return IsConnectedRemotely() && cloud_conn->HasPresence();
}

int NetworkConn::NativeGroupClientId() const
{
    auto session = IsConnectedCollaboratively();
    return session ? session->SelfClientId() : 0;
}

bool NetworkConn::RealLocalConnection() const
{
    return local_conn && local_conn->real_local_connection;
}

bool NetworkConn::OpenGroupsNatively() const
{
    return CouldOpenGroupsNatively() &&
           (!CouldOpenSketchupGroups() || GetOpenGroupsNativelyOption());
}

bool NetworkConn::CheckRubyVersion(int64_t req_ruby_version, const std::string& show_version)
{
    if (ruby_version >= req_ruby_version || standalone_handler)
        return true;
    if (!show_version.empty()) {
        MessageBoxRequest box;
        box.title = "Error";
        box.is_red = true;
        box.text = "This command cannot be completed because the 'Quorvane' extension inside "
                   "SketchUp is too old (" +
                   std::to_string(ruby_version) + "). Please update it to at least '" +
                   show_version + "'";
        if (const auto page = Settings::Get("download_page"); !page.empty())
            box.text += " from '" + page + "'";
        ShowMessageBox(std::move(box));
    }
    return false;
}

// ── Sending ──

void NetworkConn::SetStandaloneHandler(std::shared_ptr<IStandaloneHandler> handler)
{
    if (!handler && standalone_handler)
        standalone_handler->FileWasDeleted();
    standalone_handler = std::move(handler);
}

bool NetworkConn::ExecuteOperations(const RecordList& descriptions, bool report_errors)
{
    if (descriptions.empty())
        return false;
    if (standalone_handler) {
        auto handler = standalone_handler; // an edit may end it
        handler->ExecuteOperations(descriptions);
        return true;
    }
    if (local_conn && !local_conn->IsDisconnected()) {
        local_conn->SendObjs(descriptions);
        return true;
    }
    if (report_errors)
        SetErrorTextOnController(local_conn ? "Lost\nSkUp" : "No\nEdits");
    return false;
}

bool NetworkConn::ExecuteDirectOperation(Record op)
{
    if (!local_conn || local_conn->IsDisconnected())
        return false;
    local_conn->SendObj(std::move(op));
    return true;
}

std::function<bool(Record)> NetworkConn::GetThreadedOperationExecuter() const
{
    return [conn = local_conn](Record op) {
        if (!conn || conn->IsDisconnected())
            return false;
        if (op)
            conn->SendObj(std::move(op));
        return true;
    };
}

void NetworkConn::CloudExecuteOperations(const RecordList& operations)
{
    if (IsConnectedRemotely())
        cloud_conn->CloudExecuteOperations(operations);
}

void NetworkConn::SendPositionUpdate()
{
    if (local_conn && !local_conn->IsDisconnected())
        local_conn->SendPositionUpdate();
    if (IsConnectedRemotely())
        cloud_conn->SendPositionUpdate();
    activity_detector.Ping();
}

void NetworkConn::OnLateFrame()
{
    if (sends_positions_itself && model_is_updating == false)
        SendPositionUpdate();
}
