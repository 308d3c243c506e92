#pragma once
// A byte stream in memory: the test feeds what arrives and sees what was sent.

#include <condition_variable>
#include <deque>
#include <mutex>
#include <string>
#include <vector>

#include <nlohmann/json.hpp>

#include "peers/Frames.h"
#include "wire/IBinaryConnection.h"

class MemoryConnection : public IBinaryConnection {
public:
    // Each call is one receive at most; what doesn't fit the buffer follows with the next.
    void Arrive(peers::Bytes bytes)
    {
        std::lock_guard hold(lock);
        arriving.push_back(std::move(bytes));
        changed.notify_all();
    }
    void Arrive(const peers::Frame& frame) { Arrive(peers::Pack(frame)); }
    void End()
    {
        std::lock_guard hold(lock);
        ended = true;
        changed.notify_all();
    }
    void FailSending()
    {
        std::lock_guard hold(lock);
        sending_fails = true;
    }
    // The records sent so far, as soon as there are so many; fewer after five seconds.
    std::vector<nlohmann::ordered_json> Sent(size_t at_least)
    {
        std::unique_lock hold(lock);
        changed.wait_for(hold, std::chrono::seconds(5), [&] { return sent.size() >= at_least; });
        return sent;
    }
    size_t Waiting() // not yet received
    {
        std::lock_guard hold(lock);
        return arriving.size();
    }
    bool WasShutDown()
    {
        std::lock_guard hold(lock);
        return shut_down;
    }

    int Receive(std::span<uint8_t> input) override
    {
        std::unique_lock hold(lock);
        changed.wait(hold, [this] { return shut_down || !arriving.empty() || ended; });
        if (shut_down || arriving.empty())
            return 0;
        const peers::Bytes& bytes = arriving.front();
        const size_t count = std::min(input.size(), bytes.size() - taken);
        std::copy_n(bytes.begin() + static_cast<ptrdiff_t>(taken), count, input.begin());
        taken += count;
        if (taken == bytes.size()) {
            arriving.pop_front();
            taken = 0;
        }
        return static_cast<int>(count);
    }
    void SendAll(std::span<const uint8_t> rawdata) override
    {
        std::lock_guard hold(lock);
        if (sending_fails || shut_down)
            throw ConnectionLost("the test's peer is gone");
        outgoing.Add(rawdata.data(), rawdata.size());
        while (auto frame = outgoing.Next())
            sent.push_back(frame->record);
        changed.notify_all();
    }
    void Shutdown() override
    {
        std::lock_guard hold(lock);
        shut_down = true;
        changed.notify_all();
    }

private:
    std::mutex lock;
    std::condition_variable changed;
    std::deque<peers::Bytes> arriving;
    size_t taken = 0; // of the first of them
    bool ended = false, sending_fails = false, shut_down = false;
    peers::Unpacker outgoing;
    std::vector<nlohmann::ordered_json> sent;
};
