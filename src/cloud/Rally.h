#pragma once
// Calls all others of a session to where one stands. Main thread.

#include "navigation/IRally.h"

class Rally : public IRally { // offered as IRally, once, for the whole run
public:
    bool AutoRally() const override { return auto_rally; }
    void ToggleAutoRally() override { auto_rally = !auto_rally; }
    void RallyToMe() override;
    void RallyToMe(engine::Vector3 target_position, float target_scale) override;
    void RallyToMeIfEnabled() override;
    std::optional<int64_t> ComputeNumberMaybeUniqueAmongPlayers() const override;

private:
    bool auto_rally = false;
};
