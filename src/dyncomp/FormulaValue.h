#pragma once
// The values of formulas: numbers and texts, each of which reads as the other whenever somebody
// needs that, as in the cells of a spreadsheet. Texts are UTF-16, in which formulas count letters.
//
// Pure values, but formulas run on the main thread alone.

#include <functional>
#include <memory>
#include <optional>
#include <string>
#include <string_view>

// What a cell holds.
class DoubleOrString {
public:
    DoubleOrString() = default;
    static DoubleOrString FromDouble(double d) { return {d, std::nullopt}; }
    static DoubleOrString FromString(std::u16string s) { return {0, std::move(s)}; }
    static DoubleOrString Parse(std::u16string text); // a number if all of it is one

    double AsDouble() const { return s ? ConvertStringToDouble(*s) : d; }
    std::u16string AsString() const { return s ? *s : ConvertDoubleToString(d); }
    size_t Letters() const { return s ? s->size() : 0; } // of a text

    // With "NaN", "Infinity" and "-Infinity", written so; 1e999 is infinite.
    static std::optional<double> TryParseDouble(std::u16string_view s);
    // The longest beginning that is a number, or 0.
    static double ConvertStringToDouble(std::u16string_view s);
    static std::u16string ConvertDoubleToString(double d);

private:
    DoubleOrString(double d, std::optional<std::u16string> s) : d(d), s(std::move(s)) {}
    double d = 0;
    std::optional<std::u16string> s; // there: the value is a text, even if an empty one
};

// A function without arguments. Copies share it: formulas hold those of their parts, and a deep one
// would otherwise be copied again at each level.
template <class T>
class Computed {
public:
    Computed() = default;
    template <class F>
        requires std::is_invocable_r_v<T, const F&>
    Computed(F run) : body(std::make_shared<Run<F>>(std::move(run)))
    {
    }
    explicit operator bool() const { return body != nullptr; }
    T operator()() const { return body->Call(); }

private:
    struct Body {
        virtual ~Body() = default;
        virtual T Call() const = 0;
    };
    template <class F>
    struct Run final : Body {
        explicit Run(F run) : run(std::move(run)) {}
        T Call() const override { return run(); }
        F run;
    };
    std::shared_ptr<const Body> body;
};
using ComputedDouble = Computed<double>;
using ComputedString = Computed<std::u16string>;

// A compiled expression. Numbers have the first function, texts the second, and what is neither by
// nature, such as a cell, has both. Each call computes it anew.
struct ValueBuilder {
    ComputedDouble fn_double;
    ComputedString fn_string;

    static ValueBuilder FromDouble(ComputedDouble d) { return {std::move(d), {}}; }
    static ValueBuilder FromString(ComputedString s) { return {{}, std::move(s)}; }
    static ValueBuilder FromDoubleOrString(Computed<DoubleOrString> f);
    static const ValueBuilder& ZeroValue();
    static const ValueBuilder& OneValue();

    ComputedDouble ComputeDouble() const;
    ComputedString ComputeString() const;
    void ComputeVoid() const; // for its errors
    bool ResolvesToDouble() const { return bool(fn_double); }
};
