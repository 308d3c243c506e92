#pragma once
// Encodings, and the order in which people sort names. Text is UTF-8; what is none becomes U+FFFD
// on the way. Any thread.

#include <concepts>
#include <cstdint>
#include <optional>
#include <string>
#include <string_view>
#include <vector>

namespace engine {

std::u16string ToUtf16(std::string_view text);
std::string ToUtf8(std::u16string_view text);
std::u32string ToLetters(std::string_view text); // by their numbers
// Appends one letter given by its number; BadRecord for surrogates and above 0x10FFFF.
void AppendLetter(std::string& text, int64_t code_point);
// As people sort names, in the user's language: below 0, 0 or above 0.
int CompareText(std::string_view a, std::string_view b);
// Names that differ only in the case of their letters become the same text.
std::string FoldCase(std::string_view text);
// The pieces between the separators, empty ones too: always at least one. They point into `text`.
std::vector<std::string_view> Split(std::string_view text, std::string_view separator);
void Split(std::same_as<std::string> auto&& short_lived, std::string_view separator) = delete;
// None: it is no Base64, blanks and line breaks included.
std::optional<std::vector<uint8_t>> FromBase64(std::string_view text);

} // namespace engine
