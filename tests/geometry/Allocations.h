#pragma once
// The memory that this thread takes, where the address checker doesn't need its own.

extern thread_local int allocations; // so far
extern thread_local int fails_at;    // the one with this number finds no memory
