#include "peers/Peer.h"

#include <arpa/inet.h>
#include <netdb.h>
#include <netinet/in.h>
#include <netinet/tcp.h>
#include <openssl/sha.h>
#include <poll.h>
#include <sys/socket.h>
#include <unistd.h>

#include <algorithm>
#include <cerrno>
#include <cstring>
#include <stdexcept>

namespace peers {

const Bytes FIND_REQUEST{'Q', 'U', 'O', 'R', 'V', 'A', 'N', '?'};
const Bytes FIND_REPLY{'Q', 'U', 'O', 'R', 'V', 'A', 'N', '!'};

namespace {

using Deadline = std::chrono::steady_clock::time_point;
Deadline In(double seconds)
{
    return std::chrono::steady_clock::now() +
           std::chrono::milliseconds(static_cast<int64_t>(seconds * 1000));
}

[[noreturn]] void Fail(const std::string& what)
{
    throw std::runtime_error(what + ": " + std::strerror(errno));
}

sockaddr_in Resolve(const std::string& host, int port)
{
    addrinfo wanted{}, *found = nullptr;
    wanted.ai_family = AF_INET;
    if (getaddrinfo(host.c_str(), nullptr, &wanted, &found) != 0)
        throw std::runtime_error("unknown host " + host);
    sockaddr_in address;
    std::memcpy(&address, found->ai_addr, sizeof address);
    freeaddrinfo(found);
    address.sin_port = htons(static_cast<uint16_t>(port));
    return address;
}

bool Matches(const Json& record, const Json& fields)
{
    return std::ranges::all_of(fields.items(), [&](const auto& field) {
        return record.contains(field.key()) && record[field.key()] == field.value();
    });
}

} // namespace

void Peer::Connect(const std::string& host, int port)
{
    const sockaddr_in address = Resolve(host, port);
    const int made = ::socket(AF_INET, SOCK_STREAM | SOCK_CLOEXEC, 0);
    if (connect(made, reinterpret_cast<const sockaddr*>(&address), sizeof address) != 0) {
        const int failure = errno;
        close(made);
        errno = failure;
        Fail("can't connect to " + host + ":" + std::to_string(port));
    }
    const int on = 1;
    setsockopt(made, IPPROTO_TCP, TCP_NODELAY, &on, sizeof on);
    Use(made);
}

void Peer::Use(int new_socket)
{
    Close();
    socket = new_socket;
    writing = cache_open = ended = closing = false;
    outgoing.clear();
    answers = 0;
    cached_bodies.clear();
    unread.clear();
    reader = std::thread([this] { Read(); });
    writer = std::thread([this] { Write(); });
}

void Peer::Close(bool reset)
{
    if (socket < 0)
        return;
    if (!reset)
        IsWritten(1); // what was sent before goes out, unless the headset takes nothing more
    {
        std::lock_guard hold(lock);
        closing = true;
        if (reset) {
            outgoing.clear();
            answers = 0;
        }
    }
    changed.notify_all();
    if (reset) {
        const linger at_once{1, 0};
        setsockopt(socket, SOL_SOCKET, SO_LINGER, &at_once, sizeof at_once);
        ::shutdown(socket, SHUT_RD); // wakes the reader; the reset leaves with close
    } else {
        ::shutdown(socket, SHUT_RDWR);
    }
    reader.join();
    writer.join();
    close(socket);
    socket = -1;
}

bool Peer::Connected()
{
    std::lock_guard hold(lock);
    return socket >= 0 && !ended;
}

// ── Sending ──

void Peer::Queue(Outgoing next_out, bool answer)
{
    {
        std::lock_guard hold(lock);
        if (socket < 0)
            throw std::runtime_error("not connected");
        if (answer)
            outgoing.insert(outgoing.begin() + static_cast<ptrdiff_t>(answers++),
                            std::move(next_out));
        else
            outgoing.push_back(std::move(next_out));
    }
    changed.notify_all();
}

void Peer::Send(const Frame& frame, const SendLook& look)
{
    Outgoing out{{}, look.piece, {}};
    if (look.cached && !frame.raw.empty()) {
        Frame wrapped{{{"cmd", "cache"}}, Bytes(SHA_DIGEST_LENGTH)};
        SHA1(frame.raw.data(), frame.raw.size(), wrapped.raw.data());
        const std::string text = frame.record.dump();
        wrapped.raw.insert(wrapped.raw.end(), text.begin(), text.end());
        out.bytes = Pack(wrapped);
        out.cached_body = frame.raw;
    } else {
        out.bytes = Pack(frame);
    }
    if (look.stop_after)
        out.bytes.resize(std::min(out.bytes.size(), *look.stop_after));
    Queue(std::move(out));
}

void Peer::SendBytes(const Bytes& bytes, const SendLook& look)
{
    Queue({bytes, look.piece, {}});
}

void Peer::SendModel(const Model& model, const std::string& until, const SendLook& look,
                     bool update)
{
    {
        std::lock_guard hold(lock);
        latest = model;
    }
    rest = update ? model.AsUpdate() : model.frames;
    next = 0;
    Continue(until, look);
}

void Peer::Continue(const std::string& until, const SendLook& look)
{
    for (; next < rest.size(); next++) {
        if (!until.empty() && rest[next].record.value("cmd", "") == until)
            return;
        Send(rest[next], look);
    }
}

bool Peer::IsWritten(double within)
{
    std::unique_lock hold(lock);
    return changed.wait_until(hold, In(within),
                              [this] { return ended || (outgoing.empty() && !writing); });
}

void Peer::Flush(double within)
{
    const bool done = IsWritten(within);
    std::lock_guard hold(lock);
    if (ended && !outgoing.empty())
        throw std::runtime_error("the link ended before all was written");
    if (!done)
        throw std::runtime_error("the headset takes nothing more");
}

void Peer::Write()
{
    std::unique_lock hold(lock);
    for (;;) {
        changed.wait(hold, [this] { return closing || !outgoing.empty(); });
        if (outgoing.empty() || ended)
            return;
        if (outgoing.front().cached_body && !cache_open) {
            // The headset opens the cache with its first record.
            const bool open = changed.wait_for(hold, std::chrono::seconds(10),
                                               [this] { return cache_open || closing || ended; });
            if (!open || !cache_open) {
                ended = true;
                changed.notify_all();
                return;
            }
        }
        Outgoing now = std::move(outgoing.front());
        outgoing.pop_front();
        answers -= answers > 0;
        if (now.cached_body)
            cached_bodies.push_back(std::move(*now.cached_body));
        writing = true;
        hold.unlock();

        bool sent = true;
        for (size_t at = 0; at < now.bytes.size() && sent;) {
            size_t count = now.bytes.size() - at;
            if (now.piece > 0)
                count = std::min(count, now.piece);
            const ssize_t done = ::send(socket, now.bytes.data() + at, count, MSG_NOSIGNAL);
            if (done > 0)
                at += static_cast<size_t>(done);
            else
                sent = done < 0 && errno == EINTR;
        }

        hold.lock();
        writing = false;
        ended = ended || !sent;
        changed.notify_all();
    }
}

// ── Receiving ──

void Peer::Read()
{
    Unpacker unpacker;
    Bytes buffer(1 << 16);
    for (;;) {
        const ssize_t count = recv(socket, buffer.data(), buffer.size(), 0);
        if (count < 0 && errno == EINTR)
            continue;
        if (count <= 0)
            break;
        unpacker.Add(buffer.data(), static_cast<size_t>(count));
        try {
            while (auto frame = unpacker.Next()) {
                if (on_record)
                    on_record(*frame);
                {
                    std::lock_guard hold(lock);
                    unread.push_back(*frame);
                }
                Answer(*frame);
                changed.notify_all();
            }
        } catch (const std::exception& bad) {
            std::lock_guard hold(lock);
            unread.push_back({{{"error", bad.what()}}, {}});
            break;
        }
    }
    std::lock_guard hold(lock);
    ended = true;
    changed.notify_all();
}

void Peer::Answer(const Frame& frame)
{
    const std::string cmd = frame.record.value("cmd", "");
    if (cmd == "fcache")
        AnswerCache(frame.record);
    if (cmd == "point_cloud_read")
        AnswerCloud(frame.record);
    if (cmd == "feedback" && answer_feedback)
        Send({{{"cmd", "cancelwait"}, {"id", frame.record.value("id", 0)}}, {}});
    if (cmd == "refresh_cdef" && answer_refresh) {
        std::vector<Frame> update;
        {
            std::lock_guard hold(lock);
            update = latest.AsUpdate(frame.record.value("id", 0));
        }
        for (const Frame& part : update)
            Send(part);
    }
    if (is_sample && cmd == "change_to_scene")
        LeadToScene(frame.record.at("index"));
    if (is_sample && cmd == "apply")
        Send({{{"cmd", "text_on_controller"}, {"name", "A sample keeps\nno changes"}}, {}});
}

void Peer::LeadToScene(int index)
{
    Json view;
    {
        std::lock_guard hold(lock);
        for (const Frame& part : latest.frames)
            if (part.record.at("cmd") == "set_scene" && part.record.at("id") == index)
                view = part.record.at("v");
    }
    if (!view.is_null())
        Send({{{"cmd", "teleport"}, {"v", view}}, {}});
}

void Peer::AnswerCache(const Json& request)
{
    std::optional<Bytes> wanted;
    {
        std::lock_guard hold(lock);
        const int get = request.value("get", -1);
        if (get == 0)
            cache_open = true;
        for (int skip = request.value("skip", 0); skip > 0 && !cached_bodies.empty(); skip--)
            cached_bodies.pop_front();
        if (get == 1 && !cached_bodies.empty()) {
            wanted = std::move(cached_bodies.front());
            cached_bodies.pop_front();
        }
    }
    if (wanted) // before what else waits: the headset holds that back until the body is there
        Queue({Pack({{{"cmd", "fcache"}}, std::move(*wanted)}), 0, {}}, true);
}

void Peer::ServeCloud(CloudFiles files, std::string hold)
{
    std::lock_guard guard(lock);
    cloud = std::move(files);
    held = std::move(hold);
}

void Peer::AnswerCloud(const Json& request)
{
    const std::string name = request.at("relname");
    CloudFiles files;
    {
        std::lock_guard hold(lock);
        if (!cloud || (!held.empty() && name.find(held) != name.npos))
            return;
        files = cloud;
    }
    Send({{{"cmd", "point_cloud_data"}, {"names", {request.at("basepath"), name}}}, files(name)});
}

std::optional<Frame> Peer::Wait(const Json& fields, double within)
{
    std::unique_lock hold(lock);
    std::optional<Frame> match;
    changed.wait_until(hold, In(within), [&] {
        auto found = std::ranges::find_if(
            unread, [&](const Frame& frame) { return Matches(frame.record, fields); });
        if (found == unread.end())
            return ended;
        match = std::move(*found);
        unread.erase(found);
        return true;
    });
    return match;
}

std::vector<Frame> Peer::Received()
{
    std::lock_guard hold(lock);
    return std::exchange(unread, {});
}

// ── Finding the headset ──

std::optional<Found> Find(const std::vector<std::string>& to, const Bytes& bytes, double within)
{
    const int udp = ::socket(AF_INET, SOCK_DGRAM | SOCK_CLOEXEC, 0);
    std::string failure;
    int sent = 0;
    for (const std::string& target : to) {
        const size_t colon = target.rfind(':');
        const sockaddr_in address =
            Resolve(target.substr(0, colon), std::stoi(target.substr(colon + 1)));
        if (sendto(udp, bytes.data(), bytes.size(), 0, reinterpret_cast<const sockaddr*>(&address),
                   sizeof address) >= 0)
            sent++;
        else
            failure = target + ": " + std::strerror(errno);
    }
    if (sent == 0) {
        close(udp);
        throw std::runtime_error("can't send to " + failure);
    }
    std::optional<Found> found;
    pollfd readable{udp, POLLIN, 0};
    if (poll(&readable, 1, static_cast<int>(within * 1000)) > 0) {
        Bytes reply(2048);
        sockaddr_in from{};
        socklen_t size = sizeof from;
        const ssize_t count =
            recvfrom(udp, reply.data(), reply.size(), 0, reinterpret_cast<sockaddr*>(&from), &size);
        if (count >= 0) {
            reply.resize(static_cast<size_t>(count));
            char text[INET_ADDRSTRLEN];
            inet_ntop(AF_INET, &from.sin_addr, text, sizeof text);
            found = Found{std::move(reply), text, ntohs(from.sin_port)};
        }
    }
    close(udp);
    return found;
}

} // namespace peers
