#pragma once
// Encodings, and the order in which people sort names. Any thread.

#include <string>
#include <string_view>

namespace engine {

std::u16string ToUtf16(std::string_view text);
std::string ToUtf8(std::u16string_view text);
int CompareText(std::string_view a,
                std::string_view b); // as people sort names, in the user's language

} // namespace engine
