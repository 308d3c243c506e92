/*
 * Plays a collaboration server on the loopback address: WebSocket channels, a UDP room for voices,
 * and pages for plain requests. `Sockets` reports into Opened, Received, Closed and Requested;
 * Received gives control lines to Control and the rest to Data, which sorts them by the channel's
 * kind. Apart from control lines and the voice room's messages, what goes out passes through
 * SendText or SendBytes, which keep it until it is acknowledged, so a client that comes back gets
 * the rest again. A pump thread for each desktop and one thread for voices share `lock` with all
 * this. Scripts drive it through Do, and Wait sleeps until `changed` is notified.
 */
#include "peers/Cloud.h"

#include <arpa/inet.h>
#include <netinet/in.h>
#include <poll.h>
#include <sys/socket.h>
#include <unistd.h>
#include <zlib.h>

#include <algorithm>
#include <cstring>

namespace peers {

namespace {

constexpr char SESSION[] = "/multiedit/f1", CLOUD_MODEL[] = "/cloudmodel/",
               RELAY[] = "/cloudsession/d1", VOICES[] = "/v2";
// Longest binary message: 60000 bytes go out as 24576, 24576 and 10848, and each piece counts as
// one message when they are acknowledged.
constexpr size_t PIECE = 24576;
constexpr size_t KEY_LENGTH = 3;          // bytes before each voice packet
constexpr uint8_t WITH_TIME_STAMP = 0x9F; // the first byte of a packet that ends with one
constexpr int BAD_REQUEST = 400, NOT_FOUND = 404;
constexpr int ACKNOWLEDGE_EVERY = 20; // ms: the stage runs 6 s of its clock in half a second
constexpr int KEPT = 3600;            // seconds of that clock: nobody gives a busy machine up

Bytes Compressed(const Bytes& plain)
{
    // compressBound is the worst case, so the buffer can't be too small. compress then overwrites
    // `size` with the length really used, to which the buffer is cut.
    uLongf size = compressBound(plain.size());
    Bytes packed(size);
    if (compress(packed.data(), &size, plain.data(), plain.size()) != Z_OK)
        throw std::runtime_error("can't compress a model");
    packed.resize(size);
    return packed;
}

// Where those go whom somebody has called, as headsets read it: the place, the view, and how.
Json PlaceBeside(const Json& caller)
{
    // With three numbers each for center and forward the result has eleven: 0-2 the place, 3-5 the
    // view, then floor, quick, the scale at 8, turns and beside others. Only the order tells them
    // apart.
    Json numbers = caller.at("center");
    for (const Json& one : caller.at("forward"))
        numbers.push_back(one);
    const int on_the_floor = 1, quick = 1, turns = 1, beside_others = 1;
    for (const Json& one :
         {Json(on_the_floor), Json(quick), caller.at("scale"), Json(turns), Json(beside_others)})
        numbers.push_back(one);
    return numbers;
}

// A record may hold more than was asked for: {"cmd": "hello"} matches every hello, whatever else
// is in it, and no fields at all match anything. Nested values must be equal as a whole.
bool Matches(const Json& record, const Json& fields)
{
    return std::ranges::all_of(fields.items(), [&](const auto& field) {
        return record.contains(field.key()) && record[field.key()] == field.value();
    });
}

} // namespace

// What a client's desktop says goes to the client, record by record, so that others' packets fit
// between them.
struct Cloud::Desktop {
    Script script;
    int end = -1; // of the socket pair; the desktop has the other one
    // Follows the same bytes that go to the desktop. It lives as long as the desktop because a
    // frame may begin in one message and end in a later one.
    Unpacker from_headset;
    std::thread pump;

