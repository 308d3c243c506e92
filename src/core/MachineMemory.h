#pragma once
// Whether the machine bears more. Where memory is asked for in small pieces, no request ever fails:
// the system ends the program instead, or another one.

// Throws std::bad_alloc when this program holds two thirds of the machine's memory, or hardly any
// is left. Any thread. Takes some 20 µs, so ask once for many things.
void RequireMemory();
