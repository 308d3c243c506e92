// What the rooms below ask of the cloud.

#include "cloud/CloudRoom.h"

#include "cloud/CloudIdentity.h"
#include "cloud/CloudNetworking.h"
#include "cloud/CloudNote.h"
#include "cloud/CollabSession.h"
#include "cloud/DSoundNetwork.h"
#include "cloud/FirstScreen.h"
#include "cloud/MultiPlayer.h"
#include "cloud/MultiPlayerNetworking.h"
#include "cloud/Rally.h"
#include "cloud/VideoReader.h"
#include "cloud/WarehouseData.h"
#include "core/Offered.h"
#include "core/SceneLoader.h"
#include "engine/platform/Preferences.h"
#include "engine/scene/Template.h"
#include "link/InboundCommands.h"
#include "link/NetworkConn.h"
#include "tools/framework/IUpperTools.h"

using namespace engine;

static RunState<Ref<CloudNetworking>> cloud_model; // that is viewed, or was last

IMultiPlayerNetworking* CurrentSession()
{
    auto hub = SceneLoader::Get<NetworkConn>();
    if (!hub->IsConnectedMultiplayer())
        return nullptr;
    if (auto session = hub->IsConnectedCollaboratively())
        return dynamic_cast<IMultiPlayerNetworking*>(session.get());
    return *cloud_model ? &**cloud_model : nullptr;
}

namespace {

class Room : public ICloudSide, public IVoice {
public:
    Room()
    {
        Offer<ICloudSide>(this);
        Offer<IVoice>(this);
        Offer<IRally>(&rally);
        Offer<IRecordedSessions>(&recorded_sessions);
        Offer<ICloudNotes>(&notes);
        InboundCommands::Fill("private_warehouse_reply", [](const Inbound& in) {
            WarehouseData::CommandReply(in.record.name);
        });
        model_begins = Model::Begins().Add([] {
            CloudNote::ClearAllNotes();
            CollabSession::ModelBegins();
        });
    }
    ~Room() override
    {
        TakeBack<ICloudSide>(this);
        TakeBack<IVoice>(this);
        TakeBack<IRally>(&rally);
        TakeBack<IRecordedSessions>(&recorded_sessions);
        TakeBack<ICloudNotes>(&notes);
        Model::Begins().Remove(model_begins);
    }

    // ── The desktop link ──
    std::string GetUniqueShortId() const override { return CloudIdentity::ShortId(); }
    bool IsValidRemoteModel(const std::string& base_url, const std::string& url) const override
    {
        return CloudNetworking::IsValidRemoteModel(base_url, url);
    }
    void LoadRemoteModel(const RemoteModel& remote) override
    {
        // A desktop may have named another server, whose content must not pass for that of ours.
        const bool trusted = remote.base_url == Settings::Get("cloud_base_url");
        *cloud_model = Instantiate(SceneLoader::Get<NetworkConn>()->cloudNetworkingPrefab)
                           ->Get<CloudNetworking>();
        (*cloud_model)->LoadRemoteModel(remote, trusted);
    }
    void JoinSession(const std::string& code) override { CollabSession::CodeFromDesktop(code); }
    void RemoveCloudNetworking() override
    {
        if (auto old = std::exchange(*cloud_model, nullptr))
            Destroy(old->object);
    }
    void UpdateSharedData(const std::string& key, const std::vector<double>& values) override
    {
        if (auto* session = CurrentSession())
            session->UpdateSharedData(key, values);
    }

    // ── The tools ──
    bool IsRunning() const override { return DSoundNetwork::IsActive(); }
    bool IsSendingVoiceData() const override
    {
        auto* session = CurrentSession();
        return session && session->GetMultiPlayer()->IsSendingVoiceData();
    }
    void SendVoiceData(bool on) override
    {
        if (auto* session = CurrentSession())
            session->GetMultiPlayer()->SendVoiceData(on);
    }

private:
    Rally rally;
    RecordedSessions recorded_sessions;
    CloudNote notes;
    FirstScreen first_screen;
    uint64_t model_begins = 0;
};
RunState<Room> room;

} // namespace

void OfferCloudRoom()
{
    *room;
}
