// WebSockets by Boost.Beast. Each has a thread of its own, which alone touches the connection.

#include <atomic>
#include <deque>
#include <future>

#define BOOST_ASIO_DISABLE_CONCEPTS // with them, Clang doesn't know the friends of ssl_stream
#include <boost/asio/connect.hpp>
#include <boost/asio/ip/tcp.hpp>
#include <boost/asio/post.hpp>
#include <boost/asio/ssl.hpp>
#include <boost/asio/steady_timer.hpp>
#include <boost/beast/core.hpp>
#include <boost/beast/ssl.hpp>
#include <boost/beast/websocket.hpp>
#include <boost/beast/websocket/ssl.hpp>

#include "engine/frame/Drive.h"
#include "engine/frame/Frame.h"
#include "engine/frame/Steps.h"
#include "engine/frame/Threads.h"
#include "engine/platform/Net.h"

namespace engine {

namespace asio = boost::asio;
namespace beast = boost::beast;
namespace websocket = beast::websocket;
using boost::system::error_code;

namespace {

constexpr auto CONNECTING = std::chrono::seconds(30);
constexpr auto CLOSING = std::chrono::seconds(5);
constexpr size_t LARGEST_MESSAGE = size_t{1} << 28;

struct Url {
    bool secure = false;
    std::string host, port, target;
};

Url ReadUrl(std::string_view text)
{
    Url url;
    url.secure = text.starts_with("wss://");
    if (!url.secure && !text.starts_with("ws://"))
        throw std::invalid_argument("a WebSocket's address begins with ws:// or wss://");
    text.remove_prefix(text.find("//") + 2);
    auto end = std::min(text.find_first_of("/?#"), text.size());
    auto place = text.substr(0, end);
    url.target = text.substr(end, text.find('#') - end);
    if (!url.target.starts_with('/'))
        url.target = '/' + url.target;
    auto colon = place.rfind(':');
    if (colon != place.npos && place.find(']', colon) == place.npos) {
        url.port = place.substr(colon + 1);
        place = place.substr(0, colon);
    } else
        url.port = url.secure ? "443" : "80";
    url.host = place;
    if (url.host.empty() || url.target.find_first_of(" \r\n") != std::string::npos)
        throw std::invalid_argument("a WebSocket's address is damaged");
    return url;
}

asio::ssl::context& Certificates()
{
    static asio::ssl::context context = [] {
        asio::ssl::context made(asio::ssl::context::tls_client);
        made.set_default_verify_paths();
        made.set_verify_mode(asio::ssl::verify_peer);
        return made;
    }();
    return context;
}

// What carries the messages: a connection, or TLS over one. Being one type, whose waiting calls are
// one type as well, it spares the compiler all of Beast a second time, and the layers below for
// each kind of call.
class Carrier {
public:
    using next_layer_type = beast::tcp_stream; // what Beast asks for in a stream
    using executor_type = next_layer_type::executor_type;
    next_layer_type& next_layer() { return tls ? tls->next_layer() : *plain; }
    const next_layer_type& next_layer() const { return tls ? tls->next_layer() : *plain; }
    executor_type get_executor() { return next_layer().get_executor(); }

    Carrier(asio::io_context& io, bool secure)
    {
        if (secure)
            tls.emplace(io, Certificates());
        else
            plain.emplace(io);
    }

    using Moved = std::function<void(error_code, size_t)>;
    template <class Buffers, class Handler>
    void async_read_some(const Buffers& buffers, Handler&& handler)
    {
        Read(FirstOf<asio::mutable_buffer>(buffers), Shared<Moved>(std::forward<Handler>(handler)));
    }
    template <class Buffers, class Handler>
    void async_write_some(const Buffers& buffers, Handler&& handler)
    {
        std::vector<asio::const_buffer> all(asio::buffer_sequence_begin(buffers),
                                            asio::buffer_sequence_end(buffers));
        Write(std::move(all), Shared<Moved>(std::forward<Handler>(handler)));
    }

    using Ended = std::function<void(error_code)>;
    template <class Handler>
    friend void async_teardown(beast::role_type role, Carrier& carrier, Handler&& handler)
    {
        carrier.End(role, Shared<Ended>(std::forward<Handler>(handler)));
    }

    std::optional<beast::ssl_stream<beast::tcp_stream>> tls;

private:
    template <class Call,
              class Handler> // a function object must be copyable, these handlers aren't
    static Call Shared(Handler&& handler)
    {
        auto shared = std::make_shared<std::decay_t<Handler>>(std::forward<Handler>(handler));
        return [shared](auto... results) { (*shared)(results...); };
    }
    template <class Buffer, class Buffers>
    static Buffer FirstOf(const Buffers& buffers)
    {
        for (auto at = asio::buffer_sequence_begin(buffers);
             at != asio::buffer_sequence_end(buffers); ++at)
            if (Buffer buffer = *at; buffer.size() > 0)
                return buffer;
        return {};
    }
    void Read(asio::mutable_buffer into, Moved done)
    {
        tls ? tls->async_read_some(into, std::move(done))
            : plain->async_read_some(into, std::move(done));
    }
    void Write(std::vector<asio::const_buffer> from, Moved done)
    {
        tls ? tls->async_write_some(from, std::move(done))
            : plain->async_write_some(from, std::move(done));
    }
    void End(beast::role_type role, Ended done)
    {
        using beast::async_teardown, websocket::async_teardown;
        tls ? async_teardown(role, *tls, std::move(done))
            : async_teardown(role, plain->socket(), std::move(done));
    }

