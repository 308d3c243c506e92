#pragma once
// Plays the desktop on one link: streams models and other records, collects what the headset sends,
// and gives the answers that a desktop gives by itself. A writer thread sends, so nothing here
// waits for a full socket. Failures throw std::runtime_error.

#include <condition_variable>
#include <deque>
#include <functional>
#include <mutex>
#include <optional>
#include <string>
#include <thread>
#include <vector>

#include "peers/Frames.h"
#include "peers/Models.h"
#include "peers/PointCloud.h"

namespace peers {

struct SendLook {
    bool cached = false;              // as "cache", if it has a payload
    size_t piece = 0;                 // bytes a socket write; 0: all at once
    std::optional<size_t> stop_after; // sends only so many bytes
};

class Peer {
public:
    Peer() = default;
    ~Peer() { Close(false); }
    Peer(const Peer&) = delete;

    void Connect(const std::string& host, int port);
    void Use(int socket); // one end of a socket pair; closed at the end
    void Close(bool reset = false);
    bool Connected(); // the headset hasn't ended the link

    void Send(const Frame& frame, const SendLook& look = {});
    void SendBytes(const Bytes& bytes, const SendLook& look = {});
    // Streams up to the first record of that `cmd` (excluded). The rest waits for Continue.
    void SendModel(const Model& model, const std::string& until = {}, const SendLook& look = {},
                   bool update = false);
    void Continue(const std::string& until = {}, const SendLook& look = {});
    void Flush(double within = 60);    // returns when all is written
    bool IsWritten(double within = 0); // or never will be, since the link has ended

    // Takes the oldest unread record whose fields match; none when time is up or the link ended.
    std::optional<Frame> Wait(const Json& fields, double within = 5);
    std::vector<Frame> Received(); // all unread records, in order

    // Called on the reader's thread with each record, before Wait can see it.
    std::function<void(const Frame&)> on_record;
    std::atomic<bool> answer_feedback = false; // "feedback" with "cancelwait"
    std::atomic<bool> answer_refresh = false;  // "refresh_cdef" with that definition
    std::atomic<bool> is_sample = false;       // leads to scenes; says that no edit will stay
    // Answers each "point_cloud_read" from now on; a file that isn't there, without content.
    // Answers with `hold` in their name are kept back; empty: none are.
    void ServeCloud(CloudFiles files, std::string hold = {});

private:
    struct Outgoing {
        Bytes bytes;
        size_t piece = 0;
        std::optional<Bytes> cached_body; // these bytes are its "cache" record
    };
    void Queue(Outgoing outgoing, bool answer = false);
    void Read();
    void Write();
    void Answer(const Frame& frame);
    void AnswerCache(const Json& request);
    void AnswerCloud(const Json& request);
    void LeadToScene(int index);

    int socket = -1;
    std::thread reader, writer;

    std::mutex lock; // guards what follows
    std::condition_variable changed;
    std::deque<Outgoing> outgoing;
    size_t answers = 0; // of these; they come first
    bool writing = false, cache_open = false, ended = false, closing = false;
    std::deque<Bytes> cached_bodies; // "cache" records that the headset hasn't answered
    std::vector<Frame> unread;
    Model latest;
    CloudFiles cloud; // none: nobody answers
    std::string held;

    std::vector<Frame> rest; // of the model that is being streamed
    size_t next = 0;
};

struct Found {
    Bytes reply;
    std::string host; // who answered
    int port = 0;
};
// Sends one datagram to each address ("host:port") and waits for the first answer.
std::optional<Found> Find(const std::vector<std::string>& to, const Bytes& bytes, double within);
extern const Bytes FIND_REQUEST, FIND_REPLY;

} // namespace peers
