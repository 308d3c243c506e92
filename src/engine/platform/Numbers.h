#pragma once
// Numbers from and to text, and to whole numbers, the same in every locale. Any thread.

#include <concepts>
#include <cstdint>
#include <optional>
#include <string>
#include <string_view>

namespace engine {

int CheckedInt(double outside); // from outside: drops the fraction; BadRecord if it doesn't fit
int ToInt(double own); // drops the fraction; NaN gives 0, too large or small the nearest limit
double RoundEven(double value); // halves go to the even neighbour

// For people: 15 digits (7 for single precision), a power of ten for the very large and small.
std::string NumberText(double value);
std::string NumberText(float value);
// With that many decimals; halves, as one reads them, go away from zero.
std::string NumberText(double value, int decimals);
std::string NumberText(float value, int decimals);

// For machines: the fewest digits that read back exactly. BadRecord for NaN and infinity, which no
// reader takes.
std::string JsonNumber(double value);
std::string JsonNumber(float value);
void AppendJsonNumber(std::string& text, double value);
void AppendJsonNumber(std::string& text, float value);

// Blanks around the number and a sign are allowed, anything else isn't, nor is what doesn't fit.
std::optional<double> ParseNumber(std::string_view text);
std::optional<int> ParseInt(std::string_view text);

template <std::integral I>
std::string NumberText(I value)
{
    return std::to_string(value);
}
template <std::integral I>
std::string NumberText(I value, int decimals)
{
    return NumberText(static_cast<double>(value), decimals);
}

} // namespace engine