    std::optional<beast::tcp_stream> plain;
};

} // namespace

// Nothing is compressed, since the large messages are already.
struct WebSocketLine {
    struct Message {
        std::vector<uint8_t> bytes;
        bool is_text;
        std::shared_ptr<std::promise<void>> left;
    };

    WebSocketLine(Url url, int silence)
        : url(std::move(url)), silence(silence), socket(io, this->url.secure), closing(io)
    {
    }

    void Start() // these three on its own thread
    {
        // A resolver of this line would keep it until the system has given up.
        found = CallUnattended<Found>([host = url.host, port = url.port] {
            asio::io_context io;
            Found found;
            found.places = asio::ip::tcp::resolver(io).resolve(host, port, found.error);
            return found;
        });
        ConnectOnceFound();
    }

    void Queue(Message message)
    {
        if (stopped)
            return;
        queue.push_back(std::move(message));
        if (open && queue.size() == 1)
            WriteNext();
    }

    void Close()
    {
        if (std::exchange(stopped, true))
            return;
        if (!open)
            return Drop();
        closing.expires_after(CLOSING);
        closing.async_wait([this](error_code error) {
            if (!error)
                Drop();
        });
        if (queue.empty())
            SayGoodbye();
    }

    // Of what was queued, from any thread.
    void AddUnsent(size_t bytes)
    {
        std::lock_guard hold(unsent_lock);
        unsent += bytes;
    }
    void TakeUnsent(size_t bytes)
    {
        {
            std::lock_guard hold(unsent_lock);
            unsent -= bytes;
        }
        less_unsent.notify_all();
    }
    void End()
    {
        {
            std::lock_guard hold(unsent_lock);
            ended = true;
        }
        less_unsent.notify_all();
    }
    void WaitForRoom(size_t fewer_than)
    {
        constexpr double FOREVER = 1e9;
        std::unique_lock hold(unsent_lock);
        auto room = [&] { return ended || unsent < fewer_than; };
        while (!room())
            Clock::Wait(less_unsent, hold, FOREVER, room);
    }

    asio::io_context io; // a hint of one thread would let others' messages overtake its own
    std::atomic<bool> ended = false;
    std::function<void()> on_open, on_close;
    std::function<void(std::span<const uint8_t>, bool)> on_message;
    std::function<void(std::string)> on_error;

private:
    beast::tcp_stream& Lowest() { return beast::get_lowest_layer(socket); }

    void ConnectOnceFound()
    {
        constexpr auto MOMENT = std::chrono::milliseconds(10);
        if (found.wait_for(MOMENT) != std::future_status::ready) // others may want to close it
            return asio::post(io, [this] { ConnectOnceFound(); });
        const Found answer = found.get();
        if (Failed(answer.error))
            return;
        Lowest().expires_after(CONNECTING);
        Lowest().async_connect(answer.places, [this](error_code error, auto) {
            if (!Failed(error))
                Secure();
        });
    }

    void Secure()
    {
        auto& tls = socket.next_layer().tls;
        if (!tls)
            return Greet();
        // The server chooses its certificate by this name, and it must be the one that we asked.
        SSL_set_tlsext_host_name(tls->native_handle(), url.host.c_str());
        tls->set_verify_callback(asio::ssl::host_name_verification(url.host));
        tls->async_handshake(asio::ssl::stream_base::client, [this](error_code error) {
            if (!Failed(error))
                Greet();
        });
    }

    void Greet()
    {
        Lowest().expires_never();
        websocket::stream_base::timeout timeout{CONNECTING, silence, true};
        socket.set_option(timeout);
        socket.read_message_max(LARGEST_MESSAGE);
        bool usual = url.port == (url.secure ? "443" : "80");
        auto host = usual ? url.host : url.host + ":" + url.port;
        socket.async_handshake(host, url.target, [this](error_code error) {
            if (Failed(error))
                return;
            open = true;
            {
                inner::Away listens;
            } // frames no longer wait for this thread to start
            Call([this] { on_open(); }, bool(on_open));
            Read();
            if (!queue.empty())
                WriteNext();
        });
    }

    void Read()
    {
        socket.async_read(received, [this](error_code error, size_t) {
            if (error) {
                // Either side has closed, or the line broke.
                if (error == websocket::error::closed)
                    Drop();
                else
                    Failed(error);
                return;
            }
            std::span bytes(static_cast<const uint8_t*>(received.data().data()), received.size());
            if (!bytes.empty() && !stopped)
                Call([&] { on_message(bytes, socket.got_text()); }, bool(on_message));
            received.consume(received.size());
            Read();
        });
    }

