#pragma once
// Where the person looks, and what they have lost from sight. A headset often lies on a desk when
// the program starts and is put on elsewhere: what waits for the person must come along.
//
//     if (sight.IsLost(Bounds{.center = panel->Position()}, 1.5f))
//         PutBefore(panel);
//
// Main thread.

#include <limits>

#include "core/Timed.h"

engine::Vector3 LookDirection(); // of the head, nearly level

// Whether something of it is before the person, and within reach: metres from the head.
bool IsInSight(const engine::Bounds& thing, float reach);

class Sight { // of one thing
public:
    // Ask again and again. True: it wasn't in sight for two seconds; then the time begins anew.
    bool IsLost(const engine::Bounds& thing, float reach = std::numeric_limits<float>::infinity());

private:
    Timed::Time last_seen = Timed::time();
};
