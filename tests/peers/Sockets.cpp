// By Boost.Beast. One thread alone touches the connections, and calls back.

#include "peers/Sockets.h"

#include <deque>
#include <future>
#include <map>
#include <thread>
#include <vector>

#include <boost/asio/ip/tcp.hpp>
#include <boost/asio/post.hpp>
#include <boost/asio/steady_timer.hpp>
#include <boost/beast/core.hpp>
#include <boost/beast/http.hpp>
#include <boost/beast/websocket.hpp>

namespace peers {

namespace asio = boost::asio;
namespace beast = boost::beast;
namespace http = beast::http;
namespace websocket = beast::websocket;
using asio::ip::tcp;
using boost::system::error_code;

namespace {

constexpr size_t LARGEST = 32'000'000; // bytes of a message, or of what a request carries

struct Message {
    std::string bytes;
    bool is_text;
};

// Whoever has connected: at first with a request, which may lead to a WebSocket.
struct Line {
    explicit Line(tcp::socket connected) : socket(std::move(connected)) {}
    tcp::socket& Tcp() { return socket.next_layer(); }
    std::string Path() const { return std::string(request.get().target()); }

    websocket::stream<tcp::socket, false> socket;
    beast::flat_buffer received;
    http::request_parser<http::string_body> request;
    http::response<http::string_body> answer;
    std::deque<Message> queue; // the first one is being written
};

} // namespace

struct Sockets::Server {
    using LinePtr = std::shared_ptr<Line>;

    Server(int port, Events events)
        : events(std::move(events)), acceptor(Listen(io, static_cast<uint16_t>(port))),
          port(acceptor.local_endpoint().port())
    {
    }

    static tcp::acceptor Listen(asio::io_context& io, uint16_t port)
    {
        try {
            return {io, {asio::ip::address_v4::loopback(), port}};
        } catch (const boost::system::system_error& error) {
            throw std::runtime_error("can't listen on port " + std::to_string(port) + ": " +
                                     error.code().message());
        }
    }

    void Accept()
    {
        acceptor.async_accept([this](error_code error, tcp::socket connected) {
            if (error)
                throw boost::system::system_error(error, "can't accept a connection");
            ReadRequest(std::make_shared<Line>(std::move(connected)));
            Accept();
        });
    }

    void ReadRequest(LinePtr line)
    {
        line->request.body_limit(LARGEST);
        auto serve = [this, line](error_code error, size_t) {
            if (!error) // else it has gone, or talks nonsense
                Serve(line);
        };
        http::async_read(line->Tcp(), line->received, line->request, serve);
    }

    void Serve(LinePtr line)
    {
        if (!websocket::is_upgrade(line->request.get())) {
            requests[++last_request] = line;
            events.requested(last_request, line->Path());
        } else if (events.refused(line->Path())) {
            Answer(line, int(http::status::forbidden), "");
        } else {
            Open(line);
        }
    }

    void Answer(LinePtr line, int status, std::string body)
    {
        line->answer.result(unsigned(status));
        line->answer.keep_alive(false);
        line->answer.body() = std::move(body);
        line->answer.prepare_payload();
        http::async_write(line->Tcp(), line->answer, [line](error_code, size_t) {
            // Whoever asked may have gone; the connection ends with the line.
        });
    }

    void Open(LinePtr line)
    {
        line->socket.read_message_max(LARGEST);
        line->socket.auto_fragment(false);
        line->socket.async_accept(line->request.get(), [this, line](error_code error) {
            if (error)
                return;
            const int number = ++last;
            lines[number] = line;
            events.opened(number, line->Path());
            Read(number, line);
        });
    }

    void Read(int number, LinePtr line)
    {
        line->socket.async_read(line->received, [this, number, line](error_code error, size_t) {
            if (error)
                return End(number);
            if (!lines.contains(number))
                return; // cut or held, while this was on its way
            events.received(number, beast::buffers_to_string(line->received.data()),
                            line->socket.got_text());
            line->received.clear();
            Read(number, line);
        });
    }

    void Queue(int number, Message message)
    {
        const auto found = lines.find(number);
        if (found == lines.end())
            return;
        auto& queue = found->second->queue;
        queue.push_back(std::move(message));
        if (queue.size() == 1)
            Write(found->second);
    }

    void Write(LinePtr line)
    {
        const Message& next = line->queue.front();
        line->socket.text(next.is_text);
        line->socket.async_write(asio::buffer(next.bytes), [this, line](error_code error, size_t) {
            if (error)
                return; // the read ends as well, and tells
            line->queue.pop_front();
            if (!line->queue.empty())
                Write(line);
        });
    }

    void End(int number)
    {
        if (lines.erase(number))
            events.closed(number);
    }

    template <class F>
    void EndNow(int number, F let_go) // returns when it has happened
    {
        std::promise<void> done;
        asio::post(io, [&] {
            if (const auto found = lines.find(number); found != lines.end()) {
                let_go(found->second->Tcp());
                End(number);
            }
            done.set_value();
        });
        done.get_future().wait();
    }

    void Repeat(std::shared_ptr<asio::steady_timer> timer, std::chrono::milliseconds pause,
                std::function<void()> run)
    {
        timer->expires_after(pause);
        timer->async_wait([=, this](error_code) {
            run();
            Repeat(timer, pause, run);
        });
    }

    Events events;
    asio::io_context io; // a hint of one thread would let others' messages overtake its own
    tcp::acceptor acceptor;
    const int port;
    int last = 0, last_request = 0;
    std::map<int, LinePtr> lines, requests; // open sockets; what still waits for an answer
    std::vector<tcp::socket> held;          // open, and nobody reads them
    std::thread thread;
};

Sockets::Sockets(int port, Events events)
    : server(std::make_unique<Server>(port, std::move(events)))
{
    server->Accept();
    server->thread = std::thread([io = &server->io] { io->run(); });
}
Sockets::~Sockets()
{
    server->io.stop();
    server->thread.join();
}

int Sockets::Port() const
{
    return server->port;
}

void Sockets::Send(int socket, std::string bytes, bool is_text)
{
    Message message{std::move(bytes), is_text};
    asio::post(server->io, [to = server.get(), socket, message = std::move(message)]() mutable {
        to->Queue(socket, std::move(message));
    });
}
void Sockets::Cut(int socket)
{
    server->EndNow(socket, [](tcp::socket& line) { line.close(); });
}
void Sockets::Hold(int socket)
{
    server->EndNow(socket, [this](tcp::socket& line) {
        line.cancel();
        server->held.push_back(std::move(line));
    });
}
void Sockets::Answer(int request, int status, std::string body)
{
    asio::post(server->io, [to = server.get(), request, status, body = std::move(body)] {
        to->Answer(to->requests.at(request), status, body);
        to->requests.erase(request);
    });
}
void Sockets::Every(int milliseconds, std::function<void()> run)
{
    server->Repeat(std::make_shared<asio::steady_timer>(server->io),
                   std::chrono::milliseconds(milliseconds), std::move(run));
}

} // namespace peers
