#pragma once
// A text without the blanks and line ends around it.

#include <string>
#include <string_view>

inline std::string Trimmed(std::string_view text)
{
    constexpr std::string_view BLANKS = " \t\r\n\f\v";
    const size_t first = text.find_first_not_of(BLANKS);
    if (first == text.npos)
        return {};
    return std::string(text.substr(first, text.find_last_not_of(BLANKS) + 1 - first));
}