    void WriteNext()
    {
        auto& next = queue.front();
        socket.text(next.is_text);
        socket.async_write(asio::buffer(next.bytes), [this](error_code error, size_t) {
            if (error)
                return; // the read ends as well, and tells
            if (queue.front().left)
                queue.front().left->set_value();
            TakeUnsent(queue.front().bytes.size());
            queue.pop_front();
            if (!queue.empty())
                WriteNext();
            else if (stopped)
                SayGoodbye();
        });
    }

    void SayGoodbye()
    {
        socket.async_close(websocket::close_code::normal, [this](error_code) { Drop(); });
    }

    void Drop() // whatever still waits ends with the thread
    {
        stopped = true;
        Lowest().close();
        io.stop();
    }

    bool Failed(error_code error)
    {
        if (!error)
            return false;
        if (!std::exchange(stopped, true))
            Call([&] { on_error(error.message()); }, bool(on_error));
        Drop();
        return true;
    }

    template <class F>
    void Call(F&& handler, bool there)
    {
        if (!there)
            return;
        try {
            handler();
        } catch (const std::exception& failure) {
            Log::Exception();
            if (!stopped && on_error)
                Guarded([&] { on_error(failure.what()); });
            Close();
        }
    }

    Url url;
    std::chrono::seconds silence;
    struct Found {
        error_code error;
        asio::ip::tcp::resolver::results_type places;
    };
    std::future<Found> found;
    websocket::stream<Carrier, false> socket;
    asio::steady_timer closing;
    beast::flat_buffer received;
    std::deque<Message> queue;
    bool open = false, stopped = false;

    std::mutex unsent_lock; // guards `unsent`, and `ended` while it changes
    std::condition_variable_any less_unsent;
    size_t unsent = 0; // bytes
};

namespace {

void Run(WebSocketLine& line)
{
    Guarded([&] {
        line.Start();
        line.io.run();
    });
    line.End();
    if (line.on_close)
        Guarded(line.on_close);
    // The line itself may be kept for a while, but not what its handlers share.
    line.on_open = line.on_close = nullptr;
    line.on_message = nullptr;
    line.on_error = nullptr;
}

struct Lines {
    Threads threads;
    std::mutex lock; // guards the list
    std::vector<std::weak_ptr<WebSocketLine>> all;

    void Start(const std::shared_ptr<WebSocketLine>& line)
    {
        std::lock_guard guard(lock);
        std::erase_if(all, [](const auto& one) { return one.expired(); });
        all.push_back(line);
        threads.Start("websocket", [line] { Run(*line); });
    }
    void StopAll()
    {
        std::lock_guard guard(lock);
        for (const auto& one : all)
            if (auto line = one.lock())
                line->io.stop();
    }
};
Lines& TheLines()
{
    static auto* lines = new Lines;
    return *lines;
}

const bool HOOKED = AddHook(Hook::Threads, [] {
    TheLines().StopAll();
    TheLines().threads.JoinAll();
});

// Only if the thread still runs: nobody else would ever take it out of the queue again.
template <class F>
void Post(const std::shared_ptr<WebSocketLine>& line, F&& run)
{
    if (line && !line->ended)
        asio::post(line->io, [to = line.get(), run = std::forward<F>(run)]() mutable { run(*to); });
}

} // namespace

WebSocketClient::WebSocketClient() = default;
WebSocketClient::~WebSocketClient()
{
    Close();
}

void WebSocketClient::Connect(std::string text, int silence)
{
    if (line)
        throw std::logic_error("WebSocket was already connected once");
    line = std::make_shared<WebSocketLine>(ReadUrl(text), silence);
    line->on_open = std::move(on_open);
    line->on_message = std::move(on_message);
    line->on_error = std::move(on_error);
    line->on_close = std::move(on_close);

    TheLines().Start(line);
}

void WebSocketClient::Send(std::span<const uint8_t> bytes, bool is_text)
{
    if (!line)
        return;
    line->AddUnsent(bytes.size());
    WebSocketLine::Message message{{bytes.begin(), bytes.end()}, is_text, nullptr};
    Post(line, [message = std::move(message)](WebSocketLine& to) mutable {
        to.Queue(std::move(message));
    });
}

void WebSocketClient::WaitForRoom(size_t fewer_than)
{
    if (line)
        line->WaitForRoom(fewer_than);
}

void WebSocketClient::Close()
{
    Post(line, [](WebSocketLine& to) { to.Close(); });
}

bool WebSocketClient::SendLast(std::string_view text, double seconds)
{
    if (!line || line->ended)
        return false;
    WebSocketLine::Message message{
        {text.begin(), text.end()}, true, std::make_shared<std::promise<void>>()};
    auto left = message.left->get_future();
    line->AddUnsent(text.size());
    Post(line, [message = std::move(message)](WebSocketLine& to) mutable {
        to.Queue(std::move(message));
    });
    auto until = std::chrono::steady_clock::now() + std::chrono::duration<double>(seconds);
    while (left.wait_for(std::chrono::milliseconds(5)) != std::future_status::ready)
        if (line->ended || std::chrono::steady_clock::now() >= until)
            return false;
    return true;
}

} // namespace engine
