#pragma once
// Sockets, HTTP and WebSockets. Any thread, except where it says main. What can't be opened throws
// std::system_error; what ends later is an answer. Time-outs go by Clock, unless it says otherwise.

#include <cstdint>
#include <functional>
#include <memory>
#include <optional>
#include <span>
#include <string>
#include <string_view>
#include <utility>
#include <vector>

#include "engine/frame/Task.h"

namespace engine {

struct Address {     // IPv4
    uint32_t ip = 0; // 0: any; 127.0.0.1 is 0x7F000001
    uint16_t port = 0;
    std::string Text() const; // "127.0.0.1:17352"
};

class SocketHandle { // closes it at the end
public:
    explicit SocketHandle(int handle = -1) : handle(handle) {}
    SocketHandle(SocketHandle&& other) : handle(std::exchange(other.handle, -1)) {}
    SocketHandle& operator=(SocketHandle&& other)
    {
        std::swap(handle, other.handle);
        return *this;
    }
    ~SocketHandle();
    int Get() const { return handle; }

private:
    int handle;
};

class TcpSocket {
public:
    explicit TcpSocket(SocketHandle connected);
    static std::unique_ptr<TcpSocket> Connect(Address to); // waits; null when nobody answers
    int Receive(std::span<uint8_t> into);                  // waits; 0 or less: ended
    bool SendAll(std::span<const uint8_t> bytes);          // waits; false: ended
    void Shutdown(); // both ways, from any thread; wakes a waiting Receive
    // The connection ends 15 s after the other side was last heard, if something was sent to it.
    // On: also when nothing was, since the system asks it now and then.
    void KeepAlive(bool on);
    Address Remote() const;

private:
    void TrySetOption(int option, int value);
    SocketHandle socket;
};

class TcpListener {
public:
    explicit TcpListener(uint16_t port); // 0: any free one
    std::unique_ptr<TcpSocket> Accept(); // none pending: null
    uint16_t Port() const;

    // Listens before the program does, so that peers may connect at once: the first TcpListener on
    // this port takes the socket over, and so does the first UdpSocket. 0 finds a port that is free
    // for both. Returns the port and puts it into the setting "port".
    static uint16_t OpenEarly(uint16_t port);

private:
    SocketHandle socket;
};

class UdpSocket { // sends one hop far, unless it is connected
public:
    // With a group it also gets what is sent to the group through the local address's interface.
    UdpSocket(Address local, std::optional<uint32_t> group = {});
    // Resolves: not on the main thread. From then on it hears that host alone.
    void Connect(std::string_view host, uint16_t port);
    // To where it is connected, unless told otherwise. False: its network has gone. What is refused
    // on the way is lost, as datagrams are.
    bool Send(std::span<const uint8_t> bytes, std::optional<Address> to = {});
    int Receive(std::span<uint8_t> into, Address& from); // 0: nothing there
    Address Local() const;
    static std::vector<UdpSocket*> Wait(std::span<UdpSocket* const> sockets,
                                        double seconds); // those with something to read

private:
    SocketHandle socket, group_receiver;
};

std::vector<uint32_t> LocalAddresses(); // of interfaces that are up, without loopback

struct HttpRequest {
    std::string url;
    std::vector<std::pair<std::string, std::string>> headers;
    std::optional<std::string> post;
    size_t longest_answer = SIZE_MAX; // bytes; a longer one is broken off, as an error
};
struct HttpReply {
    int status = 0;
    std::vector<uint8_t> body;
    std::string error; // set from status 400 on, and when there was no answer at all
};
// Waits, at most so many seconds of real time; background threads.
HttpReply Fetch(const HttpRequest& request, double at_most = 1e9);
// Main: co_await in tasks; the reply must live until then. The time goes by Clock as well.
Awaitable Transfer(HttpRequest request, HttpReply& reply, double at_most = 1e9);
std::string FormEncoded(std::string_view text);

struct WebSocketLine;
class WebSocketClient { // ws and wss; connects once
public:
    WebSocketClient();
    ~WebSocketClient(); // as Close: calls may still come until on_close has
    WebSocketClient(const WebSocketClient&) = delete;

    // All on its own thread. Set them before Connect, which takes them over, and let them share
    // what they use: they may outlive this object.
    std::function<void()> on_open;
    std::function<void(std::span<const uint8_t>, bool is_text)> on_message;
    std::function<void(std::string)> on_error; // not when one of the two sides has closed
    std::function<void()> on_close;            // exactly once, on every way out

    // Returns at once. Who says nothing for so many seconds of real time has gone; after half of
    // them a ping asks for an answer.
    void Connect(std::string url, int silence = 20 * 60);
    void Send(std::span<const uint8_t> bytes, bool is_text); // queues; nothing once it is closed
    // Background threads: waits until fewer bytes than that are queued, or the socket has ended.
    void WaitForRoom(size_t fewer_than);
    void Close(); // after what is queued, but within 5 s
    // Waits in real time until it has left: for the end of the program.
    bool SendLast(std::string_view text, double seconds);

private:
    std::shared_ptr<WebSocketLine> line;
};

} // namespace engine
