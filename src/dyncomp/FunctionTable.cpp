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

// ── Work ──

constexpr size_t MOST_LETTERS = 16'000'000; // in one go
// At this price 16,000,000 letters pay for 500,000 arguments, if no text spends anything.
constexpr size_t ARGUMENT = 32; // letters that take as long as reading and compiling one
struct Work {
    size_t letters_left = MOST_LETTERS;
};
// The one budget that growing texts and the reading of arguments draw on together. It only shrinks
// until Begin fills it again.
RunState<Work> work;

// ── Rounding ──

Maybe Sign(double x)
{
    if (std::isnan(x))
        return std::nullopt;
    return x > 0 ? 1 : x < 0 ? -1 : 0;
}
// Works on the size of x and puts the sign back afterwards, so -2.5 with step 1 gives -3. The sign
// of the step is ignored, and a step of 0 counts as 1. NaN has no sign and ends as an "Argument
// out of domain" error.
Maybe Ceiling(double x, double step) // away from zero
{
    const Maybe sign = Sign(x);
    const double size = step == 0 ? 1 : std::abs(step);
    if (!sign)
        return std::nullopt;
    return size * std::ceil(std::abs(x) / size) * *sign;
}
// Unlike Ceiling, this keeps the sign of the step, which turns the direction round: 2.5 with step
// 1 gives 2, but with step -1 it is -1 * floor(-2.5) = 3.
double Floor(double x, double step)
{
    const double size = step == 0 ? 1 : step;
    return size * std::floor(x / size);
}
double Round(double x, double digits) // never to tens or hundreds
{
    // A fraction of a digit counts as a whole one: 3.14159 with 1.2 digits takes 2, so 314.159
    // becomes 314 and then 3.14.
    const double c = std::ceil(digits);
    // Written as a negation so that NaN digits end up here as well, with 0 and the negative ones.
    if (!(c > 0))
        return RoundEven(x);
    const double power = std::pow(10.0, c);
    return RoundEven(x * power) / power;
}
template <class One, class Two>
Function OneOrTwo(One one, Two two)
{
    // Chooses by the number of compiled arguments. With none the call goes to the unary form,
    // which answers with its own "needs one argument" error.
    return {2, [one = Unary<double>(one), two = Binary<double, double>(two)](
                   const FuncCall& call, const Arguments& args, IResolver& resolver) {
                return (args.size() < 2 ? one : two).make(call, args, resolver);
            }};
}

// ── Chance ──

double Random() // from 0 to below 1
{
    struct Generator {
        std::mt19937_64 next{std::random_device()()};
    };
    static RunState<Generator> generator;
    // The upper 53 of 64 bits fill the mantissa of a double exactly. The largest result is 1 -
    // 2^-53, so 1 itself never comes out, on which RandomBetween relies.
    return double(generator->next() >> 11) * 0x1p-53;
}
double RandomBetween(double a, double b)
{
    // The braces matter: with a list std::minmax returns copies, with two plain arguments it would
    // return references to temporaries that are gone by the next line. The ends may come in either
    // order.
    const auto [low, high] = std::minmax({RoundEven(a), RoundEven(b)});
    // Both ends can come out: for 1 and 3 the product lies from 0 to below 3, its floor is 0, 1 or
    // 2, and the result 1, 2 or 3.
    return low + std::floor((high - low + 1) * Random());
}

// ── Operators ──

template <class One, class Two>
Function PrefixOrBinary(One one, Two two)
{
    // Needs at least one operand, since at() throws std::out_of_range without it. With one operand
    // the prefix form applies, so "/" with 4 alone gives 0.25.
    return {2, [one, two](const FuncCall&, const Arguments& args, IResolver&) {
                const auto a = Argument<double>(args, 0);
                if (args.size() == 1)
                    return Result([one, a] { return one(a()); });
                return Result([two, a, b = Argument<double>(args, 1)] {
                    // Computed in a statement of its own because C++ leaves the order of function
                    // arguments open, and operands are to run from left to right.
                    const double first = a();
                    return two(first, b());
                });
            }};
}

int Compare(double a, double b) // what isn't a number lies below all others
{
    // Two NaN give 1 - 1 = 0 and are equal; NaN against 5 gives 0 - 1 = -1, and 5 against NaN
    // gives 1.
    if (std::isnan(a) || std::isnan(b))
        return int(std::isnan(b)) - int(std::isnan(a));
    return a < b ? -1 : a > b;
}

