#pragma once
// What a stand-in calls in place of the work that its room will do: says so in the log, once for
// each text and run. It lies in the folder of the room that will own the thing, in a file
// NotYet.cpp.
//
//     void SavedPositions::FadeOut() { NotYet("fading between two places"); }
//
// Any thread.

#include <string>

void NotYet(const std::string& what);
