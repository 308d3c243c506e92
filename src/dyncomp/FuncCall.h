#pragma once
// How a row of the function table is written: a function on numbers and texts, wrapped into what
// compiles a call of it. The wrapper compiles the arguments that the function takes, in order, and
// computes them anew each time.
//
//     {u"abs", Unary<double>([](double x) { return std::abs(x); })}
//
// A function that answers none has been asked beyond its domain.

#include <type_traits>
#include <unordered_map>

#include "dyncomp/Parser.h"
#include "engine/platform/Text.h"

namespace formula_table {

using FuncCall = Parser::FuncCall;
using IResolver = Parser::IResolver;
using Compiler = std::function<ValueBuilder(const FuncCall& call, IResolver& resolver)>;
using Table = std::unordered_map<std::u16string_view, Compiler>;

const Table& TextRows();

inline std::string NameOf(const FuncCall& call)
{
    return engine::ToUtf8(call.function);
}
// Makes the errors of one call, once it is computed.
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

// ── Arguments ──

template <class T>
Computed<T> Compile(const FuncCall& call, IResolver& resolver, size_t index)
{
    const ValueBuilder value = call.args.at(index)->Compile(resolver);
    if constexpr (std::is_same_v<T, double>)
        return value.ComputeDouble();
    else
        return value.ComputeString();
}
template <class T>
Computed<T> CompileOr(const FuncCall& call, IResolver& resolver, size_t index, T otherwise)
{
    if (index < call.args.size())
        return Compile<T>(call, resolver, index);
    return [otherwise] { return otherwise; };
}
int CastToInt(double d); // as formulas cut numbers off

// ── Results ──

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
Compiler Unary(F f)
{
    return [f](const FuncCall& call, IResolver& resolver) {
        if (call.args.empty())
            return call.Fails(NameOf(call) + ": function call needs one argument");
        return Result([f, a = Compile<A>(call, resolver, 0), errors = Errors(call)] {
            return InDomain(f(a()), errors);
        });
    };
}
template <class A, class B, class F>
Compiler Binary(F f)
{
    return [f](const FuncCall& call, IResolver& resolver) {
        if (call.args.size() < 2)
            return call.Fails(NameOf(call) + ": function call needs two arguments");
        const auto first = Compile<A>(call, resolver, 0);
        const auto second = Compile<B>(call, resolver, 1);
        return Result([f, first, second, errors = Errors(call)] {
            const A a = first();
            const B b = second();
            return InDomain(f(a, b), errors);
        });
    };
}

} // namespace formula_table
