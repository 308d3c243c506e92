#pragma once
// Divides work of a large definition among a few threads.

#include "core/FunctionRef.h"

// Runs `part` for 0 to count - 1, each once, here and on threads that help. Returns when all are
// done, and throws what the lowest of those that failed has thrown.
void InParallel(int count, FunctionRef<void(int)> part);