    // The shutdown makes the pump's recv return, so that join can finish; the descriptor is closed
    // only after that, as its number could otherwise be reused while the pump still reads from it.
    // Don't destroy a desktop while holding the cloud's lock: the pump may be waiting for it to
    // pass on a frame.
    ~Desktop()
    {
        ::shutdown(end, SHUT_RDWR);
        pump.join();
        close(end);
    }
};

Cloud::Cloud(Options with) : options(std::move(with)), model(MakeModel(options.model))
{
    udp = ::socket(AF_INET, SOCK_DGRAM | SOCK_CLOEXEC, 0);
    // The port stays 0, so the system picks a free one, and getsockname reads back which.
    sockaddr_in address{};
    address.sin_family = AF_INET;
    address.sin_addr.s_addr = htonl(INADDR_LOOPBACK);
    socklen_t size = sizeof address;
    if (bind(udp, reinterpret_cast<sockaddr*>(&address), size) != 0 ||
        getsockname(udp, reinterpret_cast<sockaddr*>(&address), &size) != 0)
        throw std::runtime_error("no port for voices");
    udp_port = ntohs(address.sin_port);

    // Held to the end of the constructor: the events take the same lock, so none of them gets to
    // work before `sockets` is assigned.
    std::lock_guard hold(lock); // a client may come at once
    sockets = std::make_unique<Sockets>(
        options.port,
        Sockets::Events{
            [this](int socket, const std::string& path) { Opened(socket, path); },
            [this](int socket, const std::string& bytes, bool is_text) {
                Received(socket, bytes, is_text);
            },
            [this](int socket) { Closed(socket); },
            [this](const std::string& path) {
                std::lock_guard hold(lock);
                // Says yes only for a page with a status of 400 or more; a path without a page, or
                // with a status of 200, gets a no.
                const Page* page = PageFor(path);
                return page && page->status >= BAD_REQUEST;
            },
            [this](int request, const std::string& path) { Requested(request, path); }});
    sockets->Every(ACKNOWLEDGE_EVERY, [this] { Acknowledge(); });
    voices = std::thread([this] { ServeVoices(); });
}

Cloud::~Cloud()
{
    {
        // ServeVoices looks at `ending` after each poll of at most 20 ms, so the join below is
        // short. The UDP socket is closed only when that thread is done with it.
        std::lock_guard hold(lock);
        ending = true;
    }
    changed.notify_all();
    voices.join();
    close(udp);
    std::map<int, std::unique_ptr<Client>> all;
    {
        std::lock_guard hold(lock);
        // The clients are taken out under the lock but destroyed without it, since each desktop
        // joins a pump that may need the lock. `sockets` has to outlive them because a pump's last
        // frames still go through it.
        all.swap(clients);
        by_socket.clear();
    }
    all.clear(); // their desktops' threads may still send
    sockets.reset();
}

// ── Channels ──

void Cloud::Opened(int socket, const std::string& path)
{
    // The key is everything after the last "rws=", so that parameter must end the path. "rws=1"
    // asks for a new client, and "rws=key-2" takes up client 2 again as long as it still has that
    // key.
    std::lock_guard hold(lock);
    const size_t at = path.rfind("rws=");
    const std::string key = at == path.npos ? "" : path.substr(at + 4);
    Client* client = nullptr;
    for (auto& [id, known] : clients)
        if (!key.empty() && known->key == key)
            client = known.get();
    const bool is_new = !client;
    if (client) {
        // A late Closed for the old socket then finds nothing, and can't mark the client as
        // disconnected while it is using the new one.
        by_socket.erase(client->socket);
    } else {
        // One more than the highest number. Clients stay in the map until the cloud ends, even
        // when they are gone, so no number is given twice and scripts can rely on it.
        const int id = clients.empty() ? 1 : clients.rbegin()->first + 1;
        client = clients.emplace(id, std::make_unique<Client>()).first->second.get();
        client->id = id;
        // Without a '?' find returns npos and the whole path is the kind. It is compared in full
        // with the constants above.
        client->kind = path.substr(0, path.find('?'));
        client->key = "key-" + std::to_string(id);
    }
    client->socket = socket;
    by_socket[socket] = client->id;
    client->paths.push_back(path);
    changed.notify_all();

    if (client->kind == VOICES)
        return;
    // Control lines start with '@' and go straight to the socket: they are neither counted nor
    // kept in `sent`.
    auto control = [&](const Json& message) { sockets->Send(socket, "@" + message.dump(), true); };
    if (is_new && key == "1") {
        control({{"cmd", "hello"}, {"rws", client->key}, {"gtimeout", KEPT}});
        // The relay has no joining message, so its desktop starts here and streams no model by
        // itself. A session's desktop waits until the headset is accepted.
        if (client->kind == RELAY) {
            SendText(*client, {{"cmd", "unique_id"}, {"v", "654321"}});
            StartDesktop(*client, false);
        }
    } else if (is_new || std::exchange(client->forgotten, false)) {
        control({{"cmd", "close"}, {"msg", "unknown channel"}});
        Gone(*client);
    } else {
        // Until the client answers with its own count, SendText and SendBytes only queue.
        // Otherwise new messages would overtake the older ones that Control is about to send
        // again.
        client->reconnecting = true;
        control({{"cmd", "reconnect"}, {"ack", client->received}});
    }
}

void Cloud::Closed(int socket)
{
    std::lock_guard hold(lock);
    // Nothing is found when the client has already come back on another socket.
    const auto found = by_socket.find(socket);
    if (found == by_socket.end())
        return;
    Client& client = *clients.at(found->second);
    by_socket.erase(found);
    // The client itself stays, with its queue and its place in the room, so that it can take up
    // where it was.
    client.socket = 0;
    if (client.kind == VOICES) { // whoever comes back gets another key
        client.key = "gone";
        client.joined = false;
        client.udp_address.reset();
    }
}

void Cloud::Received(int socket, const std::string& bytes, bool is_text)
{
    std::lock_guard hold(lock);
    const auto found = by_socket.find(socket);
    if (found == by_socket.end())
        return;
    Client& client = *clients.at(found->second);
    // Control lines don't count as received, or the number that Acknowledge reports would drift
    // from the headset's own. In the voice room a leading '@' means nothing special.
    if (is_text && bytes.starts_with('@') && client.kind != VOICES)
        return Control(client, bytes.substr(1));
    client.received++;
    Data(client, {bytes, is_text});
    // Notified after Data, with the lock still held, so a script that wakes up finds the message's
    // effects complete, such as the joining it caused.
    changed.notify_all();
}

// The number says how many messages the headset has received in all; a negative one means that it
// leaves for good. With `first_sent` at 5, "@8" drops messages 5, 6 and 7, while a late "@4" drops
// nothing. If the client is reconnecting, what remains is sent again in its old order.
void Cloud::Control(Client& client, const std::string& text)
{
    const int count = std::stoi(text);
    if (count < 0)
        return Gone(client);
    for (; client.first_sent < count && !client.sent.empty(); client.first_sent++)
        client.sent.pop_front();
    if (std::exchange(client.reconnecting, false))
        for (const Message& message : client.sent)
            sockets->Send(client.socket, message.bytes, message.is_text);
}

void Cloud::Acknowledge()
{
    std::lock_guard hold(lock);
    // The total is repeated at every tick, changed or not. A reconnecting client is left out,
    // having been told the number in the reconnect message.
    for (auto& [id, client] : clients)
        if (client->socket && client->kind != VOICES && !client->reconnecting)
            sockets->Send(client->socket, "@" + std::to_string(client->received), true);
}

void Cloud::SendText(Client& client, const Json& text)
{
    // A JSON string goes out as its bare text without quotes, so scripts can send any text, even
    // what isn't JSON. It is queued also when there is no socket, and is then delivered after a
    // reconnection.
    client.sent.push_back({text.is_string() ? text.get<std::string>() : text.dump(), true});
    if (client.socket && !client.reconnecting)
        sockets->Send(client.socket, client.sent.back().bytes, true);
}
void Cloud::SendBytes(Client& client, const Bytes& bytes)
{
    // Callers hold the lock throughout, so the pieces of one call stay together. Empty input sends
    // nothing.
    for (size_t at = 0; at < bytes.size(); at += PIECE) {
        const auto from = bytes.begin() + ptrdiff_t(at);
        client.sent.push_back(
            {{from, from + ptrdiff_t(std::min(PIECE, bytes.size() - at))}, false});
        if (client.socket && !client.reconnecting)
            sockets->Send(client.socket, client.sent.back().bytes, false);
    }
}

void Cloud::Gone(Client& client)
{
    // The exchange makes a second call do nothing, so nobody hears twice that a client left. One
    // that never joined leaves silently and keeps its key.
    if (!std::exchange(client.joined, false))
        return;
    client.key = "gone";
    // `joined` is already false, so the count covers those who stay: when one of three leaves,
    // both others are told 2.
    const auto others = Others(client);
    for (Client* other : others)
        SendText(*other, {{"cmd", "disconnected"}, {"id", client.id}, {"count", others.size()}});
}

// ── People ──

void Cloud::Data(Client& client, Message message)
{
    if (!message.is_text) {
        if (client.kind == VOICES)
            return Voice(client, {message.bytes.begin(), message.bytes.end()});
        return FromHeadset(client, message.bytes);
    }
    // Recorded before it is handled, so that scripts can wait for any text, including that of the
    // relay, for which nothing else is done here.
    const Json text = Json::parse(message.bytes);
    client.texts.push_back(text);
    if (client.kind == SESSION)
        InSession(client, text);
    else if (client.kind == CLOUD_MODEL)
        InCloudModel(client, text);
    else if (client.kind == VOICES)
        TellVoiceRoom(client);
}

// A room is made of all joined clients of the same kind; the code or hash they gave plays no part.
// The pointers come in the order of ids and are for use under the lock.
std::vector<Cloud::Client*> Cloud::Others(const Client& client)
{
    std::vector<Client*> others;
    for (auto& [id, other] : clients)
        if (other->joined && id != client.id && other->kind == client.kind)
            others.push_back(other.get());
    return others;
}

void Cloud::ToOthers(const Client& from, const Json& text)
{
    for (Client* other : Others(from))
        SendText(*other, text);
}

// The two kinds of channel name the same things differently.
Json Cloud::People(const Client& client, const char* cmd) const
{
    const Json& about = client.about;
    if (client.kind == SESSION)
        return {{"cmd", cmd},
                {"id", client.id},
                {"v", about.at("user_name")},
                {"count", about.at("color")},
                {"flags", about.at("flags")},
                {"param", about.at("param")}};
    return {{"cmd", cmd},
            {"id", client.id},
            {"name", about.at("username")},
            {"col", about.at("color")},
            {"done", about.at("flags")},
            {"param", about.at("param")}};
}

void Cloud::Join(Client& client, const Json& about)
{
    // Set before anybody is introduced, since People reads it. Every pair is told about each
    // other: when client 3 joins, it hears of 1 and 2, and both hear of 3.
    client.about = about;
    client.joined = true;
    // The host, the port for WebSockets, the one for UDP and the room's name; the ports are
    // strings too.
    const Json room{"127.0.0.1", std::to_string(Port()), std::to_string(udp_port), "room"};
    SendText(client, {{"cmd", "sound_server"}, {"names", room}});
    for (Client* other : Others(client)) {
        SendText(client, People(*other, "connected"));
        SendText(*other, People(client, "connected"));
    }
}

void Cloud::InSession(Client& client, const Json& text)
{
    const std::string cmd = text.at("cmd");
    if (cmd == "multiedit") {
        // A refused client doesn't join, so the others never hear of it, and it gets no desktop.
        if (text.at("hash") == "000000000")
            return SendText(client, {{"cmd", "bad_hash"}});
        // The client learns its own id before it hears of others. The desktop's frames come last,
        // as its pump can't send before this lock is released.
        SendText(client, {{"cmd", "client_accepted"}, {"id", client.id}});
        Join(client, text);
        StartDesktop(client, true);
    } else if (cmd == "rename_player") {
        // Replaces everything known about the client, so the message must bring the name, colour,
        // flags and param again; People reads them all for whoever joins later.
        client.about = text;
        ToOthers(client, People(client, "rename_player"));
    } else if (cmd == "force_mute" || cmd == "force_readonly") {
        // An id of -1 means all the others. The sender is never among them, even if it names
        // itself.
        for (Client* other : Others(client))
            if (text.at("id") == -1 || text.at("id") == other->id)
                SendText(*other, {{"cmd", cmd}, {"flags", text.at("flags")}});
    } else if (cmd == "shared_data") {
        ToOthers(client, {{"cmd", cmd}, {"v", text.at("v")}, {"param", text.at("param")}});
        // Only the acknowledgement carries the id, as it is the sender's own number for the
        // message.
        SendText(client, {{"cmd", "shared_data_ack"}, {"v", text.at("v")}, {"id", text.at("id")}});
    } else if (cmd == "teleport_around_me") {
        // In a session this arrives as a binary frame, like what a desktop sends; the channel for
        // models gets it as text.
        for (Client* other : Others(client))
            SendBytes(*other, Pack({{{"cmd", "teleport"}, {"v", PlaceBeside(text)}}, {}}));
    }
}

void Cloud::InCloudModel(Client& client, const Json& text)
{
    const std::string cmd = text.at("cmd");
    if (cmd == "hello") {
        Join(client, text);
    } else if (cmd == "visit_model") {
        // `cached` counts bytes of the compressed model, not of the plain one.
        SendModel(client, text.at("cached"));
    } else if (cmd == "rename_player") {
        client.about = text;
        ToOthers(client, People(client, "rename_player"));
    } else if (cmd == "force_mute") {
        for (Client* other : Others(client))
            if (text.at("id") == -1 || text.at("id") == other->id)
                SendText(*other, {{"cmd", cmd}, {"done", text.at("done")}});
    } else if (cmd == "shared_data") {
        ToOthers(client, {{"cmd", cmd}, {"name", text.at("name")}, {"param", text.at("param")}});
        SendText(client,
                 {{"cmd", "shared_data_ack"}, {"name", text.at("name")}, {"id", text.at("id")}});
    } else if (cmd == "teleport_around_me") {
        ToOthers(client, {{"cmd", "teleport"}, {"param", PlaceBeside(text)}});
    } else {
        // Every command not handled above is passed on unchanged.
        ToOthers(client, text); // strokes
    }
}

// In three blocks, the second one in three messages.
void Cloud::SendModel(Client& client, int64_t cached)
{
    // All frames form one zlib stream that is merely cut into blocks, so a block can't be unpacked
    // without those before it.
    Bytes plain;
    for (const Frame& frame : model.frames) {
        const Bytes packed = Pack(frame);
        plain.insert(plain.end(), packed.begin(), packed.end());
    }
    const Bytes all = Compressed(plain);
    const size_t third = all.size() / 3;
    const size_t ends[]{third, 2 * third, all.size()};
    size_t at = 0;
    // With 3000 bytes the blocks end at 1000, 2000 and 3000. If 1500 are cached, the first is
    // skipped, the second brings its last 500 and the third all of its 1000. The loop's step also
    // runs on `continue`, so `at` keeps up with skipped blocks.
    for (int block = 0; block < 3; at = ends[block++]) {
        const size_t from = std::max(at, size_t(std::max<int64_t>(cached, 0)));
        if (from >= ends[block])
            continue;
        SendText(
            client,
            {{"cmd", "zexec"}, {"rawlength", ends[block] - from}, {"done", block == 2 ? 1 : 0}});
        // The added 1 rounds up, so that the middle block never needs a fourth part: 500 bytes
        // give a step of 167 and parts of 167, 167 and 166.
        const size_t step = (ends[block] - from) / (block == 1 ? 3 : 1) + 1;
        for (size_t part = from; part < ends[block]; part += step)
            SendBytes(client, {all.begin() + ptrdiff_t(part),
                               all.begin() + ptrdiff_t(std::min(part + step, ends[block]))});
    }
}

// ── Desktops ──

void Cloud::StartDesktop(Client& client, bool streams)
{
    int pair[2];
    if (socketpair(AF_UNIX, SOCK_STREAM | SOCK_CLOEXEC, 0, pair) != 0)
        throw std::runtime_error("no socket pair");
    client.desktop = std::make_unique<Desktop>();
    client.desktop->end = pair[0];
    client.desktop->script.peer.Use(pair[1]);
    // The thread may keep a reference to the client, because the map holds it by pointer and the
    // desktop's destructor joins the thread before the client's queue is destroyed. The lock is
    // taken after recv, so an idle desktop holds nobody up.
    client.desktop->pump = std::thread([this, &client, end = pair[0]] {
        Unpacker unpacker;
        Bytes buffer(1 << 16);
        for (ssize_t count; (count = recv(end, buffer.data(), buffer.size(), 0)) > 0;) {
            unpacker.Add(buffer.data(), size_t(count));
            std::lock_guard hold(lock);
            // Only whole frames are sent on, so packets from other clients land between frames and
            // not inside one.
            while (const auto frame = unpacker.Next())
                SendBytes(client, Pack(*frame));
        }
    });
    if (streams)
        client.desktop->script.peer.SendModel(model);
}

void Cloud::FromHeadset(Client& client, const std::string& bytes)
{
    if (client.kind == CLOUD_MODEL) { // a position packet
        // The sender's id goes in front, four bytes in the machine's own order: for client 2 on a
        // little-endian one 02 00 00 00.
        Bytes packet(4);
        std::memcpy(packet.data(), &client.id, 4);
        packet.insert(packet.end(), bytes.begin(), bytes.end());
        for (Client* other : Others(client))
            SendBytes(*other, packet);
        return;
    }
    if (!client.desktop)
        return;
    // send may take only a part, so it goes on from there. With MSG_NOSIGNAL a closed end gives an
    // error and not a signal that would end the process.
    for (size_t at = 0; at < bytes.size();) {
        const ssize_t sent =
            send(client.desktop->end, bytes.data() + at, bytes.size() - at, MSG_NOSIGNAL);
        if (sent <= 0)
            break;
        at += size_t(sent);
    }
    auto& unpacker = client.desktop->from_headset;
    unpacker.Add(reinterpret_cast<const uint8_t*>(bytes.data()), bytes.size());
    while (const auto frame = unpacker.Next()) {
        // Commands stay between the headset and its desktop. The raw bytes of other frames go to
        // the rest of the room too, behind the sender's id and under an empty record.
        if (frame->record.contains("cmd"))
            continue;
        Bytes packet(4);
        std::memcpy(packet.data(), &client.id, 4);
        packet.insert(packet.end(), frame->raw.begin(), frame->raw.end());
        for (Client* other : Others(client))
            SendBytes(*other, Pack({Json::object(), packet}));
    }
}

// ── Voices ──

void Cloud::TellVoiceRoom(Client& client)
{
    client.joined = true;
    // Adding 10 gives the ids 1 to 89 two digits, and so exactly three characters: client 1 gets
    // "v11". The headset receives them as numbers, [118, 49, 49].
    const std::string key = "v" + std::to_string(client.id + 10);
    client.key = key.substr(0, KEY_LENGTH);
    sockets->Send(client.socket,
                  Json{{"cmd", "key"}, {"key", Bytes(client.key.begin(), client.key.end())}}.dump(),
                  true);
}

void Cloud::ServeVoices()
{
    Bytes buffer(65536);
    for (;;) {
        // Waits without the lock, so the other threads can work, and wakes up often enough to
        // notice `ending`.
        pollfd readable{udp, POLLIN, 0};
        constexpr int LOOK_UP = 20; // ms
        const bool any = poll(&readable, 1, LOOK_UP) > 0;
        std::lock_guard hold(lock);
        if (ending)
            return;
        if (!any)
            continue;
        Bytes address(sizeof(sockaddr_in));
        socklen_t size = sizeof(sockaddr_in);
        const ssize_t count = recvfrom(udp, buffer.data(), buffer.size(), 0,
                                       reinterpret_cast<sockaddr*>(address.data()), &size);
        // The cast keeps the comparison signed, so a failed read with its -1 is dropped like a
        // datagram too short for a key.
        if (count < ssize_t(KEY_LENGTH))
            continue;
        const std::string key(buffer.begin(), buffer.begin() + KEY_LENGTH);
        for (auto& [id, client] : clients)
            if (client->kind == VOICES && client->key == key) {
                // The address is renewed with every packet, but "udp_ready" goes out only for the
                // first, when there was none before.
                if (!std::exchange(client->udp_address, address))
                    sockets->Send(client->socket, R"({"cmd":"udp_ready"})", true);
                Voice(*client, {buffer.begin() + KEY_LENGTH, buffer.begin() + count});
                break;
            }
    }
}

// Packets come here from UDP, already without their key, and from the channel itself. Only those
// that begin with the marker for a time stamp go on to the others.
void Cloud::Voice(Client& from, Bytes packet)
{
    constexpr size_t EMPTY = 4; // keeps the way open, no more
    if (packet.size() <= EMPTY || packet[0] != WITH_TIME_STAMP)
        return;
    for (Client* to : Others(from)) {
        if (!to->udp_address)
            continue;
        // Spreads the losses evenly instead of at random, so runs can be repeated: at 30 percent
        // the sum goes 30, 60, 90, 120, and the fourth packet is dropped with 20 carried over. All
        // receivers share the one sum.
        lost_share += percent_lost;
        if (lost_share >= 100) {
            lost_share -= 100;
            continue;
        }
        // Each receiver has its own count, written over the packet's last two bytes, so it rises
        // by one however many people speak. A dropped packet doesn't advance it, and after 65535
        // comes 0.
        to->time_stamp++;
        std::memcpy(packet.data() + packet.size() - 2, &to->time_stamp, 2);
        sendto(udp, packet.data(), packet.size(), MSG_NOSIGNAL,
               reinterpret_cast<const sockaddr*>(to->udp_address->data()), sizeof(sockaddr_in));
    }
}

// ── Pages ──

const Cloud::Page* Cloud::PageFor(const std::string& path) const
{
    const Page* longest = nullptr; // the last that fits in the order of their beginnings
    // Beginnings of the same path sort by length, "/a" before "/a/b", so the last match is the
    // most specific one.
    for (const auto& [beginning, page] : pages)
        if (path.starts_with(beginning))
            longest = &page;
    return longest;
}

void Cloud::Requested(int request, const std::string& path)
{
    std::lock_guard hold(lock);
    requests.push_back(path);
    // Entered even if the answer follows at once, so that the highest number of open requests
    // includes this one.
    open_requests.emplace(request, path);
    most_open_requests = std::max(most_open_requests, open_requests.size());
    const Page* page = PageFor(path);
    if (page && page->hold)
        return;
    sockets->Answer(request, page ? page->status : NOT_FOUND, page ? page->body : "");
    open_requests.erase(request);
}

void Cloud::SetPage(const Json& line)
{
    Page page{line.value("status", 200), "", line.value("hold", false)};
    // "hex" wins over "body". A string is taken as it is, while any other JSON is written out as
    // text.
    if (line.contains("hex")) {
        const Bytes bytes = FromHex(line["hex"]);
        page.body.assign(bytes.begin(), bytes.end());
    } else if (line.contains("body")) {
        page.body =
            line["body"].is_string() ? line["body"].get<std::string>() : line["body"].dump();
    }
    const std::string beginning = line.at("path");
    pages[beginning] = page;
    // Answers the requests that were held back under this beginning. A page that holds as well
    // leaves them waiting.
    if (!page.hold)
        std::erase_if(open_requests, [&](const auto& waiting) {
            if (!waiting.second.starts_with(beginning))
                return false;
            sockets->Answer(waiting.first, page.status, page.body);
            return true;
        });
}

Json Cloud::Requests() const
{
    return {{"requests", requests}, {"open", open_requests.size()}, {"most", most_open_requests}};
}

// ── Scripts ──

Cloud::Client& Cloud::At(const Json& line)
{
    const auto found = clients.find(line.at("to").get<int>());
    if (found == clients.end())
        throw std::runtime_error("there is no such client");
    return *found->second;
}

Json Cloud::Wait(const Json& line)
{
    // What is found is also removed, so waiting twice for the same text needs two such messages.
    std::unique_lock hold(lock);
    std::optional<Json> match;
    auto look = [&](Client& client) {
        if (line.contains("path")) {
            const std::string beginning = line["path"];
            auto found = std::ranges::find_if(
                client.paths, [&](const std::string& path) { return path.starts_with(beginning); });
            if (found == client.paths.end())
                return false;
            match = {{"to", client.id}, {"path", *found}};
            client.paths.erase(found);
            return true;
        }
        auto found = std::ranges::find_if(
            client.texts, [&](const Json& text) { return Matches(text, line.at("text")); });
        if (found == client.texts.end())
            return false;
        match = {{"to", client.id}, {"text", *found}};
        client.texts.erase(found);
        return true;
    };
    const auto within = std::chrono::milliseconds(int64_t(line.value("within", 5.0) * 1000));
    // Looks once before sleeping, so what came earlier counts too. A client that hasn't come yet
    // is no error here, just something else to wait for.
    changed.wait_for(hold, within, [&] {
        if (line.contains("to"))
            return clients.contains(line["to"]) && look(At(line));
        return std::ranges::any_of(clients, [&](auto& one) { return look(*one.second); });
    });
    if (!match)
        throw std::runtime_error("nothing such came");
    return *match;
}

Json Cloud::Do(const Json& line)
{
    const std::string what = line.at("do");
    if (what == "wait")
        return Wait(line);
    if (what == "desktop") {
        std::vector<Script*> scripts; // they stay until the cloud ends
        {
            // The lock covers only the search: a script may take long, and what its desktop sends
            // can't get through to the headset while the lock is held.
            std::lock_guard hold(lock);
            for (auto& [id, client] : clients)
                if (client->desktop && (!line.contains("to") || line["to"] == id))
                    scripts.push_back(&client->desktop->script);
        }
        if (scripts.empty())
            throw std::runtime_error("there is no such desktop");
        Json answer;
        // The scripts run one after another in the order of client ids, and the last one's answer
        // is returned.
        for (Script* script : scripts)
            answer = script->Do(line.at("line"));
        return answer;
    }
    std::unique_lock hold(lock);
    if (what == "text") {
        SendText(At(line), line.at("text"));
    } else if (what == "binary") {
        SendBytes(At(line), FromHex(line.at("hex")));
    } else if (what == "cut") {
        const int socket = At(line).socket;
        // Closed takes the same lock, which one thread can't take twice, so it is released before
        // the call.
        hold.unlock();
        sockets->Cut(socket);
    } else if (what == "hold") {
        const int socket = At(line).socket;
        hold.unlock();
        sockets->Hold(socket);
    } else if (what == "forget") {
        // Has no effect until the client comes back with its key; Opened then turns it away.
        At(line).forgotten = true;
    } else if (what == "lose") {
        percent_lost = line.at("percent");
    } else if (what == "page") {
        SetPage(line);
    } else if (what == "requests") {
        return Requests();
    } else {
        throw std::runtime_error("unknown command " + what);
    }
    return {{"ok", true}};
}

} // namespace peers
