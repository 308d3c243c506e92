#pragma once
// Calling the others of a session to where one stands. The room of sessions offers this
// (core/Offered.h); without it there are no others. Main thread.

#include <cstdint>
#include <optional>

#include "engine/scene/Value.h"

class IRally {
public:
    virtual ~IRally() = default;
    virtual bool AutoRally() const = 0; // after every move
    virtual void ToggleAutoRally() = 0;
    virtual void RallyToMe() = 0; // to the floor under the head, at the model's present scale
    virtual void RallyToMe(engine::Vector3 target_position, float target_scale) = 0; // in the model
    virtual void RallyToMeIfEnabled() = 0;
    // My own place where all gather in a circle, from 0 to 1 for a whole turn; none: nobody else is
    // here.
    virtual std::optional<double> TurnAmongPlayers() const = 0;
};
