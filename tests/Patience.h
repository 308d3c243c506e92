#pragma once
// How long a test waits, in real time, for work that is on its way. Busy machines are slow, and
// only a test that fails uses this up.

#include <chrono>

inline constexpr std::chrono::seconds PATIENCE{100};
