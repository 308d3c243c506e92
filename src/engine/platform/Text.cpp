#include "engine/platform/Text.h"

#include <memory>

#include <openssl/evp.h>
#include <unicode/coll.h>
#include <unicode/unistr.h>
#include <unicode/ustring.h>

#include "engine/platform/ByteReader.h"
#include "engine/platform/Device.h"

namespace engine {

namespace {

constexpr UChar32 REPLACEMENT = 0xFFFD;

std::unique_ptr<icu::Collator> MakeCollator()
{
    auto status = U_ZERO_ERROR;
    std::unique_ptr<icu::Collator> collator(
        icu::Collator::createInstance(icu::Locale(Facts().locale.c_str()), status));
    if (U_FAILURE(status))
        throw std::runtime_error(std::string("no order for texts: ") + u_errorName(status));
    return collator;
}

} // namespace

std::u16string ToUtf16(std::string_view text)
{
    std::u16string result(text.size(), 0); // never longer than the bytes
    int32_t length = 0;
    auto status = U_ZERO_ERROR;
    u_strFromUTF8WithSub(result.data(), static_cast<int32_t>(result.size()), &length, text.data(),
                         static_cast<int32_t>(text.size()), REPLACEMENT, nullptr, &status);
    result.resize(length);
    return result;
}

std::string ToUtf8(std::u16string_view text)
{
    std::string result(text.size() * 3, 0); // a pair of units takes four bytes
    int32_t length = 0;
    auto status = U_ZERO_ERROR;
    u_strToUTF8WithSub(result.data(), static_cast<int32_t>(result.size()), &length, text.data(),
                       static_cast<int32_t>(text.size()), REPLACEMENT, nullptr, &status);
    result.resize(length);
    return result;
}

std::u32string ToLetters(std::string_view text)
{
    const auto units =
        icu::UnicodeString::fromUTF8({text.data(), static_cast<int32_t>(text.size())});
    std::u32string letters;
    for (int32_t i = 0; i < units.length(); i = units.moveIndex32(i, 1))
        letters += static_cast<char32_t>(units.char32At(i));
    return letters;
}

void AppendLetter(std::string& text, int64_t code_point)
{
    if (code_point < 0 || code_point > 0x10FFFF || (code_point >= 0xD800 && code_point < 0xE000))
        throw BadRecord(std::to_string(code_point) + " is no letter");
    char bytes[U8_MAX_LENGTH];
    int length = 0;
    U8_APPEND_UNSAFE(bytes, length, static_cast<UChar32>(code_point));
    text.append(bytes, length);
}

int CompareText(std::string_view a, std::string_view b)
{
    // Lives until the process ends, since other threads may still sort then.
    static const icu::Collator* collator = MakeCollator().release();
    auto status = U_ZERO_ERROR;
    return collator->compareUTF8(icu::StringPiece(a.data(), static_cast<int32_t>(a.size())),
                                 icu::StringPiece(b.data(), static_cast<int32_t>(b.size())),
                                 status);
}

std::string FoldCase(std::string_view text)
{
    std::string folded;
    icu::UnicodeString::fromUTF8({text.data(), static_cast<int32_t>(text.size())})
        .foldCase()
        .toUTF8String(folded);
    return folded;
}

std::vector<std::string_view> Split(std::string_view text, std::string_view separator)
{
    std::vector<std::string_view> pieces;
    for (size_t end; (end = text.find(separator)) != text.npos;) {
        pieces.push_back(text.substr(0, end));
        text.remove_prefix(end + separator.size());
    }
    pieces.push_back(text);
    return pieces;
}

std::optional<std::vector<uint8_t>> FromBase64(std::string_view text)
{
    constexpr std::string_view DIGITS =
        "ABCDEFGHIJKLMNOPQRSTUVWXYZabcdefghijklmnopqrstuvwxyz0123456789+/";
    constexpr size_t DIGITS_AT_ONCE = 4, BYTES_AT_ONCE = 3;
    const size_t filled_up = text.ends_with("==") ? 2 : text.ends_with("=") ? 1 : 0;
    if (text.size() % DIGITS_AT_ONCE != 0 || text.size() > INT_MAX ||
        text.substr(0, text.size() - filled_up).find_first_not_of(DIGITS) != text.npos)
        return std::nullopt;
    std::vector<uint8_t> bytes(text.size() / DIGITS_AT_ONCE * BYTES_AT_ONCE);
    EVP_DecodeBlock(bytes.data(), reinterpret_cast<const uint8_t*>(text.data()), int(text.size()));
    bytes.resize(bytes.size() - filled_up); // they come as zeros
    return bytes;
}

} // namespace engine
