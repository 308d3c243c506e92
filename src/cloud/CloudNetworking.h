#pragma once
// A model that is viewed from the cloud. Its channel brings the model in compressed blocks, and
// tells who else views it, where they are, and what they draw.
//
// Main thread, unless it says otherwise.

#include <deque>
#include <memory>
#include <optional>
#include <string>

#include "cloud/IMultiPlayerNetworking.h"
#include "cloud/InflatedStream.h"
#include "cloud/MultiPlayer.h"
#include "cloud/RetryWebSocket.h"
#include "cloud/SharedDataManager.h"
#include "core/BoundedSizeQueue.h"
#include "link/ICloudSide.h"
#include "wire/KBase.h"

struct SCommand { // what the cloud says
    std::string cmd, name;
    int id = 0, count = 0, done = 0;
    std::vector<std::string> names;
    int rawlength = 0; // bytes that follow in binary messages
    uint32_t col = 0;  // red | green << 8 | blue << 16
    std::vector<float> f;
    std::optional<std::vector<double>> param;
    std::vector<uint8_t> rawdata;

    int64_t SizeEstimate() const { return int64_t(rawdata.size()) + 2000; }
};
BOOST_DESCRIBE_STRUCT(SCommand, (), (cmd, name, id, count, done, names, rawlength, col, f, param))

class CloudNetworking : public engine::Component, public IMultiPlayerNetworking {
public:
    static bool IsValidRemoteModel(const std::string& base_url, const std::string& url);
    // Of this component, once. `trusted`: the server is the one of the settings, so what it says
    // about a model may be kept.
    void LoadRemoteModel(const RemoteModel& remote, bool trusted);
    void Shutdown();
    bool IsDisconnected() const { return !ws; }
    void SendPositionUpdate();
    void CloudExecuteOperations(const RecordList& operations);
    const std::string& ModelName() const { return model_name; }

    // ── IMultiPlayerNetworking ──
    engine::Ref<MultiPlayer> GetMultiPlayer() const override { return multiplayer; }
    void MuteButtonClicked(int id, bool change_to_muted) override;
    void UpdateSharedData(const std::string& key, const std::vector<double>& parameters) override;
    void Rally(engine::Vector3 center, engine::Vector3 forward, engine::Vector3 right,
               float scale) override;
    bool IsCollaborative() const override { return false; }

    void OnFrame() override;
    void OnDestroyed() override;

private:
    // What the threads share with this, and outlives it.
    struct Link;
    void StartWebSocket();
    void Handle(SCommand& command);
    void InvalidHash();
    template <class M>
    void Enqueue(const M& message);

    engine::Ref<MultiPlayer> multiplayer;
    std::string cloud_server, model_name;
    std::shared_ptr<InflatedStream> stream;
    std::shared_ptr<RetryWebSocket> ws;
    std::shared_ptr<Link> link;
    MultiPlayer::PlayerSettings published_settings;
    SharedDataManager shared_data_mgr;
};
BOOST_DESCRIBE_STRUCT(CloudNetworking, (engine::Component), ())
