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

class Sight { // of one thing
public:
    // Ask again and again. True: for two seconds nothing of it was before the person, or within
    // reach; then the time begins anew.
    bool IsLost(const engine::Bounds& thing,
                float reach = std::numeric_limits<float>::infinity()); // metres

private:
    Timed::Time last_seen = Timed::time();
};
