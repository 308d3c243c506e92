#pragma once
// Numbers from and to text, and to whole numbers, the same in every locale. Any thread.

#include <optional>
#include <string>
#include <string_view>

namespace engine {

int CheckedInt(double outside);
int ToInt(double own);
double RoundEven(double value);
std::string NumberText(double value);
std::string NumberText(double value, int decimals);
std::string JsonNumber(double value);
std::optional<double> ParseNumber(std::string_view text);
std::optional<int> ParseInt(std::string_view text);

} // namespace engine
