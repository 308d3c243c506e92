#pragma once
// The connection to whoever shows the model: a desktop, a relay, or a session with others. The only
// concrete one.

#include <memory>
#include <utility>
#include <vector>

#include "core/Timed.h"
#include "wire/GenericThreadConnection.h"

class ISession;

struct KPositionMsg : KBase {
    std::string cmd = "pos";
    std::vector<float> m; // blocks of 17: a code, then a matrix as the desktop stores it
    std::vector<float> v; // the point about which the head turns; or nothing
    bool FollowedByFeedbackFlush() const override { return false; }
    bool LogOutboundPacket() const override { return false; }
    bool IsPositionPacket() const override { return true; }
};
BOOST_DESCRIBE_STRUCT(KPositionMsg, (KBase), (cmd, m, v))

class LocalThreadConnection : public GenericThreadConnection {
public:
    static std::shared_ptr<LocalThreadConnection>
    Create(std::shared_ptr<IBinaryConnection> binary_conn, bool early_message_mode);

    void ReceiveRemotePlayerPosition(const RawBytes& rawdata); // of another user
    void SendPositionUpdate();                                 // at most ten times a second
    static std::shared_ptr<KPositionMsg> BuildPosition();

    const std::shared_ptr<ISession>& mp_session() const { return session; } // none: not a session
    bool real_local_connection = false; // the desktop runs on this very machine

    // What its desktop has set before it began the model for which that is. Main thread.
    bool KeepOption(const QCommand& option); // false: nobody needs so much
    std::vector<QCommand> TakeOptions() { return std::exchange(options, {}); }

protected:
    std::string ClassName() const override { return "LocalThreadConnection"; }
    void LogOutboundPacket(const std::string& json) override;
    bool FlushesFeedback() const override { return session != nullptr; }

private:
    std::shared_ptr<ISession> session;
    std::vector<QCommand> options; // of each name the newest, in the order in which they came
    Timed::Time next_sending_position;
};
