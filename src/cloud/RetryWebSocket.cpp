#include "cloud/RetryWebSocket.h"

#include "core/BkgndThread.h"
#include "core/SceneLoader.h"
#include "engine/frame/Frame.h"
#include "engine/platform/Numbers.h"
#include "wire/GenericThreadConnection.h"

using namespace engine;

namespace {

constexpr int SILENCE = 10, TICK = 2;          // seconds
constexpr size_t WHOLE = 30720, PIECE = 24576; // bytes
constexpr size_t PLENTY = 65536;               // bytes that a slow line still has to carry
constexpr double FAREWELL = 0.5;               // seconds of real time, at the end of the program

struct JMessage { // of the channel itself
    std::string cmd, rws, msg;
    double gtimeout = 0; // seconds for which the server keeps the channel
    int ack = 0;
};
BOOST_DESCRIBE_STRUCT(JMessage, (), (cmd, rws, msg, gtimeout, ack))

std::span<const uint8_t> BytesOf(std::string_view text)
{
    return {reinterpret_cast<const uint8_t*>(text.data()), text.size()};
}

} // namespace

RetryWebSocket::~RetryWebSocket()
{
    Frame::on_quit.Remove(on_quit);
    if (current_ws)
        current_ws->Close();
}

// ── Sending ──

void RetryWebSocket::Connect(const std::string& url_base)
{
    if (!on_message)
        throw std::logic_error("RetryWebSocket.OnMessage should be set");
    std::lock_guard hold(my_lock);
    if (status != Status::AttemptInitial || !rws_url.empty())
        throw std::logic_error("RetryWebSocket already started");
    rws_url = url_base + (url_base.find('?') == url_base.npos ? '?' : '&') + "rws=";
    on_quit = Frame::on_quit.Add([weak = weak_from_this()] {
        if (auto channel = weak.lock())
            channel->ApplicationIsQuitting();
    });
    try {
        LockedOpenWs();
    } catch (const std::exception& failure) {
        Log::Warning("no server for a channel: " + std::string(failure.what()));
        LockedCloseDefinitely("cannot connect to server", true);
    }
}

void RetryWebSocket::Send(std::string_view text)
{
    if (text.starts_with('@'))
        throw std::logic_error("cannot Send() a text message starting with '@'");
    std::lock_guard hold(my_lock);
    LockedSend(BytesOf(text), true);
}
void RetryWebSocket::SendMessage(std::span<const uint8_t> bytes)
{
    std::lock_guard hold(my_lock);
    LockedSend(bytes, false);
}
void RetryWebSocket::SendInPieces(std::span<const uint8_t> bytes)
{
    std::lock_guard hold(my_lock); // nothing comes between the pieces
    if (bytes.size() <= WHOLE)
        return LockedSend(bytes, false);
    for (; !bytes.empty(); bytes = bytes.subspan(std::min(PIECE, bytes.size())))
        LockedSend(bytes.first(std::min(PIECE, bytes.size())), false);
}

void RetryWebSocket::LockedSend(std::span<const uint8_t> bytes, bool is_text)
{
    if (rws_url.empty())
        throw std::logic_error("Send() called before Connect()");
    if (status == Status::Closed)
        return;
    if (status == Status::Connected && current_ws)
        current_ws->Send(bytes, is_text);
    out_queue.push_back({{bytes.begin(), bytes.end()}, is_text});
}

void RetryWebSocket::WaitForRoom()
{
    std::unique_lock hold(my_lock);
    auto socket = current_ws;
    hold.unlock();
    if (socket)
        socket->WaitForRoom(PLENTY);
}

// ── Sockets ──

void RetryWebSocket::LockedOpenWs()
{
    const std::string url = rws_url + retry_id;
    // The rest may hold the headset's key.
    Log::Info("RetryWebSocket connecting to " + url.substr(0, url.find('?')));
    const uint64_t number = ++current_number;
    auto socket = std::make_shared<WebSocketClient>();
    socket->on_message = [weak = weak_from_this(), number](std::span<const uint8_t> bytes,
                                                           bool is_text) {
        if (auto channel = weak.lock())
            channel->Received(number, bytes, is_text);
    };
    socket->on_close = [weak = weak_from_this(), number] {
        if (auto channel = weak.lock())
            channel->SocketClosed(number);
    };
    current_ws = socket;
    socket->Connect(url);
}

void RetryWebSocket::LockedForgetSocket()
{
    current_number++; // what still comes from it is nobody's
    if (current_ws)
        std::exchange(current_ws, nullptr)->Close();
}

void RetryWebSocket::SocketClosed(uint64_t socket)
{
    std::lock_guard hold(my_lock);
    if (socket != current_number)
        return;
    LockedForgetSocket();
    switch (status) {
    case Status::AttemptReconnect:
        Log::Info("websocket reconnecting failed, will continue to try");
        break;
    case Status::Connected: // the next tick connects anew
        status = Status::AttemptReconnect;
        timer_remaining = reconnect_attempts = 0;
        break;
    default:
        LockedCloseDefinitely("cannot connect to server", true);
    }
}

// ── Receiving ──

