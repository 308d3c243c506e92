#include "peers/Sockets.h"

#include <future>
#include <map>
#include <set>
#include <thread>

#include <websocketpp/config/asio_no_tls.hpp>
#include <websocketpp/server.hpp>

namespace peers {

namespace ws = websocketpp;

struct Sockets::Server : ws::server<ws::config::asio> {
    using Handle = ws::connection_hdl;

    void Begin(int port, Events to)
    {
        events = std::move(to);
        clear_access_channels(ws::log::alevel::all);
        clear_error_channels(ws::log::elevel::all);
        init_asio();
        set_reuse_addr(true);
        set_validate_handler([this](Handle handle) {
            const auto connection = get_con_from_hdl(handle);
            if (!events.refused(connection->get_resource()))
                return true;
            connection->set_status(ws::http::status_code::forbidden);
            return false;
        });
        set_http_handler([this](Handle handle) {
            const auto connection = get_con_from_hdl(handle);
            connection->defer_http_response();
            requests[++last_request] = connection;
            events.requested(last_request, connection->get_resource());
        });
        set_open_handler([this](Handle handle) {
            const int number = ++last;
            numbers[handle] = number;
            handles[number] = handle;
            events.opened(number, get_con_from_hdl(handle)->get_resource());
        });
        set_message_handler([this](Handle handle, message_ptr message) {
            const int number = numbers[handle];
            if (!held.count(number))
                events.received(number, message->get_payload(),
                                message->get_opcode() == ws::frame::opcode::text);
        });
        auto end = [this](Handle handle) {
            const int number = numbers[handle];
            numbers.erase(handle);
            handles.erase(number);
            if (number)
                events.closed(number);
        };
        set_close_handler(end);
        set_fail_handler(end);
        listen(ws::lib::asio::ip::tcp::endpoint(ws::lib::asio::ip::address_v4::loopback(),
                                                static_cast<uint16_t>(port)));
        start_accept();
        thread = std::thread([this] { run(); });
    }

    template <class F>
    void With(int number, F run) // on the server's thread, if the socket is there
    {
        get_io_service().post([this, number, run = std::move(run)] {
            const auto found = handles.find(number);
            if (found != handles.end() && !held.count(number))
                run(found->second);
        });
    }

    template <class F>
    void WithNow(int number, F run) // returns when it is done
    {
        std::promise<void> done;
        With(number, run);
        get_io_service().post([&done] { done.set_value(); });
        done.get_future().wait();
    }

    void Repeat(int milliseconds, std::function<void()> run)
    {
        set_timer(milliseconds, [this, milliseconds, run](const ws::lib::error_code& error) {
            if (error)
                return;
            run();
            Repeat(milliseconds, run);
        });
    }

    Events events;
    std::thread thread;
    int last = 0;
    std::map<Handle, int, std::owner_less<Handle>> numbers;
    std::map<int, Handle> handles;
    std::set<int> held;
    int last_request = 0;
    std::map<int, connection_ptr> requests; // not answered yet: nothing else keeps them open
};

Sockets::Sockets(int port, Events events) : server(std::make_unique<Server>())
{
    server->Begin(port, std::move(events));
}
Sockets::~Sockets()
{
    server->stop();
    server->thread.join();
}

int Sockets::Port() const
{
    ws::lib::asio::error_code error;
    return server->get_local_endpoint(error).port();
}

void Sockets::Send(int socket, std::string bytes, bool is_text)
{
    server->With(socket, [this, bytes = std::move(bytes), is_text](Server::Handle handle) {
        ws::lib::error_code error;
        server->send(handle, bytes, is_text ? ws::frame::opcode::text : ws::frame::opcode::binary,
                     error);
    });
}
void Sockets::Cut(int socket)
{
    server->WithNow(socket, [this](Server::Handle handle) {
        ws::lib::asio::error_code error;
        server->get_con_from_hdl(handle)->get_raw_socket().close(error);
    });
}
void Sockets::Hold(int socket)
{
    server->WithNow(socket, [this, socket](Server::Handle) { server->held.insert(socket); });
}
void Sockets::Answer(int request, int status, std::string body)
{
    server->get_io_service().post([this, request, status, body = std::move(body)] {
        const auto found = server->requests.find(request);
        const auto connection = found->second;
        server->requests.erase(found);
        connection->set_status(static_cast<ws::http::status_code::value>(status));
        connection->set_body(body);
        connection->replace_header("Connection", "close");
        ws::lib::error_code error; // whoever asked may have gone
        connection->send_http_response(error);
    });
}
void Sockets::Every(int milliseconds, std::function<void()> run)
{
    server->Repeat(milliseconds, std::move(run));
}

} // namespace peers
