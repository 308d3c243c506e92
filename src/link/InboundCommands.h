#pragma once
// One slot for each command that a model source may send. Whoever owns a command fills its slot
// when it starts. The link fills those of a model load itself; a command whose slot is empty is
// dropped, with one warning.
//
//     InboundCommands::Fill("notes", [](const Inbound& in) { SetNoteLines(in.record.notes, …); });
//
// Main thread. A handler that throws ends the records of this step; the next step goes on.

#include <functional>
#include <memory>
#include <string>
#include <string_view>
#include <vector>

#include "wire/QCommand.h"

class LocalThreadConnection;

struct Inbound {
    const QCommand& record; // copy what shall stay; payloads are shared
    const std::shared_ptr<LocalThreadConnection>& local_conn; // none: a local model file
    bool is_standalone;                                       // from a local model file
};

struct InboundCommands {
    using Handler = std::function<void(const Inbound&)>;

    // A later handler takes the place of an earlier one; an empty one empties the slot.
    // std::invalid_argument: there is no such command.
    static void Fill(std::string_view cmd, Handler handler);
    // False: no such command.
    static bool Dispatch(const Inbound& in);
    // Whether it changes what "clearmodel" has begun.
    static bool ChangesTheModel(const QCommand& record);
};
