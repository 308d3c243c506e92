#pragma once
// One session with others, from the headset's side. Its channel carries two things: the desktop's
// records, as from a cable, and what the session itself says about its people.
//
// Main thread, except the byte stream.

#include <memory>
#include <optional>
#include <string>

#include "cloud/CollabSession.h"
#include "cloud/IMultiPlayerNetworking.h"
#include "cloud/MultiPlayer.h"
#include "cloud/RecordChannel.h"
#include "cloud/SharedDataManager.h"
#include "link/ICloudSide.h"

class MultiPlayerNetworking : public RecordChannel, public ISession, public IMultiPlayerNetworking {
public:
    // Starts soon.
    static std::shared_ptr<MultiPlayerNetworking> Create(std::string code_hash,
                                                         CollabSession::Listener listener,
                                                         const CollabSession::Entrance& entrance);
    static const std::string& GetProcessUid(); // digits, the same for the whole run
    void Shutdown() override;                  // soon, and nobody joins again; any thread
    bool IsComingBack() const;                 // by itself, and has no link yet

    // ── ISession ──
    void ReceiveRemotePlayerPosition(const RawBytes& rawdata) override;
    void SendPositionUpdate() override;
    int SelfClientId() const override { return self_client_id; }
    bool HasPresence() const override { return bool(multiplayer); }
    void DoneStartingUp() override;

    // ── IMultiPlayerNetworking ──
    engine::Ref<MultiPlayer> GetMultiPlayer() const override { return multiplayer; }
    void MuteButtonClicked(int id, bool change_to_muted) override;
    void UpdateSharedData(const std::string& key, const std::vector<double>& parameters) override;
    void Rally(engine::Vector3 center, engine::Vector3 forward, engine::Vector3 right,
               float scale) override;
    bool IsCollaborative() const override { return true; }
    void ViewOnlyButtonClicked(int id, bool change_to_viewonly) override;

private:
    struct CCommand;
    std::shared_ptr<MultiPlayerNetworking> Self();
    void Start();
    void ChannelOpened();
    void ChannelClosed();
    void End();
    void ReceivedText(std::string_view text) override;
    void StartDirectCloudConnection() override;
    void AcceptMessage(const CCommand& command);
    void ReloadHint();
    void DisplayConnectionProgress(const std::string& progress);
    void DisplayError(const std::string& error);
    template <class M>
    void Send(const M& message);

    std::string code_hash;
    CollabSession::Listener listener;
    CollabSession::Entrance entrance;
    bool session_will_reload = false; // accepted: when the channel ends by itself, join again

    engine::Ref<MultiPlayer> multiplayer;
    std::optional<MultiPlayer::PlayerSettings> published_settings;
    SharedDataManager shared_data_mgr;
    int self_client_id = 0;
};