void RetryWebSocket::Received(uint64_t socket, std::span<const uint8_t> bytes, bool is_text)
{
    std::lock_guard in_order(delivery_lock);
    const std::string_view text(reinterpret_cast<const char*>(bytes.data()), bytes.size());
    bool opened = false;
    {
        std::lock_guard hold(my_lock);
        if (socket != current_number || status == Status::Closed)
            return;
        timer_remaining = SILENCE;
        if (is_text && text.starts_with('@')) {
            opened = LockedHandleControl(text.substr(1));
            if (!opened)
                return;
        } else {
            in_recv++;
        }
        delivering = true;
    }
    struct Delivered {
        RetryWebSocket& channel;
        ~Delivered()
        {
            std::lock_guard hold(channel.my_lock);
            channel.delivering = false;
            channel.timer_remaining = SILENCE;
        }
    } delivered{*this};
    if (!opened)
        on_message(bytes, is_text);
    else if (on_open)
        on_open();
}

bool RetryWebSocket::LockedHandleControl(std::string_view text)
{
    if (auto n = ParseInt(text)) {
        LockedGotAck(*n);
        return false;
    }
    return LockedHandleMetaMessage(text);
}

void RetryWebSocket::LockedGotAck(int n)
{
    if (n < out_base)
        return LockedCloseDefinitely("bogus ACK (too small)", true);
    if (size_t(n - out_base) > out_queue.size())
        return LockedCloseDefinitely("bogus ACK (too large)", true);
    out_queue.erase(out_queue.begin(), out_queue.begin() + (n - out_base));
    out_base = n;
}

bool RetryWebSocket::LockedHandleMetaMessage(std::string_view json)
{
    const auto message = GenericThreadConnection::FromJson<JMessage>(json);
    if (message.cmd == "hello") {
        Log::Info("RetryWebSocket internal message: hello, kept for " +
                  NumberText(message.gtimeout) + " s");
        if (status != Status::AttemptInitial) {
            LockedCloseDefinitely("unexpected 'hello'", true);
            return false;
        }
        if (message.rws.empty()) {
            LockedCloseDefinitely("'hello' message with missing 'rws'", true);
            return false;
        }
        retry_id = message.rws;
        in_recv = out_base = 0;
        max_reconnect_attempts = ToInt(message.gtimeout / SILENCE);
        LockedConnected();
        BkgndThread::Start("channel timer",
                           [channel = shared_from_this()] { channel->Th_RunTimer(); });
        return true;
    }
    Log::Info("RetryWebSocket internal message: " + message.cmd);
    if (message.cmd == "reconnect") {
        if (status != Status::AttemptReconnect) {
            LockedCloseDefinitely("unexpected 'reconnect'", true);
            return false;
        }
        LockedGotAck(message.ack);
        if (status == Status::Closed)
            return false;
        current_ws->Send(BytesOf("@" + std::to_string(in_recv)), true);
        LockedConnected();
    } else if (message.cmd == "close") {
        LockedCloseDefinitely("server-side close (" + message.msg + ")", false);
    }
    return false;
}

void RetryWebSocket::LockedConnected()
{
    for (const Msg& message : out_queue)
        current_ws->Send(message.bytes, message.is_text);
    timer_remaining = SILENCE;
    status = Status::Connected;
}

// ── The timer ──

void RetryWebSocket::Th_RunTimer()
{
    while (BkgndThread::Pause(TICK)) {
        std::lock_guard hold(my_lock);
        if (status == Status::Closed || !LockedTick())
            return;
    }
}

bool RetryWebSocket::LockedTick()
{
    if (delivering)
        timer_remaining = SILENCE;
    timer_remaining -= TICK;
    if (timer_remaining > TICK) {
        if (status == Status::Connected)
            current_ws->Send(BytesOf("@" + std::to_string(in_recv)), true);
        return true;
    }
    timer_remaining = SILENCE;
    LockedForgetSocket();
    if (status == Status::Connected) {
        status = Status::AttemptReconnect;
        reconnect_attempts = 1;
    } else if (++reconnect_attempts > max_reconnect_attempts) {
        LockedCloseDefinitely("give up auto-reconnecting after " +
                                  std::to_string(max_reconnect_attempts) + " attempts",
                              true);
        return false;
    }
    try {
        LockedOpenWs();
    } catch (const std::exception& failure) {
        Log::Info("reconnection failure, will try again: " + std::string(failure.what()));
        timer_remaining -= TICK;
    }
    return true;
}

// ── The end ──

void RetryWebSocket::Close()
{
    std::lock_guard hold(my_lock);
    LockedCloseDefinitely("close()", false);
}

bool RetryWebSocket::IsClosed()
{
    std::lock_guard hold(my_lock);
    return status == Status::Closed;
}

void RetryWebSocket::LockedCloseDefinitely(const std::string& msg, bool error)
{
    if (status == Status::Closed)
        return;
    status = Status::Closed;
    Log::Info("RetryWebSocket closing: " + msg);
    if (current_ws)
        current_ws->Send(BytesOf("@-1"), true);
    LockedForgetSocket();
    out_queue.clear();
    SceneLoader::OneShotEvent([channel = shared_from_this(), msg, error] {
        Frame::on_quit.Remove(channel->on_quit);
        if (error && channel->on_error)
            Guarded([&] { channel->on_error(msg); });
        if (channel->on_close)
            channel->on_close();
    });
}

void RetryWebSocket::ApplicationIsQuitting()
{
    std::unique_lock hold(my_lock);
    const bool opened = status == Status::Connected;
    status = Status::Closed;
    current_number++;
    auto socket = std::exchange(current_ws, nullptr);
    out_queue.clear();
    hold.unlock();
    if (!socket)
        return;
    if (opened)
        socket->SendLast("@-1", FAREWELL);
    socket->Close();
}
