#pragma once
// Turns a byte stream into a queue of records that arrive, and sends records from a thread of its
// own. A connection lives once: it starts, runs until either end gives up, and is replaced by
// another object. Its threads own it until they have ended, so dropping it never waits.
//
// A connection in early-message mode first fills its gaps from the content cache: until that ends,
// the reader answers by itself and all records given to SendObj wait.

#include <atomic>
#include <condition_variable>
#include <deque>
#include <memory>
#include <mutex>
#include <string>
#include <string_view>

#include "core/BoundedSizeQueue.h"
#include "engine/frame/Log.h"
#include "wire/IBinaryConnection.h"
#include "wire/KBase.h"
#include "wire/QCommand.h"

class EarlyCache;

class GenericThreadConnection : public std::enable_shared_from_this<GenericThreadConnection> {
public:
    GenericThreadConnection();
    virtual ~GenericThreadConnection();
    GenericThreadConnection(const GenericThreadConnection&) = delete;

    // Once, after std::make_shared.
    void Start(std::shared_ptr<IBinaryConnection> binary_conn, bool early_message_mode);

    // Any thread. The writer never sees half a list. What can't be written as JSON, such as a
    // number that isn't finite, throws, and nothing is sent.
    void SendObj(Record packet);
    void SendObjs(const RecordList& objs); // edits of the model
    void ForgetWaitingEdits();             // their model is gone

    // Main thread. The oldest record received; none when none waits.
    std::unique_ptr<QCommand> GetCommand();
    size_t CommandsWaiting() { return in_queue.Count(); }
    // Main thread, when "texturescomplete" of this very connection is handled: what waits is sent.
    void StopEarlyMessageMode();
    bool InEarlyMessageMode() const { return early_message_mode; }

    // Any thread. Ends both threads and frees what nobody has read yet.
    void Shutdown();
    // One of the threads has ended: nothing will be sent any more.
    bool IsDisconnected() const { return disconnected; }

    const std::shared_ptr<IBinaryConnection>& BinaryConn() const { return binary_conn; }

    // JSON from outside. What can't be read is logged, then thrown as BadRecord.
    template <class T>
    static void FromJsonOverwrite(std::string_view json, T& result_object)
    {
        try {
            engine::FromJson(json, result_object);
        } catch (...) {
            engine::Log::Error("invalid JSON: " + _Escape(json, 200));
            throw;
        }
    }
    template <class T>
    static T FromJson(std::string_view json)
    {
        T result;
        FromJsonOverwrite(json, result);
        return result;
    }
    // Fit for a log: unusual characters become their code, <10> for a line feed.
    static std::string _Escape(std::string_view txt, size_t maxlen);

    struct KFeedbackFlush : KBase {
        std::string cmd = "feedback";
        bool FollowedByFeedbackFlush() const override { return false; }
    };

protected:
    virtual std::string ClassName() const = 0;
    virtual void LogOutboundPacket(const std::string& json) = 0; // writer thread
    // In a session with others, "feedback" follows each burst of records.
    virtual bool FlushesFeedback() const { return false; }

private:
    void Th_RunIn();
    void Th_RunOut();
    struct Rendered {
        Record packet; // none: there is nothing
        std::string json;
        bool is_edit = false;
        explicit Rendered(Record packet = nullptr)
            : packet(std::move(packet)), json(this->packet ? this->packet->ToJson() : "")
        {
        }
    };
    void Th_SendData(const KBase& packet, const std::string& json);
    void Th_SendEarly(const KBase& packet);
    Rendered NextPacket();
    void StartWriter();
    void SetDisconnected();
    void SentLatestPacket(const KBase& packet);
    void OutQueuePendingFlush();

    std::shared_ptr<IBinaryConnection> binary_conn;
    BoundedSizeQueue<std::unique_ptr<QCommand>> in_queue;
    std::atomic<bool> disconnected = false;

    std::mutex out_lock; // guards what follows
    std::condition_variable_any out_queue_ready;
    std::deque<Rendered> out_queue;
    Rendered out_queue_position_packet; // leaves only when the queue is empty

    std::atomic<bool> out_queue_pending_flush = false;
    std::atomic<bool> out_queue_one_shot_event = false;

    std::unique_ptr<EarlyCache> early_cache; // used by the reader alone once it runs
    std::atomic<bool> early_message_mode = false;
};
BOOST_DESCRIBE_STRUCT(GenericThreadConnection::KFeedbackFlush, (KBase), (cmd))