// The first operand alone decides whether numbers or texts are compared.
template <class F>
Function Comparison(F holds)
{
    // The predicate gets an order of which only the sign means anything, because comparing texts
    // may return other numbers than -1 and 1. So it has to compare with 0. Both operands must be
    // there.
    return {2, [holds](const FuncCall&, const Arguments& args, IResolver&) {
                const auto right = Argument<double>(args, 1);
                // Whatever has a number function goes this way, even if it has a text function
                // too, as a cell or the result of IF does.
                if (args[0].ResolvesToDouble())
                    return Result([holds, left = args[0].fn_double, right] {
                        const double first = left();
                        return holds(Compare(first, right()));
                    });
                return Result([holds, left = args[0].fn_string, right,
                               right_text = Argument<std::u16string>(args, 1)] {
                    const std::u16string text = left();
                    // A text that reads as a number is compared as one: "10" is then greater than
                    // 9, although as a text it would come before "9". Only one of the two readings
                    // of the right operand is run.
                    if (const Maybe number = regional::ReadNumber(text))
                        return holds(Compare(*number, right()));
                    // Compares code units, so upper and lower case differ.
                    return holds(text.compare(right_text()));
                });
            }};
}

// ── Any number of arguments ──

using Numbers = std::vector<ComputedDouble>;

// Hands f the functions and not their values, so f decides which of them run. The minimum is
// checked while compiling; an f that reads all[0] or all[1] without looking relies on it.
template <class F>
Function OfAll(F f, size_t at_least = 0, const char* in_words = "") // all are computed, in order
{
    return {ALL, [f, at_least, in_words](const FuncCall& call, const Arguments& args, IResolver&) {
                if (args.size() < at_least)
                    return Needs(call, in_words);
                Numbers all;
                for (size_t i = 0; i < args.size(); ++i)
                    all.push_back(Argument<double>(args, i));
                return Result([f, all] { return f(all); });
            }};
}

// The first argument is the target, the others are candidates. On equal distance the earlier one
// stays: for 5 with 3 and 7 the result is 3. A NaN among the later candidates is never nearer; as
// the first candidate it stays, as no distance is less than NaN.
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

// Only the chosen branch is computed, so an error in the other one doesn't show. Both branches
// have been compiled by then, though, and an ANIMATE in either has already reached the resolver.
ValueBuilder If(const FuncCall& call, const Arguments& args, IResolver&)
{
    if (args.size() < 2)
        return Needs(call, "at least two arguments");
    auto choose = [condition = Argument<double>(args, 0)](auto yes, auto no) {
        // Only numbers above 0 choose the first branch: -1 and NaN choose the second, whereas AND
        // and OR take them for true.
        return [condition, yes, no] { return condition() > 0 ? yes() : no(); };
    };
    // The result can be read as a number or a text, and each reading computes the condition anew.
    // Without a third argument it is 0 or the empty text.
    return {ComputedDouble(choose(Argument<double>(args, 1), ArgumentOr<double>(args, 2, 0))),
            ComputedString(choose(Argument<std::u16string>(args, 1),
                                  ArgumentOr<std::u16string>(args, 2, {})))};
}

template <class T>
Computed<T> Chosen(const FuncCall& call, const Arguments& args)
{
    std::vector<Computed<T>> values;
    for (size_t i = 1; i < args.size(); ++i)
        values.push_back(Argument<T>(args, i));
    // Counts from 1 among the values after the index: for CHOOSE(2, a, b) it is values[1], which
    // is b. The other values are not computed.
    return [index = Argument<double>(args, 0), values, errors = Errors(call)] {
        const int k = CastToInt(index());
        // The test for less than 1 has to come first, because a negative k would become a huge
        // size_t. An infinite index is caught here too, as CastToInt makes it the lowest int.
        if (k < 1 || size_t(k) > values.size())
            throw errors(NumberText(k) + " is out of range");
        return values[size_t(k) - 1]();
    };
}
ValueBuilder Choose(const FuncCall& call, const Arguments& args, IResolver&)
{
    if (args.size() < 2)
        return Needs(call, "at least two arguments");
    return {Chosen<double>(call, args), Chosen<std::u16string>(call, args)};
}

// ── What works while it is compiled ──

[[gnu::noinline]] double ComputeNow(const FuncCall& call, IResolver& resolver, size_t index)
{
    // Compiles and runs the argument at once, so the value is that of the moment of compiling and
    // doesn't follow its cells later.
    return call.args.at(index)->Compile(resolver).ComputeDouble()();
}
double ComputeNowOr0(const FuncCall& call, IResolver& resolver, size_t index)
{
    if (index >= call.args.size())
        return 0;
    try {
        const double value = ComputeNow(call, resolver, index);
        // Tested as a float, but returned as the full double: 1e39 is finite as a double yet too
        // large for a float, and gives 0.
        return std::isfinite(float(value)) ? value : 0;
    } catch (const Parser::AnimationError&) {
        return 0;
    }
}

