#pragma once
// Calls all others of a session to where one stands. Main thread.

#include <string>
#include <vector>

#include <boost/describe/class.hpp>

#include "engine/scene/Value.h"
#include "navigation/IRally.h"

struct RallyMessage { // what the others get
    RallyMessage(engine::Vector3 center, engine::Vector3 forward, engine::Vector3 right,
                 float scale);
    std::string cmd = "teleport_around_me";
    std::vector<float> center, forward, right; // in inches, Z up
    float scale;
};
BOOST_DESCRIBE_STRUCT(RallyMessage, (), (cmd, center, forward, right, scale))

class Rally : public IRally { // offered as IRally, once, for the whole run
public:
    bool AutoRally() const override { return auto_rally; }
    void ToggleAutoRally() override { auto_rally = !auto_rally; }
    void RallyToMe() override;
    void RallyToMe(engine::Vector3 target_position, float target_scale) override;
    void RallyToMeIfEnabled() override;
    std::optional<double> TurnAmongPlayers() const override;

private:
    bool auto_rally = false;
};
