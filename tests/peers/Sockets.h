#pragma once
// The WebSockets of a scripted server: all paths on one port, each socket under a number. Plain
// requests come on the same port, under numbers of their own. Its callbacks come one at a time, on
// its own thread.

#include <functional>
#include <memory>
#include <string>

namespace peers {

class Sockets {
public:
    struct Events {
        std::function<void(int socket, const std::string& path)> opened; // with what follows "?"
        std::function<void(int socket, const std::string& bytes, bool is_text)> received;
        std::function<void(int socket)> closed; // once for each, also when it is cut or held
        // A socket that wants to open there
        std::function<bool(const std::string& path)> refused = [](auto&) { return false; };
        // A plain request, to be answered
        std::function<void(int request, const std::string& path)> requested = [](int, auto&) {};
    };
    Sockets(int port, Events events); // 0: any free one
    ~Sockets();
    Sockets(const Sockets&) = delete;

    int Port() const;
    // Any thread; one that is gone hears nothing.
    void Send(int socket, std::string bytes, bool is_text);
    // Both have happened when they return; not from its callbacks, nor while one waits for you.
    void Cut(int socket);  // as a broken line would
    void Hold(int socket); // it falls silent, and answers no pings; only the other side has it open
    void Answer(int request, int status, std::string body);
    void Every(int milliseconds, std::function<void()> run);

private:
    struct Server;
    std::unique_ptr<Server> server;
};

} // namespace peers