// The attribute that moves: a name, or a text that holds one. None: it is something else.
std::unique_ptr<IResolver::Move> Target(const FuncCall& call, const IResolver& resolver)
{
    if (call.args.empty())
        return nullptr;
    auto move = std::make_unique<IResolver::Move>();
    if (auto* name = dynamic_cast<const Parser::Name*>(call.args[0].get())) {
        move->component = name->component;
        move->name = name->name;
        return move;
    }
    auto* constant = dynamic_cast<const Parser::Constant*>(call.args[0].get());
    // A constant with a number value can't name an attribute; only a text goes on.
    if (!constant || constant->dbl_value)
        return nullptr;
    auto trimmed = [](std::u16string_view text) {
        constexpr std::u16string_view BLANKS = u" \t\n\v\f\r\u00A0";
        // For a text of blanks alone, begin becomes the size, which substr still accepts, and npos
        // + 1 wraps to 0. The length then wraps to a huge number that substr cuts down to nothing.
        const size_t begin = std::min(text.find_first_not_of(BLANKS), text.size());
        return std::u16string(text.substr(begin, text.find_last_not_of(BLANKS) + 1 - begin));
    };
    const std::u16string_view quoted = constant->source_value;
    const std::u16string text =
        quoted.size() > 2 ? trimmed(quoted.substr(1, quoted.size() - 2)) : std::u16string(quoted);
    // The positions are found in the normalized text but used on the original one, so Normalize
    // has to keep every letter in its place.
    const auto component = Parser::FindNextName(0, Parser::Normalize(text), resolver.Names());
    if (component.start == text.npos) {
        move->name = text;
        return move;
    }
    move->component = text.substr(component.start, component.stop - component.start);
    // With a component from 0 to 3, "Box! X" gives the component "Box" and the name "X".
    move->name = trimmed(std::u16string_view(text).substr(text.find(u'!', component.stop) + 1));
    return move;
}

struct Manner {
    double seconds;
    bool custom = false; // its time and easing are arguments
};
// Takes 0 compiled arguments because the first one is needed as a name and not as its value; the
// others are compiled here from call.args. ANIMATE(X, 1, 2) gives 0.5 seconds, easing 0 and 100,
// and the sequence 1, 2. ANIMATECUSTOM(X, 2, 50, 50, 1) reads time and easing first, so its
// sequence is just 1.
Function Animate(Manner manner)
{
    return {0, [manner](const FuncCall& call, const Arguments&, IResolver& resolver) {
                const auto move = Target(call, resolver);
                if (!move)
                    return call.Fails("'ANIMATEXXX()' first argument must be an attribute name");
                move->speed = manner.custom ? ComputeNowOr0(call, resolver, 1) : manner.seconds;
                move->ease_in = manner.custom ? ComputeNowOr0(call, resolver, 2) : 0;
                move->ease_out = manner.custom ? ComputeNowOr0(call, resolver, 3) : 100;
                // Unlike time and easing, an error in a value of the sequence isn't turned into 0.
                // It leaves this function before the resolver hears of the move.
                for (size_t i = manner.custom ? 4 : 1; i < call.args.size(); ++i)
                    move->sequence.push_back(ComputeNow(call, resolver, i));
                resolver.Animate(std::move(*move));
                return ValueBuilder::ZeroValue();
            }};
}

ValueBuilder Alert(const FuncCall& call, const Arguments& args, IResolver& resolver)
{
    if (args.empty())
        return Needs(call, "one argument");
    // Hands over the function, not its text, so the message is not computed here.
    resolver.Alert(Argument<std::u16string>(args, 0));
    return ValueBuilder::ZeroValue();
}

ValueBuilder Global(const FuncCall& call, const Arguments& args, IResolver& resolver)
{
    if (args.empty())
        return Needs(call, "at least one argument");
    std::u16string name;
    try {
        // The name has to be known now, since the lookup happens while compiling.
        name = Argument<std::u16string>(args, 0)();
    } catch (const Parser::AnimationError&) { // then it is empty
    }
    auto global = resolver.FindGlobalAttribute(call.context, name);
    // The row takes one argument, so the second, the fallback, is compiled only if the attribute
    // isn't found. Without a fallback the resolver's own value for that case is used.
    return global.found || call.args.size() < 2 ? global.value : call.args[1]->Compile(resolver);
}

// Each statement may have moved something. The last one is the value.
ValueBuilder Statements(const FuncCall&, const Arguments& args, IResolver&)
{
    // The values of the earlier statements are dropped without being computed; what they move was
    // passed on when they were compiled.
    return args.empty() ? ValueBuilder::ZeroValue() : args.back();
}

