// The functions of formulas that read and make texts. Letters are counted from 1, as UTF-16 does.

#include <unicode/uchar.h>

#include "dyncomp/FormulaWork.h"
#include "dyncomp/FuncCall.h"
#include "dyncomp/RegionalText.h"
#include "engine/platform/Numbers.h"

using namespace engine;
using namespace formula_table;
using formula_work::Letters;
using formula_work::Spend;

namespace {

using Text = std::u16string;
using TextView = std::u16string_view;

constexpr int SLOWER = 16; // times: finding what counts as the same text

Text Repeat(const Text& text, double times)
{
    constexpr size_t MOST = 1'000'000; // letters
    const size_t fit = text.empty() ? 0 : std::max<size_t>(1, MOST / text.size());
    Letters result;
    for (size_t left = std::min(fit, size_t(std::max(0, CastToInt(times)))); left > 0; --left)
        result.Add(text);
    return result.text;
}

Text UpperCase(Text text)
{
    for (char16_t& letter : text)
        if (const UChar32 large = u_toupper(letter); large <= 0xFFFF)
            letter = char16_t(large);
    return text;
}

Text Trim(const Text& text)
{
    size_t begin = 0, end = text.size();
    while (begin < end && u_isUWhiteSpace(text[begin]))
        ++begin;
    while (end > begin && u_isUWhiteSpace(text[end - 1]))
        --end;
    return text.substr(begin, end - begin);
}

ValueBuilder Concatenate(const FuncCall& call, const Arguments& args, IResolver&)
{
    std::vector<ComputedString> all;
    for (size_t i = 0; i < args.size(); ++i)
        all.push_back(Argument<Text>(args, i));
    return Result([all] {
        Letters result;
        for (const auto& one : all)
            result.Add(one());
        return result.text;
    });
}

ValueBuilder Length(const FuncCall& call, const Arguments& args, IResolver&)
{
    if (args.empty())
        return ValueBuilder::ZeroValue();
    return Result([text = Argument<Text>(args, 0)] { return double(text().size()); });
}

ValueBuilder Dollar(const FuncCall& call, const Arguments& args, IResolver&)
{
    constexpr int MOST_DECIMALS = 99;
    if (args.empty())
        return Needs(call, "one argument");
    const auto amount = Argument<double>(args, 0);
    if (args.size() < 2)
        return Result([amount] { return regional::Money(amount(), {}); });
    return Result([amount, digits = Argument<double>(args, 1), errors = Errors(call)] {
        const double value = amount();
        const int decimals = CastToInt(digits());
        if (decimals < 0 || decimals > MOST_DECIMALS)
            throw errors("Argument out of domain");
        return regional::Money(value, decimals);
    });
}

ValueBuilder Find(const FuncCall& call, const Arguments& args, IResolver&)
{
    if (args.size() < 2)
        return Needs(call, "two arguments");
    const auto needle = Argument<Text>(args, 0);
    const auto text = Argument<Text>(args, 1);
    const auto start = ArgumentOr<double>(args, 2, 1);
    return Result([needle, text, start, errors = Errors(call), context = call.context] {
        const Text what = needle(), in = text();
        const int64_t from = int64_t(CastToInt(start())) - 1;
        if (from < 0)
            throw errors("Offset must be greater than zero");
        if (size_t(from) <= in.size()) {
            Spend((in.size() - size_t(from)) * SLOWER);
            std::optional<size_t> found;
            regional::ForEach(what, in, size_t(from), [&](regional::Place place) {
                found = place.begin;
                return false;
            });
            if (found)
                return double(*found + 1);
        }
        throw Parser::AnimationError(context, "Not found: " + ToUtf8(what));
    });
}

enum class Side { Left, Right };
Function End(Side side)
{
    return {2, [side](const FuncCall& call, const Arguments& args, IResolver&) {
                if (args.empty())
                    return Needs(call, "one argument");
                const auto text = Argument<Text>(args, 0);
                const auto count = ArgumentOr<double>(args, 1, 1);
                return Result([side, text, count, errors = Errors(call)] {
                    const Text all = text();
                    const int letters = CastToInt(count());
                    if (letters < 0)
                        throw errors("Argument negative");
                    const size_t taken = std::min(all.size(), size_t(letters));
                    return all.substr(side == Side::Left ? 0 : all.size() - taken, taken);
                });
            }};
}

ValueBuilder Middle(const FuncCall& call, const Arguments& args, IResolver&)
{
    if (args.size() < 2)
        return Needs(call, "two arguments");
    const auto text = Argument<Text>(args, 0);
    const auto start = Argument<double>(args, 1);
    const auto count = ArgumentOr<double>(args, 2, 0);
    return Result([text, start, count, errors = Errors(call)] {
        const Text all = text();
        const int first = CastToInt(start()), letters = CastToInt(count());
        if (first < 1 || letters <= 0)
            throw errors("Argument out of range");
        return all.substr(std::min(all.size(), size_t(first) - 1), size_t(letters));
    });
}

// A negative count leaves a part of the text there twice.
ValueBuilder Replace(const FuncCall& call, const Arguments& args, IResolver&)
{
    if (args.size() < 3)
        return Needs(call, "at least 3 arguments");
    const auto text = Argument<Text>(args, 0);
    const auto start = Argument<double>(args, 1);
    const auto count = Argument<double>(args, 2);
    const auto in_place = ArgumentOr<Text>(args, 3, Text());
    return Result([text, start, count, in_place] {
        const Text all = text();
        const int64_t size = int64_t(all.size());
        const int64_t from = std::clamp<int64_t>(int64_t(CastToInt(start())) - 1, 0, size);
        const int64_t to = std::clamp<int64_t>(from + CastToInt(count()), 0, size);
        Letters result;
        result.Add(TextView(all).substr(0, size_t(from)));
        result.Add(in_place());
        result.Add(TextView(all).substr(size_t(to)));
        return result.text;
    });
}

ValueBuilder Substitute(const FuncCall& call, const Arguments& args, IResolver&)
{
    if (args.size() < 2)
        return Needs(call, "two arguments");
    const auto text = Argument<Text>(args, 0);
    const auto old = Argument<Text>(args, 1);
    const auto in_place = ArgumentOr<Text>(args, 2, Text());
    const auto most = ArgumentOr<double>(args, 3, 0); // without it nothing is replaced
    return Result([text, old, in_place, most] {
        const Text all = text(), what = old(), by = in_place();
        Letters result;
        size_t at = 0;
        int left = CastToInt(most());
        if (left > 0) {
            Spend(all.size() * SLOWER);
            regional::ForEach(what, all, 0, [&](regional::Place found) {
                result.Add(TextView(all).substr(at, found.begin - at));
                result.Add(by);
                at = found.end;
                return --left > 0;
            });
        }
        result.Add(TextView(all).substr(at));
        return result.text;
    });
}

} // namespace

