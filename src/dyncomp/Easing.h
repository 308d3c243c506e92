#pragma once
// How moving parts gather speed and come to rest.

#include <cmath>

// How far a move is after that part of its time, both from 0 to 1. Amounts of 0 are an even move,
// amounts of 1 the softest.
inline double Eased(double time, double ease_in, double ease_out)
{
    constexpr double HALF_PI = 1.5707963267948966;
    const double rest = 1 - time;
    return time + rest * (std::sin(-rest * HALF_PI) + rest) * ease_in +
           time * (std::sin(time * HALF_PI) - time) * ease_out;
}
