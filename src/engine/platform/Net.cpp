#include "engine/platform/Net.h"

#include <cerrno>
#include <cmath>
#include <cstring>
#include <mutex>
#include <system_error>

#include <arpa/inet.h>
#include <ifaddrs.h>
#include <net/if.h>
#include <netdb.h>
#include <netinet/in.h>
#include <netinet/tcp.h>
#include <poll.h>
#include <sys/socket.h>
#include <unistd.h>

#include "engine/frame/Drive.h"
#include "engine/frame/Frame.h"
#include "engine/frame/Threads.h"
#include "engine/platform/Numbers.h"
#include "engine/platform/Preferences.h"

namespace engine {

namespace {

constexpr int OUT_OF_REACH = 15; // seconds without an answer until a connection counts as lost

[[noreturn]] void Fail(const std::string& what)
{
    throw std::system_error(errno, std::generic_category(), what);
}

double RealTime()
{
    return std::chrono::duration<double>(std::chrono::steady_clock::now().time_since_epoch())
        .count();
}

SocketHandle Open(int type)
{
    SocketHandle socket(::socket(AF_INET, type | SOCK_CLOEXEC, 0));
    if (socket.Get() < 0)
        Fail("can't make a socket");
    return socket;
}

template <class V>
void SetOption(const SocketHandle& socket, int level, int option, const V& value, const char* what)
{
    if (setsockopt(socket.Get(), level, option, &value, sizeof value) != 0)
        Fail(what);
}

sockaddr_in ToNative(Address address)
{
    sockaddr_in native{};
    native.sin_family = AF_INET;
    native.sin_port = htons(address.port);
    native.sin_addr.s_addr = htonl(address.ip);
    return native;
}

Address FromNative(const sockaddr_in& native)
{
    return {ntohl(native.sin_addr.s_addr), ntohs(native.sin_port)};
}

void Bind(const SocketHandle& socket, Address to)
{
    auto native = ToNative(to);
    if (bind(socket.Get(), reinterpret_cast<sockaddr*>(&native), sizeof native) != 0)
        Fail("can't open " + to.Text());
}

Address LocalOf(const SocketHandle& socket)
{
    sockaddr_in native{};
    socklen_t size = sizeof native;
    if (getsockname(socket.Get(), reinterpret_cast<sockaddr*>(&native), &size) != 0)
        Fail("a socket has no address");
    return FromNative(native);
}

SocketHandle Listen(uint16_t port)
{
    auto socket = Open(SOCK_STREAM | SOCK_NONBLOCK);
    SetOption(socket, SOL_SOCKET, SO_REUSEADDR, 1, "can't share a port");
    Bind(socket, {0, port});
    if (listen(socket.Get(), 16) != 0)
        Fail("can't listen on port " + std::to_string(port));
    return socket;
}

struct EarlyListener {
    std::mutex lock;                // guards the fields below
    SocketHandle socket, datagrams; // the second keeps others from the port, too
    uint16_t port = 0;
};

EarlyListener& TheEarlyListener()
{
    static EarlyListener early;
    return early;
}

SocketHandle TakeOrListen(uint16_t port)
{
    auto& early = TheEarlyListener();
    std::lock_guard guard(early.lock);
    if (early.socket.Get() >= 0 && port == early.port)
        return std::exchange(early.socket, SocketHandle());
    return Listen(port);
}

SocketHandle BindDatagrams(Address local)
{
    auto socket = Open(SOCK_DGRAM | SOCK_NONBLOCK);
    Bind(socket, local);
    return socket;
}

SocketHandle TakeOrBindDatagrams(Address local)
{
    auto& early = TheEarlyListener();
    std::lock_guard guard(early.lock);
    if (early.datagrams.Get() >= 0 && local.ip == 0 && local.port == early.port)
        return std::exchange(early.datagrams, SocketHandle());
    return BindDatagrams(local);
}

// Without an answer the system asks for up to half a minute, but the end of the program ends this.
sockaddr_in LookUp(const std::string& host)
{
    auto found = CallUnattended<sockaddr_in>([host] {
        addrinfo wanted{}, *all = nullptr;
        wanted.ai_family = AF_INET;
        wanted.ai_socktype = SOCK_DGRAM;
        if (int error = getaddrinfo(host.c_str(), nullptr, &wanted, &all))
            throw std::runtime_error("can't find " + host + ": " + gai_strerror(error));
        std::unique_ptr<addrinfo, decltype(&freeaddrinfo)> owner(all, freeaddrinfo);
        return *reinterpret_cast<sockaddr_in*>(all->ai_addr);
    });
    constexpr auto MOMENT = std::chrono::milliseconds(20);
    while (found.wait_for(MOMENT) != std::future_status::ready)
        if (!Frame::Running())
            throw std::runtime_error("the program ends before it has found " + host);
    return found.get();
}

} // namespace

std::string Address::Text() const
{
    std::string text;
    for (int shift = 24; shift >= 0; shift -= 8)
        text += std::to_string(ip >> shift & 255) + (shift ? "." : ":");
    return text + std::to_string(port);
}

SocketHandle::~SocketHandle()
{
    if (handle >= 0)
        close(handle);
}

// ── TCP ──

TcpSocket::TcpSocket(SocketHandle connected) : socket(std::move(connected))
{
    // A connection that is gone already refuses these, and says so at the first Receive.
    TrySetOption(TCP_NODELAY, 1); // small records must not wait for the next one
    TrySetOption(TCP_USER_TIMEOUT, OUT_OF_REACH * 1000);
    TrySetOption(TCP_KEEPIDLE, OUT_OF_REACH / 3);
    TrySetOption(TCP_KEEPINTVL, OUT_OF_REACH / 3);
}

void TcpSocket::TrySetOption(int option, int value)
{
    setsockopt(socket.Get(), IPPROTO_TCP, option, &value, sizeof value);
}

void TcpSocket::KeepAlive(bool on)
{
    const int value = on;
    setsockopt(socket.Get(), SOL_SOCKET, SO_KEEPALIVE, &value, sizeof value);
}

std::unique_ptr<TcpSocket> TcpSocket::Connect(Address to)
{
    auto socket = Open(SOCK_STREAM);
    auto native = ToNative(to);
    if (connect(socket.Get(), reinterpret_cast<sockaddr*>(&native), sizeof native) != 0)
        return nullptr;
    return std::make_unique<TcpSocket>(std::move(socket));
}

int TcpSocket::Receive(std::span<uint8_t> into)
{
    {
        inner::Away away(socket.Get()); // it counts as idle only while there is nothing to read
        pollfd readable{socket.Get(), POLLIN, 0};
        while (poll(&readable, 1, -1) < 0 && errno == EINTR)
            ;
    }
    ssize_t count = 0;
    do
        count = recv(socket.Get(), into.data(), into.size(), 0);
    while (count < 0 && errno == EINTR);
    return static_cast<int>(count);
}

bool TcpSocket::SendAll(std::span<const uint8_t> bytes)
{
    inner::Away away;
    while (!bytes.empty()) {
        auto count = send(socket.Get(), bytes.data(), bytes.size(), MSG_NOSIGNAL);
        if (count >= 0)
            bytes = bytes.subspan(count);
        else if (errno != EINTR)
            return false;
    }
    return true;
}

void TcpSocket::Shutdown()
{
    shutdown(socket.Get(), SHUT_RDWR);
}

Address TcpSocket::Remote() const
{
    sockaddr_in native{};
    socklen_t size = sizeof native;
    if (getpeername(socket.Get(), reinterpret_cast<sockaddr*>(&native), &size) != 0)
        return {}; // it has ended
    return FromNative(native);
}

TcpListener::TcpListener(uint16_t port) : socket(TakeOrListen(port)) {}

std::unique_ptr<TcpSocket> TcpListener::Accept()
{
    SocketHandle accepted(accept4(socket.Get(), nullptr, nullptr, SOCK_CLOEXEC));
    if (accepted.Get() < 0)
        return nullptr;
    return std::make_unique<TcpSocket>(std::move(accepted));
}

uint16_t TcpListener::Port() const
{
    return LocalOf(socket).port;
}

uint16_t TcpListener::OpenEarly(uint16_t port)
{
    auto& early = TheEarlyListener();
    std::lock_guard guard(early.lock);
    for (int tries = 0;; ++tries) {
        early.socket = Listen(port);
        early.port = LocalOf(early.socket).port;
        try {
            early.datagrams = BindDatagrams({0, early.port});
            break;
        } catch (const std::system_error&) {
            if (port != 0 || tries == 100)
                throw;
        }
    }
    Settings::Put("port", std::to_string(early.port));
    return early.port;
}

// ── UDP ──

UdpSocket::UdpSocket(Address local, std::optional<uint32_t> group)
{
    const bool shared = group && local.ip == 0;
    socket = shared ? Open(SOCK_DGRAM | SOCK_NONBLOCK) : TakeOrBindDatagrams(local);
    if (shared) {
        SetOption(socket, SOL_SOCKET, SO_REUSEADDR, 1, "can't share a port");
        Bind(socket, local);
    }
    SetOption(socket, IPPROTO_IP, IP_TTL, 1, "can't limit the reach of a socket");
    if (!group)
        return;

    // A socket bound to one interface's address gets nothing that is sent to a group. So a second
    // one is bound to the group's own address, which several programs can share.
    ip_mreq membership{};
    membership.imr_multiaddr.s_addr = htonl(*group);
    membership.imr_interface.s_addr = htonl(local.ip);
    if (local.ip != 0) {
        SetOption(socket, IPPROTO_IP, IP_MULTICAST_IF, membership.imr_interface,
                  "can't send through one interface");
        group_receiver = Open(SOCK_DGRAM | SOCK_NONBLOCK);
        SetOption(group_receiver, SOL_SOCKET, SO_REUSEADDR, 1, "can't share a port");
        Bind(group_receiver, {*group, Local().port});
    }
    auto& receiver = local.ip != 0 ? group_receiver : socket;
    // Only through its own interface: otherwise it also gets what other sockets have joined.
    SetOption(receiver, IPPROTO_IP, IP_MULTICAST_ALL, 0, "can't receive from one interface");
    SetOption(receiver, IPPROTO_IP, IP_ADD_MEMBERSHIP, membership, "can't join a group");
}

void UdpSocket::Connect(std::string_view host, uint16_t port)
{
    const std::string name(host);
    auto native = LookUp(name);
    native.sin_port = htons(port);
    constexpr int USUAL_REACH = 64; // routers
    SetOption(socket, IPPROTO_IP, IP_TTL, USUAL_REACH, "can't lift the reach of a socket");
    if (connect(socket.Get(), reinterpret_cast<sockaddr*>(&native), sizeof native) != 0)
        Fail("can't reach " + name);
}

bool UdpSocket::Send(std::span<const uint8_t> bytes, std::optional<Address> to)
{
    ssize_t sent;
    if (to) {
        auto native = ToNative(*to);
        sent = sendto(socket.Get(), bytes.data(), bytes.size(), MSG_NOSIGNAL,
                      reinterpret_cast<sockaddr*>(&native), sizeof native);
    } else
        sent = send(socket.Get(), bytes.data(), bytes.size(), MSG_NOSIGNAL);
    return sent >= 0 || errno != ENETUNREACH;
}

int UdpSocket::Receive(std::span<uint8_t> into, Address& from)
{
    for (const auto* one : {&socket, &group_receiver}) {
        if (one->Get() < 0)
            continue;
        sockaddr_in native{};
        socklen_t size = sizeof native;
        auto count = recvfrom(one->Get(), into.data(), into.size(), 0,
                              reinterpret_cast<sockaddr*>(&native), &size);
        if (count > 0) {
            from = FromNative(native);
            return static_cast<int>(count);
        }
    }
    return 0;
}

Address UdpSocket::Local() const
{
    return LocalOf(socket);
}

std::vector<UdpSocket*> UdpSocket::Wait(std::span<UdpSocket* const> sockets, double seconds)
{
    std::vector<pollfd> handles;
    for (auto* one : sockets)
        for (const auto* handle : {&one->socket, &one->group_receiver})
            handles.push_back({handle->Get(), POLLIN, 0}); // a negative one is left out

    // A driven clock may stand still or leap, so the system only waits for a moment at a time. It
    // doesn't move while the main thread waits.
    constexpr double MOMENT = 0.01;
    auto now = inner::OnMainThread() ? RealTime : Clock::Now;
    const double end = now() + seconds, longest = inner::ClockRuns() ? 3600 : MOMENT;
    auto milliseconds = [&] {
        return int(std::ceil(std::clamp(end - now(), 0.0, longest) * 1000));
    };
    inner::Away away;
    while (poll(handles.data(), handles.size(), milliseconds()) == 0 && now() < end)
        ;

    std::vector<UdpSocket*> ready;
    for (size_t i = 0; i < sockets.size(); ++i)
        if (handles[2 * i].revents || handles[2 * i + 1].revents)
            ready.push_back(sockets[i]);
    return ready;
}

std::vector<uint32_t> LocalAddresses()
{
    ifaddrs* first = nullptr;
    if (getifaddrs(&first) != 0)
        Fail("can't list the network's interfaces");
    std::unique_ptr<ifaddrs, decltype(&freeifaddrs)> owner(first, freeifaddrs);
    std::vector<uint32_t> addresses;
    for (auto* one = first; one; one = one->ifa_next)
        if (one->ifa_addr && one->ifa_addr->sa_family == AF_INET && (one->ifa_flags & IFF_UP) &&
            !(one->ifa_flags & IFF_LOOPBACK))
            addresses.push_back(FromNative(*reinterpret_cast<sockaddr_in*>(one->ifa_addr)).ip);
    return addresses;
}

} // namespace engine