// Arguments given to such a function are neither compiled nor reported.
Function Always(const ValueBuilder& value)
{
    return {0, [value](const FuncCall&, const Arguments&, IResolver&) { return value; }};
}

// ── The table ──

Table MakeTable()
{
    auto number = [](auto f) { return Unary<double>(f); };
    // The parameter is a plain function pointer so that it picks the double overload of std::sin
    // and its like. The hyperbolic functions convert from degrees as well.
    auto of_degrees = [](double (*f)(double)) {
        return Unary<double>([f](double x) { return f(x * DEG2RAD); });
    };
    auto in_degrees = [](auto f) {
        return Unary<double>([f](double x) { return f(x) * RAD2DEG; });
    };
    // 0 and NaN fail the test too and are out of domain.
    auto positive = [](double (*f)(double)) {
        return Unary<double>([f](double x) { return x > 0 ? Maybe(f(x)) : Maybe(); });
    };
    // Names are in lower case, and the lookup compares them exactly. EVEN and ODD always go
    // upwards, unlike CEILING: EVEN turns -3 into -2, and ODD turns -2 into -1.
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
        {u";", {ALL, Statements}},

        {u"and", OfAll([](const Numbers& all) {
             // Stops at the first 0, so later arguments may not run. Without arguments the result
             // is 1.
             return std::all_of(all.begin(), all.end(), [](auto& one) { return one() != 0; });
         })},
        {u"or", OfAll([](const Numbers& all) {
             // Stops at the first argument other than 0; without arguments the result is 0.
             return std::any_of(all.begin(), all.end(), [](auto& one) { return one() != 0; });
         })},
        {u"not", number([](double x) { return x == 0; })},
        {u"if", {3, If}},
        {u"choose", {ALL, Choose}},
        {u"nearest", OfAll(Nearest, 2, "at least two arguments")},
        {u"largest", OfAll([](const Numbers& all) { return Extreme(all, std::greater<double>()); },
                           1, "at least one argument")},
        {u"smallest", OfAll([](const Numbers& all) { return Extreme(all, std::less<double>()); }, 1,
                            "at least one argument")},

        {u"set", Animate({0})},
        {u"animate", Animate({0.5})},
        {u"animateslow", Animate({1})},
        {u"animatefast", Animate({0.25})},
        {u"animatecustom", Animate({0, true})},
        {u"alert", {1, Alert}},
        {u"global", {1, Global}},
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
    // insert keeps a row that is already there, so for a name in both tables the one above wins.
    table.insert(TextRows().begin(), TextRows().end());
    return table;
}

} // namespace

void formula_work::Begin()
{
    work->letters_left = MOST_LETTERS;
}
bool formula_work::TrySpend(size_t letters)
{
    // Compared before subtracting, as the unsigned rest would wrap around. A refusal costs
    // nothing, so a smaller request may still succeed afterwards.
    if (letters > work->letters_left)
        return false;
    work->letters_left -= letters;
    return true;
}
void formula_work::Spend(size_t letters)
{
    if (!TrySpend(letters))
        throw Parser::AnimationError({}, "the texts are too long");
}
void formula_work::SpendOnArgument()
{
    if (!TrySpend(ARGUMENT))
        throw Parser::AnimationError({}, "the formulas are too long");
}

// As a 32-bit number. What is too large becomes the nearest one, but infinity the lowest.
int formula_table::CastToInt(double d)
{
    return d == std::numeric_limits<double>::infinity() ? std::numeric_limits<int>::min()
                                                        : ToInt(d);
}

ValueBuilder Parser::FuncCall::Compile(IResolver& resolver) const
{
    // Built on the first call and kept from then on; the keys are views, so their texts have to
    // live as long.
    static const Table table = MakeTable();
    const auto row = table.find(function);
    if (row == table.end())
        return FailsAsUnknown();
    Arguments compiled;
    // Goes down into nested calls, from left to right. There may be fewer arguments than the
    // function takes, so each make has to check what it needs; surplus ones are skipped, as the 2
    // in ABS(1, 2).
    for (size_t i = 0; i < args.size() && i < row->second.takes; ++i)
        compiled.push_back(args[i]->Compile(resolver));
    return row->second.make(*this, compiled, resolver);
}
// Out of line, so that the strings of the message take no room in the stack frame of Compile,
// which is repeated for each nested call.
[[gnu::noinline]] ValueBuilder Parser::FuncCall::FailsAsUnknown() const
{
    return Fails("unknown function '" + ToUtf8(function) + "'");
}
