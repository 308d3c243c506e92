#pragma once
// Microphones, told apart by their shapes: drawings as in ToolSigns.h.

#include <string>

inline const std::string MICROPHONE = "f 9 11 15 11 15 19 9 19;d 12 19 3;d 12 11 3;"
                                      "a 12 11 6 180 360;l 12 5 12 2;l 8 2 16 2";
inline const std::string MICROPHONE_OFF = MICROPHONE + ";L 2 4 20 22;l 4 2 22 20"; // crossed out