const Table& formula_table::TextRows()
{
    static const Table rows{
        {u"&", {ALL, Concatenate}},
        {u"concatenate", {ALL, Concatenate}},
        {u"upper", Unary<Text>(UpperCase)},
        {u"lower", Unary<Text>([](const Text& text) { return Parser::Normalize(text); })},
        {u"proper", Unary<Text>([](const Text& text) { return regional::TitleCase(text); })},
        {u"trim", Unary<Text>(Trim)},
        {u"len", {1, Length}},
        {u"value",
         Unary<Text>([](const Text& text) { return DoubleOrString::ConvertStringToDouble(text); })},
        {u"char", Unary<double>([](double code) { return Text(1, char16_t(ToInt(code))); })},
        {u"code",
         Unary<Text>([](const Text& text) { return text.empty() ? 0.0 : double(text.front()); })},
        {u"dollar", {2, Dollar}},
        {u"rept", Binary<Text, double>(Repeat)},
        {u"exact", Binary<Text, Text>([](const Text& a, const Text& b) { return a == b; })},
        {u"find", {3, Find}},
        {u"left", End(Side::Left)},
        {u"right", End(Side::Right)},
        {u"mid", {3, Middle}},
        {u"replace", {4, Replace}},
        {u"substitute", {4, Substitute}},
    };
    return rows;
}
