// Operators and functions of formulas, and those that move attributes. Functions on texts stand in
// TextFunctions.cpp.

#include <random>

#include "core/RunState.h"
#include "dyncomp/FormulaWork.h"
#include "dyncomp/FuncCall.h"
#include "dyncomp/RegionalText.h"
#include "engine/platform/Numbers.h"

using namespace engine;
using namespace formula_table;

namespace {

constexpr double RAD2DEG = 57.29577951308232, DEG2RAD = 0.017453292519943295;
using Maybe = std::optional<double>;

// ── Work with texts ──

constexpr size_t MOST_LETTERS = 16'000'000; // in one go
struct Work {
    size_t letters_left = MOST_LETTERS;
};
RunState<Work> work;

// ── Rounding ──

Maybe Sign(double x)
{
    if (std::isnan(x))
        return std::nullopt;
    return x > 0 ? 1 : x < 0 ? -1 : 0;
}
Maybe Ceiling(double x, double step) // away from zero
{
    const Maybe sign = Sign(x);
    const double size = step == 0 ? 1 : std::abs(step);
    if (!sign)
        return std::nullopt;
    return size * std::ceil(std::abs(x) / size) * *sign;
}
double Floor(double x, double step)
{
    const double size = step == 0 ? 1 : step;
    return size * std::floor(x / size);
}
double Round(double x, double digits) // never to tens or hundreds
{
    const double c = std::ceil(digits);
    if (!(c > 0))
        return RoundEven(x);
    const double power = std::pow(10.0, c);
    return RoundEven(x * power) / power;
}
template <class One, class Two>
Compiler OneOrTwo(One one, Two two)
{
    return [one = Unary<double>(one), two = Binary<double, double>(two)](const FuncCall& call,
                                                                         IResolver& resolver) {
        return call.args.size() < 2 ? one(call, resolver) : two(call, resolver);
    };
}

// ── Chance ──

double Random() // from 0 to below 1
{
    struct Generator {
        std::mt19937_64 next{std::random_device()()};
    };
    static RunState<Generator> generator;
    return double(generator->next() >> 11) * 0x1p-53;
}
double RandomBetween(double a, double b)
{
    const auto [low, high] = std::minmax({RoundEven(a), RoundEven(b)});
    return low + std::floor((high - low + 1) * Random());
}

// ── Operators ──

template <class One, class Two>
Compiler PrefixOrBinary(One one, Two two)
{
    return [one, two](const FuncCall& call, IResolver& resolver) {
        const auto a = Compile<double>(call, resolver, 0);
        if (call.args.size() == 1)
            return Result([one, a] { return one(a()); });
        const auto b = Compile<double>(call, resolver, 1);
        return Result([two, a, b] {
            const double first = a();
            return two(first, b());
        });
    };
}

int Compare(double a, double b) // what isn't a number lies below all others
{
    if (std::isnan(a) || std::isnan(b))
        return int(std::isnan(b)) - int(std::isnan(a));
    return a < b ? -1 : a > b;
}

// The first operand alone decides whether numbers or texts are compared.
template <class F>
Compiler Comparison(F holds)
{
    return [holds](const FuncCall& call, IResolver& resolver) {
        if (call.args.size() < 2)
            return call.Fails("comparison operator needs two arguments");
        const ValueBuilder left = call.args[0]->Compile(resolver);
        const ValueBuilder right = call.args[1]->Compile(resolver);
        const ComputedDouble right_number = right.ComputeDouble();
        if (left.ResolvesToDouble())
            return Result([holds, a = left.fn_double, b = right_number] {
                const double first = a();
                return holds(Compare(first, b()));
            });
        return Result([holds, a = left.fn_string, b = right_number, c = right.ComputeString()] {
            const std::u16string text = a();
            if (const Maybe number = regional::ReadNumber(text))
                return holds(Compare(*number, b()));
            return holds(text.compare(c()));
        });
    };
}

// ── Any number of arguments ──

template <class F>
Compiler OfAll(F f) // all are computed, in their order
{
    return [f](const FuncCall& call, IResolver& resolver) {
        std::vector<ComputedDouble> all;
        for (size_t i = 0; i < call.args.size(); ++i)
            all.push_back(Compile<double>(call, resolver, i));
        return Result([f, all] { return f(all); });
    };
}
using Numbers = std::vector<ComputedDouble>;

template <class F>
Compiler AtLeast(size_t count, const char* in_words, F f)
{
    return [count, in_words, compile = OfAll(f)](const FuncCall& call, IResolver& resolver) {
        if (call.args.size() < count)
            return call.Fails(NameOf(call) + ": function call needs at least " + in_words);
        return compile(call, resolver);
    };
}

double Nearest(const Numbers& all)
{
    const double target = all[0]();
    double nearest = all[1]();
    for (size_t i = 2; i < all.size(); ++i)
        if (const double next = all[i](); std::abs(next - target) < std::abs(nearest - target))
            nearest = next;
    return nearest;
}
template <class Better>
double Extreme(const Numbers& all, Better better)
{
    double best = all[0]();
    for (size_t i = 1; i < all.size(); ++i)
        if (const double next = all[i](); std::isnan(next) || better(next, best))
            best = next; // and nothing is better than what isn't a number
    return best;
}

ValueBuilder If(const FuncCall& call, IResolver& resolver)
{
    if (call.args.size() < 2)
        return call.Fails("if: function call needs at least two arguments");
    const auto condition = Compile<double>(call, resolver, 0);
    const ValueBuilder then = call.args[1]->Compile(resolver);
    const ValueBuilder otherwise =
        call.args.size() > 2 ? call.args[2]->Compile(resolver)
                             : ValueBuilder{ComputedDouble([] { return 0.0; }),
                                            ComputedString([] { return std::u16string(); })};
    auto choose = [&](auto yes, auto no) {
        return [condition, yes, no] { return condition() > 0 ? yes() : no(); };
    };
    return {ComputedDouble(choose(then.ComputeDouble(), otherwise.ComputeDouble())),
            ComputedString(choose(then.ComputeString(), otherwise.ComputeString()))};
}

ValueBuilder Choose(const FuncCall& call, IResolver& resolver)
{
    if (call.args.size() < 2)
        return call.Fails("choose: function call needs at least two arguments");
    const auto index = Compile<double>(call, resolver, 0);
    std::vector<ComputedDouble> numbers;
    std::vector<ComputedString> texts;
    for (size_t i = 1; i < call.args.size(); ++i) {
        const ValueBuilder value = call.args[i]->Compile(resolver);
        numbers.push_back(value.ComputeDouble());
        texts.push_back(value.ComputeString());
    }
    auto choose = [&](auto values) {
        return [index, values, errors = Errors(call)] {
            const int k = CastToInt(index());
            if (k < 1 || size_t(k) > values.size())
                throw errors(NumberText(k) + " is out of range");
            return values[size_t(k) - 1]();
        };
    };
    return {ComputedDouble(choose(numbers)), ComputedString(choose(texts))};
}

// ── What works while it is compiled ──

double ComputeNow(const FuncCall& call, IResolver& resolver, size_t index) // 0: there is none
{
    if (index >= call.args.size())
        return 0;
    try {
        const double value = Compile<double>(call, resolver, index)();
        return std::isfinite(float(value)) ? value : 0;
    } catch (const Parser::AnimationError&) {
        return 0;
    }
}

// The attribute that moves: a name, or a text that holds one.
std::optional<IResolver::Move> Target(const FuncCall& call, const IResolver& resolver)
{
    if (call.args.empty())
        return std::nullopt;
    IResolver::Move move;
    if (auto* name = dynamic_cast<const Parser::Name*>(call.args[0].get())) {
        move.component = name->component;
        move.name = name->name;
        return move;
    }
    auto* constant = dynamic_cast<const Parser::Constant*>(call.args[0].get());
    if (!constant || constant->dbl_value)
        return std::nullopt;
    auto trimmed = [](std::u16string_view text) {
        constexpr std::u16string_view BLANKS = u" \t\n\v\f\r\u00A0";
        const size_t begin = std::min(text.find_first_not_of(BLANKS), text.size());
        return std::u16string(text.substr(begin, text.find_last_not_of(BLANKS) + 1 - begin));
    };
    const std::u16string& quoted = constant->source_value;
    if (quoted.size() <= 2) {
        move.name = quoted;
        return move;
    }
    const std::u16string text = trimmed(std::u16string_view(quoted).substr(1, quoted.size() - 2));
    const auto component = Parser::FindNextName(0, Parser::Normalize(text), resolver.Names());
    if (component.start == text.npos) {
        move.name = text;
        return move;
    }
    move.component = text.substr(component.start, component.stop - component.start);
    move.name = trimmed(std::u16string_view(text).substr(text.find(u'!', component.stop) + 1));
    return move;
}

struct Manner {
    double seconds;
    bool custom = false; // its time and easing are arguments
};
Compiler Animate(Manner manner)
{
    return [manner](const FuncCall& call, IResolver& resolver) {
        auto move = Target(call, resolver);
        if (!move)
            return call.Fails("'ANIMATEXXX()' first argument must be an attribute name");
        move->speed = manner.custom ? ComputeNow(call, resolver, 1) : manner.seconds;
        move->ease_in = manner.custom ? ComputeNow(call, resolver, 2) : 0;
        move->ease_out = manner.custom ? ComputeNow(call, resolver, 3) : 100;
        for (size_t i = manner.custom ? 4 : 1; i < call.args.size(); ++i)
            move->sequence.push_back(Compile<double>(call, resolver, i)());
        resolver.Animate(std::move(*move));
        return ValueBuilder::ZeroValue();
    };
}

ValueBuilder Alert(const FuncCall& call, IResolver& resolver)
{
    if (call.args.empty())
        return call.Fails("alert: function call needs one argument");
    resolver.Alert(Compile<std::u16string>(call, resolver, 0));
    return ValueBuilder::ZeroValue();
}

ValueBuilder Global(const FuncCall& call, IResolver& resolver)
{
    if (call.args.empty())
        return call.Fails("global: function call needs at least one argument");
    std::u16string name;
    try {
        name = Compile<std::u16string>(call, resolver, 0)();
    } catch (const Parser::AnimationError&) { // then it is empty
    }
    auto global = resolver.FindGlobalAttribute(call.context, name);
    return global.found || call.args.size() < 2 ? global.value : call.args[1]->Compile(resolver);
}

ValueBuilder Statements(const FuncCall& call, IResolver& resolver)
{
    ValueBuilder last = ValueBuilder::ZeroValue();
    for (const auto& statement : call.args)
        last = statement->Compile(resolver); // each may move something
    return last;
}

Compiler Always(const ValueBuilder& value)
{
    return [value](const FuncCall&, IResolver&) { return value; };
}

// ── The table ──

Table MakeTable()
{
    auto number = [](auto f) { return Unary<double>(f); };
    auto of_degrees = [](double (*f)(double)) {
        return Unary<double>([f](double x) { return f(x * DEG2RAD); });
    };
    auto in_degrees = [](auto f) {
        return Unary<double>([f](double x) { return f(x) * RAD2DEG; });
    };
    auto positive = [](double (*f)(double)) {
        return Unary<double>([f](double x) { return x > 0 ? Maybe(f(x)) : Maybe(); });
    };
    Table table{
        {u"+", PrefixOrBinary([](double a) { return a; }, std::plus<double>())},
        {u"-", PrefixOrBinary(std::negate<double>(), std::minus<double>())},
        {u"*", PrefixOrBinary([](double a) { return a; }, std::multiplies<double>())},
        {u"/", PrefixOrBinary([](double a) { return 1 / a; }, std::divides<double>())},
        {u"=", Comparison([](int order) { return order == 0; })},
        {u"<", Comparison([](int order) { return order < 0; })},
        {u">", Comparison([](int order) { return order > 0; })},
        {u"<=", Comparison([](int order) { return order <= 0; })},
        {u">=", Comparison([](int order) { return order >= 0; })},
        {u"<>", Comparison([](int order) { return order != 0; })},
        {u";", Statements},

        {u"and", OfAll([](const Numbers& all) {
             return std::all_of(all.begin(), all.end(), [](auto& one) { return one() != 0; });
         })},
        {u"or", OfAll([](const Numbers& all) {
             return std::any_of(all.begin(), all.end(), [](auto& one) { return one() != 0; });
         })},
        {u"not", number([](double x) { return x == 0; })},
        {u"if", If},
        {u"choose", Choose},
        {u"nearest", AtLeast(2, "two arguments", Nearest)},
        {u"largest",
         AtLeast(1, "one argument",
                 [](const Numbers& all) { return Extreme(all, std::greater<double>()); })},
        {u"smallest",
         AtLeast(1, "one argument",
                 [](const Numbers& all) { return Extreme(all, std::less<double>()); })},

        {u"set", Animate({0})},
        {u"animate", Animate({0.5})},
        {u"animateslow", Animate({1})},
        {u"animatefast", Animate({0.25})},
        {u"animatecustom", Animate({0, true})},
        {u"alert", Alert},
        {u"global", Global},
        {u"redraw", Always(ValueBuilder::ZeroValue())},
        {u"false", Always(ValueBuilder::ZeroValue())},
        {u"true", Always(ValueBuilder::OneValue())},

        {u"pi", Always(ValueBuilder::FromDouble([] { return M_PI; }))},
        {u"rand", Always(ValueBuilder::FromDouble(Random))},
        {u"randbetween", Binary<double, double>(RandomBetween)},
        {u"abs", number([](double x) { return std::abs(x); })},
        {u"exp", number([](double x) { return std::exp(x); })},
        {u"int", number([](double x) { return std::floor(x); })},
        {u"ln", positive(std::log)},
        {u"log10", positive(std::log10)},
        {u"sqrt", number([](double x) { return x < 0 ? Maybe() : Maybe(std::sqrt(x)); })},
        {u"sin", of_degrees(std::sin)},
        {u"cos", of_degrees(std::cos)},
        {u"tan", of_degrees(std::tan)},
        {u"sinh", of_degrees(std::sinh)},
        {u"cosh", of_degrees(std::cosh)},
        {u"tanh", of_degrees(std::tanh)},
        {u"asin", in_degrees([](double x) { return std::asin(x); })},
        {u"acos", in_degrees([](double x) { return std::acos(x); })},
        {u"atan", in_degrees([](double x) { return std::atan(x); })},
        {u"asinh", in_degrees([](double x) { return std::asinh(x); })},
        {u"acosh", in_degrees([](double x) { return std::acosh(x); })},
        {u"atanh", in_degrees([](double x) { return std::atanh(x); })},
        {u"radians", number([](double x) { return x * DEG2RAD; })},
        {u"degrees", number([](double x) { return x * RAD2DEG; })},
        {u"sign", number(Sign)},
        {u"even", number([](double x) { return std::ceil(x * 0.5) * 2; })},
        {u"odd", number([](double x) { return std::ceil(x * 0.5 - 0.5) * 2 + 1; })},
        {u"iseven", number([](double x) { return std::fmod(std::abs(x), 2) < 1; })},
        {u"isodd", number([](double x) { return std::fmod(std::abs(x), 2) >= 1; })},
        {u"round", OneOrTwo(RoundEven, Round)},
        {u"floor", OneOrTwo([](double x) { return std::floor(x); }, Floor)},
        {u"ceiling", OneOrTwo([](double x) { return Ceiling(x, 1); }, Ceiling)},
    };
    table.insert(TextRows().begin(), TextRows().end());
    return table;
}

} // namespace

void formula_work::Begin()
{
    work->letters_left = MOST_LETTERS;
}
void formula_work::Spend(size_t letters)
{
    if (letters > work->letters_left)
        throw Parser::AnimationError(nullptr, "the texts are too long");
    work->letters_left -= letters;
}

// As a 32-bit number. What is too large becomes the nearest one, but infinity the lowest.
int formula_table::CastToInt(double d)
{
    return d == std::numeric_limits<double>::infinity() ? std::numeric_limits<int>::min()
                                                        : ToInt(d);
}

ValueBuilder Parser::FuncCall::Compile(IResolver& resolver) const
{
    static const Table table = MakeTable();
    const auto row = table.find(function);
    return row == table.end() ? Fails("unknown function '" + ToUtf8(function) + "'")
                              : row->second(*this, resolver);
}
