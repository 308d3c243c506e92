#pragma once
// The program's clock, as all time-outs, delays, fades and double-clicks read it: seconds since the
// start, the same throughout a frame.

#include <algorithm>
#include <cmath>
#include <compare>
#include <functional>
#include <limits>

#include "engine/frame/Frame.h"

struct Timed {
    // A point in time.
    struct Time {
        double seconds = 0;

        constexpr Time() = default;
        constexpr explicit Time(double seconds) : seconds(seconds) {}

        static const Time Zero;
        static const Time NegativeInfinity; // not yet started, or long ago
        static const Time PositiveInfinity; // never

        // The difference in single precision, as most thresholds are.
        friend constexpr float operator-(Time a, Time b)
        {
            return static_cast<float>(a.seconds - b.seconds);
        }
        friend constexpr Time operator+(Time a, double delta) { return Time(a.seconds + delta); }
        friend constexpr Time operator-(Time a, double delta) { return Time(a.seconds - delta); }
        friend constexpr auto operator<=>(Time, Time) = default;

        static Time Min(Time a, Time b) { return a.IsNan() || a < b ? a : b; }
        static Time Max(Time a, Time b) { return a.IsNan() || a > b ? a : b; }

        // For repeating animations such as blinking; has the sign of the time.
        float MultiplyModulo(float multiply, double modulo) const
        {
            return static_cast<float>(std::fmod(seconds * multiply, modulo));
        }

    private:
        constexpr bool IsNan() const { return seconds != seconds; }
    };

    static Time time() { return Time(engine::Clock::FrameTime()); } // main thread
    static Time unscaledTime() { return time(); }
    static double realtimeSinceStartup() { return engine::Clock::Now(); } // any thread, not latched
};

inline constexpr Timed::Time Timed::Time::Zero{0.0};
inline constexpr Timed::Time Timed::Time::NegativeInfinity{
    -std::numeric_limits<double>::infinity()};
inline constexpr Timed::Time Timed::Time::PositiveInfinity{std::numeric_limits<double>::infinity()};

template <>
struct std::hash<Timed::Time> {
    size_t operator()(Timed::Time time) const { return std::hash<double>()(time.seconds); }
};
