#pragma once
// What must wait until the geometry thread has rebuilt the model: of each kind of work the newest,
// and which edits the desktop has acknowledged meanwhile. Main thread.

#include <array>
#include <functional>
#include <utility>

#include "engine/frame/Log.h"

template <int KINDS>
class AfterUpdate {
public:
    void Put(int kind, std::function<void()> act) { waiting.at(kind) = std::move(act); }
    void Forget(int kind) { waiting.at(kind) = nullptr; }
    void RunAll(int stays = KINDS) // what waits of that kind also runs next time
    {
        for (int kind = 0; kind < KINDS; ++kind) {
            const auto act = waiting[kind];
            if (kind != stays)
                Forget(kind); // first, since it may defer itself again
            if (act)
                engine::Guarded(act);
        }
    }

    void Acknowledge(int edit) // 0: all
    {
        if (edit == 0 || (acknowledged != 0 && acknowledged < edit))
            acknowledged = edit;
    }
    int TakeAcknowledged() { return std::exchange(acknowledged, NONE); } // the highest; 0: all

private:
    static constexpr int NONE = -1;
    std::array<std::function<void()>, KINDS> waiting;
    int acknowledged = NONE;
};
