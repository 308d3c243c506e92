#pragma once

#include <string>

// For steps of the start whose room isn't built yet: says so in the log, once for each.
void NotYet(const std::string& what);
