#pragma once
// How a row of the function table is written: how many arguments the function takes, and what makes
// it from them once they are compiled. It computes them anew each time, in their order.
//
//     {u"abs", Unary<double>([](double x) { return std::abs(x); })}
//
// A function that answers none has been asked beyond its domain.
//
// Formulas may be 2,000 calls deep, and compiling goes down call by call. So the arguments are
// compiled where the stack holds little else (Parser::FuncCall::Compile).

#include <type_traits>
#include <unordered_map>

#include "dyncomp/Parser.h"
#include "engine/platform/Text.h"

namespace formula_table {

using FuncCall = Parser::FuncCall;
using IResolver = Parser::IResolver;
using Arguments = std::vector<ValueBuilder>; // up to as many as the function takes

struct Function {
    size_t takes; // further arguments aren't even compiled
    std::function<ValueBuilder(const FuncCall& call, const Arguments& args, IResolver& resolver)>
        make;
};
constexpr size_t ALL = std::numeric_limits<size_t>::max();
using Table = std::unordered_map<std::u16string_view, Function>;

const Table& TextRows();
int CastToInt(double d); // as formulas cut numbers off

// ── Errors ──

// Makes those of one call, once it is computed.
class Errors {
public:
    explicit Errors(const FuncCall& call) : context(call.context), function(call.function) {}
    Parser::AnimationError operator()(const std::string& msg) const
    {
        return {context, engine::ToUtf8(function) + ": " + msg};
    }

private:
    Parser::Context context;
    std::u16string function;
};
inline ValueBuilder Needs(const FuncCall& call, const char* arguments)
{
    return Errors(call)(std::string("function call needs ") + arguments).Lazy();
}

// ── Arguments and results ──

template <class T>
Computed<T> Argument(const Arguments& args, size_t index)
{
    if constexpr (std::is_same_v<T, double>)
        return args.at(index).ComputeDouble();
    else
        return args.at(index).ComputeString();
}
template <class T>
Computed<T> ArgumentOr(const Arguments& args, size_t index, T otherwise)
{
    if (index < args.size())
        return Argument<T>(args, index);
    return [otherwise] { return otherwise; };
}

// A number or a text, by what the function gives; bool is 1 or 0.
template <class F>
ValueBuilder Result(F compute)
{
    if constexpr (std::is_convertible_v<std::invoke_result_t<F>, double>)
        return ValueBuilder::FromDouble([compute] { return double(compute()); });
    else
        return ValueBuilder::FromString(ComputedString(compute));
}
template <class T>
T InDomain(std::optional<T> result, const Errors& errors)
{
    if (!result)
        throw errors("Argument out of domain");
    return *std::move(result);
}
template <class T>
T InDomain(T result, const Errors&)
{
    return result;
}

template <class A, class F>
Function Unary(F f)
{
    return {1, [f](const FuncCall& call, const Arguments& args, IResolver&) {
                if (args.empty())
                    return Needs(call, "one argument");
                return Result([f, a = Argument<A>(args, 0), errors = Errors(call)] {
                    return InDomain(f(a()), errors);
                });
            }};
}
template <class A, class B, class F>
Function Binary(F f)
{
    return {2, [f](const FuncCall& call, const Arguments& args, IResolver&) {
                if (args.size() < 2)
                    return Needs(call, "two arguments");
                return Result([f, first = Argument<A>(args, 0), second = Argument<B>(args, 1),
                               errors = Errors(call)] {
                    const A a = first();
                    const B b = second();
                    return InDomain(f(a, b), errors);
                });
            }};
}

} // namespace formula_table
