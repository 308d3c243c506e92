#include "engine/platform/Numbers.h"

#include <charconv>
#include <cmath>
#include <limits>

#define FMT_HEADER_ONLY
#include <fast_float/fast_float.h>
#include <fmt/compile.h>

#include "engine/platform/ByteReader.h"

namespace engine {

namespace {

// A number as ±0.d1d2d3… × 10^point, without zeros at the end. Zero has no digits.
struct Decimal {
    bool negative = false;
    std::string digits;
    int point = 0;
};

template <class F>
Decimal ToDecimal(F value, int precision)
{
    char text[64];
    auto end =
        std::to_chars(text, text + sizeof text, value, std::chars_format::scientific, precision - 1)
            .ptr;
    Decimal result;
    const char* at = text;
    result.negative = *at == '-';
    at += result.negative;
    for (; *at != 'e'; ++at)
        if (*at != '.')
            result.digits += *at;
    ++at;
    at += *at == '+';
    std::from_chars(at, end, result.point);
    ++result.point;
    result.digits.erase(result.digits.find_last_not_of('0') + 1);
    return result;
}

std::string NotANumber(double value)
{
    return std::isnan(value) ? "NaN" : value > 0 ? "Infinity" : "-Infinity";
}

template <class F>
std::string Plain(F value, int precision)
{
    if (!std::isfinite(value))
        return NotANumber(value);
    auto [negative, digits, point] = ToDecimal(value, precision);
    if (digits.empty())
        return "0";
    std::string text = negative ? "-" : "";
    if (point > precision || point < -3) {
        text += digits[0];
        if (digits.size() > 1)
            text += '.' + digits.substr(1);
        int power = point - 1;
        text += power < 0 ? "E-" : "E+";
        if (std::abs(power) < 10)
            text += '0';
        return text + std::to_string(std::abs(power));
    }
    if (point <= 0)
        return text + "0." + std::string(-point, '0') + digits;
    if (static_cast<size_t>(point) >= digits.size())
        return text + digits + std::string(point - digits.size(), '0');
    return text + digits.substr(0, point) + '.' + digits.substr(point);
}

template <class F>
std::string Fixed(F value, int precision, int decimals)
{
    if (!std::isfinite(value))
        return NotANumber(value);
    decimals = std::max(decimals, 0);
    auto [negative, digits, point] = ToDecimal(value, precision);

    // All digits up to the last wanted decimal, with a leading zero that may take a carry.
    int kept = point + decimals;
    std::string shown = "0";
    if (point < 0)
        shown += std::string(std::min(-point, decimals), '0');
    if (kept > 0) {
        shown += digits.substr(0, kept);
        shown.resize(1 + std::max(-point, 0) + kept, '0');
    }
    if (kept >= 0 && static_cast<size_t>(kept) < digits.size() && digits[kept] >= '5') {
        auto at = shown.size() - 1;
        while (shown[at] == '9')
            shown[at--] = '0';
        ++shown[at];
    }
    if (shown.size() < static_cast<size_t>(decimals) + 1)
        shown.insert(0, decimals + 1 - shown.size(), '0');
    if (decimals > 0)
        shown.insert(shown.size() - decimals, 1, '.');
    auto first = std::min(shown.find_first_not_of('0'), shown.size() - 1);
    if (shown[first] == '.')
        --first;
    shown.erase(0, first);
    bool zero = shown.find_first_not_of("0.") == std::string::npos;
    return negative && !zero ? '-' + shown : shown;
}

template <class F>
void AppendShortest(std::string& text, F value)
{
    if (!std::isfinite(value))
        throw BadRecord(NotANumber(value) + " can't be written as a JSON number");
    if (value == 0) {
        text += std::signbit(value) ? "-0.0" : "0";
        return;
    }
    char digits[64];
    text.append(digits, fmt::format_to(digits, FMT_COMPILE("{}"), value));
}

std::string_view WithoutBlanks(std::string_view text)
{
    constexpr std::string_view BLANKS = " \t\n\v\f\r";
    auto first = text.find_first_not_of(BLANKS);
    if (first == std::string_view::npos)
        return {};
    return text.substr(first, text.find_last_not_of(BLANKS) + 1 - first);
}

} // namespace

int CheckedInt(double outside)
{
    double whole = std::trunc(outside);
    if (!(whole >= std::numeric_limits<int>::min() && whole <= std::numeric_limits<int>::max()))
        throw BadRecord("the number " + NumberText(outside) + " doesn't fit");
    return static_cast<int>(whole);
}

int ToInt(double own)
{
    if (std::isnan(own))
        return 0;
    return static_cast<int>(
        std::clamp<double>(own, std::numeric_limits<int>::min(), std::numeric_limits<int>::max()));
}

double RoundEven(double value)
{
    return std::nearbyint(value);
}

std::string NumberText(double value)
{
    return Plain(value, 15);
}
std::string NumberText(float value)
{
    return Plain(value, 7);
}
std::string NumberText(double value, int decimals)
{
    return Fixed(value, 15, decimals);
}
std::string NumberText(float value, int decimals)
{
    return Fixed(value, 7, decimals);
}

void AppendJsonNumber(std::string& text, double value)
{
    AppendShortest(text, value);
}
void AppendJsonNumber(std::string& text, float value)
{
    AppendShortest(text, value);
}

std::string JsonNumber(double value)
{
    std::string text;
    AppendShortest(text, value);
    return text;
}

std::string JsonNumber(float value)
{
    std::string text;
    AppendShortest(text, value);
    return text;
}

std::optional<double> ParseNumber(std::string_view text)
{
    text = WithoutBlanks(text);
    if (text.starts_with('+')) {
        text.remove_prefix(1);
        if (text.starts_with('-'))
            return {};
    }
    // The library also reads "nan" and "infinity".
    if (text.find_first_not_of("0123456789.eE+-") != std::string_view::npos)
        return {};
    double value = 0;
    auto end = text.data() + text.size();
    auto read = fast_float::from_chars(text.data(), end, value);
    if (read.ec != std::errc() || read.ptr != end || !std::isfinite(value))
        return {};
    return value;
}

std::optional<int> ParseInt(std::string_view text)
{
    text = WithoutBlanks(text);
    if (text.starts_with('+')) {
        text.remove_prefix(1);
        if (text.starts_with('-'))
            return {};
    }
    int value = 0;
    auto end = text.data() + text.size();
    auto read = std::from_chars(text.data(), end, value);
    if (read.ec != std::errc() || read.ptr != end)
        return {};
    return value;
}

} // namespace engine
