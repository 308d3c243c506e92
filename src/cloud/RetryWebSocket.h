#pragma once
// A channel to the cloud that outlives its sockets. A headset moves about, and its line breaks now
// and then: both sides keep what they have sent until the other has acknowledged it, and a new
// socket goes on where the old one ended. So messages arrive in order, each once.
//
// A message of the channel itself is a text that begins with "@": a number acknowledges, an object
// greets, goes on or ends.
//
// Any thread. `on_open` and `on_message` come on the thread of a socket, one at a time; the other
// two on the main thread, at the end. Handlers must not own the channel.

#include <deque>
#include <functional>
#include <memory>
#include <mutex>
#include <span>
#include <string>
#include <string_view>
#include <vector>

#include "engine/frame/Event.h"
#include "engine/platform/Net.h"

class RetryWebSocket : public std::enable_shared_from_this<RetryWebSocket> {
public:
    ~RetryWebSocket(); // closes it

    // ── Set before Connect ──
    std::function<void()> on_open; // the server has taken the channel up
    std::function<void(std::span<const uint8_t> bytes, bool is_text)> on_message;
    std::function<void(const std::string& why)> on_error; // then also on_close
    std::function<void()> on_close;                       // once, when it has ended for good

    // Once, with the address of the server up to its own last parameter.
    void Connect(const std::string& url_base);
    // What is sent before the server answers leaves after that. A closed channel drops it.
    void Send(std::string_view text); // std::logic_error for one that begins with "@"
    void SendMessage(std::span<const uint8_t> bytes);
    void SendInPieces(std::span<const uint8_t> bytes); // of a stream: long ones leave as several
    // For threads that send much: waits while a slow line still has plenty to carry.
    void WaitForRoom();
    void Close();
    bool IsClosed();

private:
    enum class Status { AttemptInitial, Connected, AttemptReconnect, Closed };
    struct Msg {
        std::vector<uint8_t> bytes;
        bool is_text;
    };
    void LockedSend(std::span<const uint8_t> bytes, bool is_text);
    void LockedOpenWs();
    void Received(uint64_t socket, std::span<const uint8_t> bytes, bool is_text);
    // True: the channel has just opened.
    bool LockedHandleControl(std::string_view text);
    bool LockedHandleMetaMessage(std::string_view json);
    void LockedGotAck(int n);
    void LockedConnected();
    void SocketClosed(uint64_t socket);
    void LockedCloseDefinitely(const std::string& msg, bool error);
    void LockedForgetSocket();
    void ApplicationIsQuitting();
    void Th_RunTimer();
    bool LockedTick(); // false: the channel has ended

    // One message after the other, also when a new socket has taken the place of an old one. Never
    // taken by whoever sends or closes: a handler may wait for them.
    std::mutex delivery_lock;

    std::mutex my_lock; // guards all that follows
    Status status = Status::AttemptInitial;
    std::string rws_url;        // ends with "rws="
    std::string retry_id = "1"; // then the server's: whoever has it can take the channel over
    std::shared_ptr<engine::WebSocketClient> current_ws;
    uint64_t current_number = 0; // of that socket
    bool delivering = false;     // a handler works: the line isn't to blame for the silence
    int timer_remaining = 0;     // seconds of silence until the socket is given up
    int reconnect_attempts = 0, max_reconnect_attempts = 0;
    int out_base = 0;          // number of the first message in out_queue
    std::deque<Msg> out_queue; // not acknowledged yet
    int in_recv = 0;           // messages received
    uint64_t on_quit = 0;
};
