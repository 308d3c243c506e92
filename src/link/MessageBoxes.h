#pragma once
// Message boxes, one after another. None opens while the model is being updated: it would hide what
// the person waits for. What comes again while it is still to be read is told once. Main thread.

#include <deque>
#include <optional>

#include "engine/frame/Task.h"
#include "link/IUserSide.h"

class NetworkConn;

class MessageBoxes {
public:
    void Add(engine::Ref<NetworkConn> hub, MessageBoxRequest box);

    static bool OneIsOpen();
    static void Open(const MessageBoxRequest& box); // at once

private:
    bool IsStillToBeRead(const MessageBoxRequest& box) const;
    engine::Task ShowAll(engine::Ref<NetworkConn> hub);
    std::optional<std::deque<MessageBoxRequest>> pending; // while their task runs
    std::string open_words;                               // of the one that opened last
};
