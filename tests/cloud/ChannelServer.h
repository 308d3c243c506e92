#pragma once
// The other end of a channel, word by word: a test reads what came and says what goes back.

#include <condition_variable>
#include <deque>
#include <mutex>
#include <optional>
#include <string>

#include "Patience.h"
#include "peers/Sockets.h"

class ChannelServer {
public:
    struct Message {
        int socket = 0;
        std::string bytes;
        bool is_text = false;
    };

    std::string Address() const { return "ws://127.0.0.1:" + std::to_string(sockets.Port()); }
    // The next socket, by its number, and the next message; 0 and none: they never came.
    int Socket()
    {
        std::unique_lock hold(lock);
        return changed.wait_for(hold, PATIENCE, [&] { return opened > seen; }) ? ++seen : 0;
    }
    bool HasNewSocket()
    {
        std::lock_guard hold(lock);
        return opened > seen;
    }
    std::string PathOf(int socket)
    {
        std::lock_guard hold(lock);
        return paths.at(size_t(socket) - 1);
    }
    std::optional<Message> Next()
    {
        std::unique_lock hold(lock);
        if (!changed.wait_for(hold, PATIENCE, [&] { return !messages.empty(); }))
            return {};
        Message next = std::move(messages.front());
        messages.pop_front();
        return next;
    }
    bool HasHeardAll()
    {
        std::lock_guard hold(lock);
        return messages.empty();
    }
    bool WaitForEnd(int socket) // of that one
    {
        std::unique_lock hold(lock);
        return changed.wait_for(hold, PATIENCE, [&] { return last_closed >= socket; });
    }
    void Say(int socket, const std::string& text) { sockets.Send(socket, text, true); }
    void SendBytes(int socket, const std::string& bytes) { sockets.Send(socket, bytes, false); }
    void Cut(int socket) { sockets.Cut(socket); }
    void Hold(int socket) { sockets.Hold(socket); }

private:
    std::mutex lock; // guards what follows
    std::condition_variable changed;
    int opened = 0, seen = 0, last_closed = 0;
    std::vector<std::string> paths;
    std::deque<Message> messages;

    template <class F>
    void Note(F change)
    {
        {
            std::lock_guard hold(lock);
            change();
        }
        changed.notify_all();
    }
    peers::Sockets sockets{
        0,
        {[this](int, const std::string& path) {
             Note([&] {
                 ++opened;
                 paths.push_back(path);
             });
         },
         [this](int socket, const std::string& bytes, bool is_text) {
             Note([&] { messages.push_back({socket, bytes, is_text}); });
         },
         [this](int socket) { Note([&] { last_closed = socket; }); }}}; // ends first
};
