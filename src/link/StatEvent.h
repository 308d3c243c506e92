#pragma once
// Usage statistics for the desktop: events, counters, durations. Without a desktop they are
// dropped. A StatEvent is a stopwatch that its owner embeds.

#include <optional>
#include <string>

#include "core/Timed.h"
#include "wire/KBase.h"

class StatEvent {
public:
    struct KPingEvent : KBase {
        std::string cmd = "stat";
        std::string ev;
    };
    struct KTimeEvent : KBase {
        std::string cmd = "stat";
        std::string ev;
        double t = 0; // seconds, or the counter's value
    };

    static void Ping(const std::string& event_name);
    static void PingCounter(const std::string& event_name, double counter); // rounded to 6 decimals

    void Rearm() { time_start = Timed::time(); }
    void TurnOff() { time_start.reset(); }
    void Fire(const std::string& event_name); // sends the duration if armed

private:
    std::optional<Timed::Time> time_start;
};
BOOST_DESCRIBE_STRUCT(StatEvent::KPingEvent, (KBase), (cmd, ev))
BOOST_DESCRIBE_STRUCT(StatEvent::KTimeEvent, (KBase), (cmd, ev, t))
