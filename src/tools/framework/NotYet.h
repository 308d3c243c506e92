#pragma once
// What the tool frame still lacks; each says so in the log at its first use.

#include <string>

void StartCustomizing();
void SetTextOnController(const std::string& text, float seconds);
