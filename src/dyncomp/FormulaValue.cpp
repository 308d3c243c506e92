/*
 * Reads numbers out of texts, writes them back, and lets a compiled expression be asked for either
 * kind. One reader walks the text; the strict parse accepts its number only if nothing but blanks
 * follows, while the lenient one takes whatever number stands at the beginning, or 0. A
 * ValueBuilder that has just one function gets the other by wrapping it in these conversions,
 * which run when the result is called, not when it is made. At least one of its two functions has
 * to be set, because the code falls back on the second without testing it.
 */
#include "dyncomp/FormulaValue.h"

#include <fast_float/fast_float.h>

#include "engine/platform/Numbers.h"
#include "engine/platform/Text.h"

using namespace engine;

// ── Numbers in texts ──

namespace {

bool IsBlank(char16_t letter)
{
    return letter == u' ' || (letter >= u'\t' && letter <= u'\r');
}
bool IsDigit(char16_t letter)
{
    return letter >= u'0' && letter <= u'9';
}

struct LeadingNumber {
    double value = 0;
    size_t end = 0; // 0: there is none
};

// Goes through the text once, however long it is.
LeadingNumber ReadNumber(std::u16string_view s)
{
    size_t begin = 0;
    while (begin < s.size() && IsBlank(s[begin]))
        ++begin;
    // The spelling has to match exactly, and a plus is not accepted here: "+Infinity" goes on to
    // the digits below, has none, and so is no number.
    constexpr std::pair<std::u16string_view, double> NAMES[] = {
        {u"NaN", std::numeric_limits<double>::quiet_NaN()},
        {u"Infinity", std::numeric_limits<double>::infinity()},
        {u"-Infinity", -std::numeric_limits<double>::infinity()}};
    for (const auto& [name, value] : NAMES)
        if (s.substr(begin).starts_with(name))
            return {value, begin + name.size()};

    size_t at = begin;
    auto skip_digits = [&] {
        const size_t from = at;
        while (at < s.size() && IsDigit(s[at]))
            ++at;
        return at - from;
    };
    auto skip_sign = [&] {
        if (at < s.size() && (s[at] == u'+' || s[at] == u'-'))
            ++at;
    };
    skip_sign();
    size_t digits = skip_digits();
    if (at < s.size() && s[at] == u'.') {
        ++at;
        digits += skip_digits();
    }
    if (digits == 0)
        return {};
    // An exponent counts only if it has digits: "2e3" ends at 3, but "2em" ends at 1 and reads as
    // 2.
    size_t end = at;
    if (at < s.size() && (s[at] == u'e' || s[at] == u'E')) {
        ++at;
        skip_sign();
        if (skip_digits() > 0)
            end = at;
    }
    // from_chars takes a leading minus but no plus.
    if (s[begin] == u'+')
        ++begin;
    const std::string number(s.begin() + ptrdiff_t(begin), s.begin() + ptrdiff_t(end)); // all ASCII
    double value = 0;
    fast_float::from_chars(number.data(), number.data() + number.size(), value);
    return {value, end};
}

} // namespace

std::optional<double> DoubleOrString::TryParseDouble(std::u16string_view s)
{
    while (!s.empty() && IsBlank(s.back()))
        s.remove_suffix(1);
    const LeadingNumber number = ReadNumber(s);
    // The end of an empty text equals its size, so 0 needs its own test. "12px" ends at 2 of 4 and
    // is refused.
    if (number.end == 0 || number.end != s.size())
        return std::nullopt;
    return number.value;
}

double DoubleOrString::ConvertStringToDouble(std::u16string_view s)
{
    return ReadNumber(s).value;
}

std::u16string DoubleOrString::ConvertDoubleToString(double d)
{
    return ToUtf16(NumberText(d));
}

DoubleOrString DoubleOrString::Parse(std::u16string text)
{
    if (const auto number = TryParseDouble(text))
        return FromDouble(*number);
    return FromString(std::move(text));
}

// ── Expressions ──

ValueBuilder ValueBuilder::FromDoubleOrString(Computed<DoubleOrString> f)
{
    // Each reading runs f by itself, so asking for both computes it twice.
    return {ComputedDouble([f] { return f().AsDouble(); }),
            ComputedString([f] { return f().AsString(); })};
}

const ValueBuilder& ValueBuilder::ZeroValue()
{
    static const ValueBuilder zero = FromDouble([] { return 0.0; });
    return zero;
}
const ValueBuilder& ValueBuilder::OneValue()
{
    static const ValueBuilder one = FromDouble([] { return 1.0; });
    return one;
}

ComputedDouble ValueBuilder::ComputeDouble() const
{
    if (fn_double)
        return fn_double;
    return [text = fn_string] { return DoubleOrString::ConvertStringToDouble(text()); };
}
ComputedString ValueBuilder::ComputeString() const
{
    if (fn_string)
        return fn_string;
    return [number = fn_double] { return DoubleOrString::ConvertDoubleToString(number()); };
}
void ValueBuilder::ComputeVoid() const
{
    if (fn_double)
        fn_double();
    else
        fn_string();
}
