#pragma once
// Sockets, HTTP and WebSockets. Any thread, except where it says main.

#include <cstdint>
#include <functional>
#include <memory>
#include <optional>
#include <span>
#include <string>
#include <string_view>
#include <vector>

#include "engine/frame/Task.h"

namespace engine {

struct Address {
    uint32_t ip = 0;
    uint16_t port = 0;
    std::string Text() const;
}; // IPv4
class TcpSocket {
public:
    int Receive(std::span<uint8_t> into); // waits; 0 or less: ended
    bool SendAll(std::span<const uint8_t> bytes);
    void Shutdown(); // both ways; wakes a waiting Receive
    Address Remote() const;
};
class TcpListener {
public:
    explicit TcpListener(uint16_t port);
    std::unique_ptr<TcpSocket> Accept();
    uint16_t Port() const;
}; // none pending: null
class UdpSocket {
public:
    UdpSocket(Address local, std::optional<uint32_t> group = {}); // time to live 1
    void Connect(std::string_view host, uint16_t port); // resolves: not on the main thread
    bool Send(std::span<const uint8_t> bytes, std::optional<Address> to = {});
    int Receive(std::span<uint8_t> into, Address& from); // 0: nothing there
    Address Local() const;
    static std::vector<UdpSocket*> Wait(std::span<UdpSocket* const> sockets,
                                        double seconds); // those with something to read
};
std::vector<uint32_t> LocalAddresses(); // of interfaces that are up, without loopback
struct HttpRequest {
    std::string url;
    std::vector<std::pair<std::string, std::string>> headers;
    std::optional<std::string> post;
};
struct HttpReply {
    int status = 0;
    std::vector<uint8_t> body;
    std::string error;
}; // error is set from status 400 on
HttpReply
Fetch(const HttpRequest& request,
      double at_most = 1e9); // waits, at most so many seconds of real time; background threads
Awaitable Transfer(HttpRequest request, HttpReply& reply,
                   double at_most = 1e9); // main: co_await in tasks
std::string FormEncoded(std::string_view text);
class WebSocketClient { // ws and wss; connects once
public:
    std::function<void()> on_open;
    std::function<void(std::span<const uint8_t>, bool is_text)> on_message; // on its own thread
    std::function<void(std::string)> on_error;
    std::function<void()> on_close; // on_close: exactly once, on every way out
    void Connect(std::string url);
    void Send(std::span<const uint8_t> bytes, bool is_text);
    void Close(); // keep-alive: 10 minutes; close status 1000
    bool SendLast(std::string_view text,
                  double seconds); // waits until it has left: for the end of the program
};

} // namespace engine
