#pragma once
// Plays the cloud for any number of headsets: sessions joined by a code, models to visit, the
// relay, a room for voices, and whatever pages a script says. Behind each headset stands a scripted
// desktop of its own.
//
//     peers::Cloud cloud({.model = "box"});
//     StageProcess headset({"--set", "unity_multiedit_server=" + cloud.Address("/multiedit/f1")});
//     cloud.Do({{"do", "wait"}, {"to", 1}, {"text", {{"cmd", "multiedit"}}}});
//
// `quorvane-cloud --help` lists the commands. Clients are numbered as they come, on whatever path.

#include <condition_variable>
#include <map>
#include <memory>
#include <mutex>
#include <set>
#include <thread>

#include "peers/Script.h"
#include "peers/Sockets.h"

namespace peers {

class Cloud {
public:
    struct Options {
        int port = 0; // any free one
        std::string model = "box";
    };
    explicit Cloud(Options options);
    Cloud() : Cloud(Options()) {}
    ~Cloud();
    Cloud(const Cloud&) = delete;

    int Port() const { return sockets->Port(); }
    int UdpPort() const { return udp_port; }
    std::string Address(const std::string& path = "") const
    {
        return "ws://127.0.0.1:" + std::to_string(Port()) + path;
    }
    Json Do(const Json& line); // throws what goes wrong

private:
    struct Message {
        std::string bytes;
        bool is_text;
    };
    struct Desktop;
    struct Client {
        int id = 0;
        std::string kind; // the path without its parameters
        int socket = 0;   // 0: none now
        std::string key;  // by which it comes back; also its prefix in the voice room
        bool forgotten = false, joined = false;
        int received = 0;               // data messages
        int first_sent = 0;             // number of the first one in `sent`
        std::deque<Message> sent;       // not acknowledged yet
        bool reconnecting = false;      // says first what it has received
        std::vector<Json> texts;        // that no script has waited for
        std::vector<std::string> paths; // the same
        Json about;                     // name, colour, flags, parameters
        std::unique_ptr<Desktop> desktop;
        std::optional<Bytes> udp_address; // in the voice room
        uint16_t time_stamp = 0;
    };

    struct Page {
        int status;
        std::string body;
        bool hold; // the answer waits for the next page
    };

    void Opened(int socket, const std::string& path);
    void Received(int socket, const std::string& bytes, bool is_text);
    void Closed(int socket);
    void Control(Client& client, const std::string& text);
    void Data(Client& client, Message message);
    void SendText(Client& client, const Json& text);
    void SendBytes(Client& client, const Bytes& bytes); // in pieces
    void Acknowledge();
    void Gone(Client& client); // for good

    void InSession(Client& client, const Json& text);
    void InCloudModel(Client& client, const Json& text);
    void SendModel(Client& client, int64_t cached);
    void Join(Client& client, const Json& about);
    void StartDesktop(Client& client, bool streams);
    void FromHeadset(Client& client, const std::string& bytes); // to its desktop, and to the others
    void ToOthers(const Client& from, const Json& text);
    std::vector<Client*> Others(const Client& client);
    Json People(const Client& client, const char* cmd) const; // what is said about that client

    void ServeVoices();
    void Voice(Client& from, Bytes packet);
    void TellVoiceRoom(Client& client);

    const Page* PageFor(const std::string& path) const; // none: nothing was said about it
    void Requested(int request, const std::string& path);
    void SetPage(const Json& line);
    Json Requests() const;

    Client& At(const Json& line);
    Json Wait(const Json& line);

    Options options;
    Model model;
    int udp = -1, udp_port = 0;
    std::thread voices;

    std::mutex lock; // guards what follows
    std::condition_variable changed;
    bool ending = false;
    std::map<int, std::unique_ptr<Client>> clients;
    std::map<int, int> by_socket;
    int percent_lost = 0, lost_share = 0;
    std::map<std::string, Page> pages; // by the beginning of their paths
    std::vector<std::string> requests; // as they came
    std::map<int, std::string> open_requests;
    size_t most_open_requests = 0;

    std::unique_ptr<Sockets> sockets; // ends first
};

} // namespace peers
