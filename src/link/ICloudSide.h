#pragma once
// What the cloud rooms bring to the desktop link: a session with others and a model seen from the
// cloud. Both hand over a byte stream that carries the same records as a desktop.

#include <memory>
#include <optional>
#include <string>
#include <vector>

#include "wire/KBase.h"
#include "wire/RawBytes.h"

// A byte stream that is a session with others implements this as well.
class ISession {
public:
    virtual ~ISession() = default;
    virtual void ReceiveRemotePlayerPosition(const RawBytes& rawdata) = 0;
    virtual void SendPositionUpdate() = 0;
    virtual int SelfClientId() const = 0;
    virtual bool HasPresence() const = 0; // others can be seen
    virtual void DoneStartingUp() = 0;    // the loading screen is up
};

// A model that is viewed from the cloud.
class ICloudConnection {
public:
    virtual ~ICloudConnection() = default;
    virtual void Shutdown() = 0;
    virtual bool IsDisconnected() const = 0;
    virtual bool HasPresence() const = 0;
    virtual void SendPositionUpdate() = 0;
    virtual void CloudExecuteOperations(const RecordList& operations) = 0;
    virtual std::optional<std::string> TryGetRemoteFilename() const = 0;
};

struct RemoteModel {
    std::string url;                     // or "multiedit:" and the code of a session
    std::optional<std::string> base_url; // of the cloud; none: the one that is known
    std::string name;
    bool muted = false; // others don't hear the person until they want it
};

// Offered (core/Offered.h) by the cloud room. Main thread, except GetUniqueShortId.
class ICloudSide {
public:
    virtual ~ICloudSide() = default;
    virtual std::string GetUniqueShortId() const = 0; // any thread; empty: none yet
    virtual bool IsValidRemoteModel(const std::string& base_url, const std::string& url) const = 0;
    virtual void LoadRemoteModel(const RemoteModel& remote) = 0; // with a `base_url`
    virtual void JoinSession(const std::string& code) = 0;       // muted
    virtual void RemoveCloudNetworking() = 0; // what an earlier cloud model has left
    // Tells the other people of the session; nothing without one.
    virtual void UpdateSharedData(const std::string& key, const std::vector<double>& values) = 0;
};

// The sun that people of a session have in common. Offered by the room of settings. Main thread.
class ISharedSun {
public:
    virtual ~ISharedSun() = default;
    // As others have moved it. True: ask again in the next frame.
    virtual bool SetSharedSunDirection(const std::vector<double>& values) = 0;
};
