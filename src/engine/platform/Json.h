#pragma once
// Records to and from JSON, by their described fields, and plain values for callers that read
// objects of any form. What isn't JSON, nests deeper than 64 levels, or doesn't fit its field is a
// BadRecord. Any thread.
//
//   struct Place : Base { std::string title; std::vector<double> at; };
//   BOOST_DESCRIBE_STRUCT(Place, (Base), (title, at))

#include <array>
#include <concepts>
#include <cstdint>
#include <limits>
#include <map>
#include <optional>
#include <string>
#include <string_view>
#include <type_traits>
#include <utility>
#include <vector>

#include <boost/describe.hpp>
#include <boost/mp11.hpp>
#include <glm/fwd.hpp>

#include "engine/platform/ByteReader.h"

namespace engine {

// All described fields, base class first, in order of declaration. A field that would bear a word
// of C++ ends in an underscore, which JSON doesn't show. Unset texts and lists become "" and [].
template <class R>
std::string ToJson(const R& record);

// Fills an existing record: unknown keys are ignored, missing ones leave their field as it was. A
// null empties a text, a list or an optional, and leaves anything else as it was. After a BadRecord
// the record may be filled in part.
template <class R>
void FromJson(std::string_view text, R& record);

// One value of any form. The functions that take it apart throw BadRecord when it has another form.
class JsonValue {
public:
    enum class Kind { Null, Bool, Number, Text, List, Object };
    using Fields = std::vector<std::pair<std::string, JsonValue>>; // in the order of the text

    JsonValue() = default;
    JsonValue(std::nullptr_t) {}
    JsonValue(bool value) : kind(Kind::Bool), truth(value) {}
    template <class N>
        requires std::is_arithmetic_v<N>
    JsonValue(N value) : kind(Kind::Number), number(static_cast<double>(value))
    {
    }
    JsonValue(std::string value) : kind(Kind::Text), text(std::move(value)) {}
    JsonValue(std::string_view value) : JsonValue(std::string(value)) {}
    JsonValue(const char* value) : JsonValue(std::string(value)) {}
    JsonValue(std::vector<JsonValue> values) : kind(Kind::List), items(std::move(values)) {}
    JsonValue(Fields values) : kind(Kind::Object), fields(std::move(values)) {}

    Kind Is() const { return kind; }
    bool IsNull() const { return kind == Kind::Null; }
    bool Bool() const;
    double Number() const;
    int Int() const; // a whole number in range
    const std::string& Text() const;
    const std::vector<JsonValue>& List() const&;
    const Fields& Object() const&;
    void List() const&& = delete; // a loop over them would outlive the value
    void Object() const&& = delete;

    const JsonValue* Find(std::string_view key) const; // null when missing
    const JsonValue& At(std::string_view key) const;   // BadRecord when missing
    void Set(std::string key, JsonValue value);        // makes an object of a null

private:
    Kind kind = Kind::Null;
    bool truth = false;
    double number = 0;
    std::string text;
    std::vector<JsonValue> items;
    Fields fields;
};
JsonValue ParseJson(std::string_view text);

// ── The way there and back, without templates ──

class JsonWriter {
public:
    JsonWriter();
    ~JsonWriter();
    JsonWriter(const JsonWriter&) = delete;
    void Begin(char bracket); // '{' or '['
    void End(char bracket);
    void Key(std::string_view name);
    void Text(std::string_view value);
    void Number(double value);
    void Number(float value);
    void Numbers(const std::vector<double>& values); // long lists, in one go
    void Whole(int64_t value);
    void Whole(uint64_t value);
    void Bool(bool value);
    void Null();
    void Value(const JsonValue& value);
    std::string Take() const { return out; }

private:
    void Separate();
    std::string out;
    bool first = true; // the next value is the first behind a bracket or a key
};

class JsonReader {
public:
    explicit JsonReader(std::string_view text) : rest(text), all(text.size()) {}
    // '{', '[', '"', 'n', 't', 'f' or '0' for any number; BadRecord for anything else.
    char Next();
    void Begin(char bracket); // '{' or '['
    bool More(char end);      // is there another element before this bracket?
    std::string_view Key();   // behind More('}'); valid until the next call
    void Text(std::string& into);
    double Number();
    void Numbers(std::vector<double>& into);
    int64_t Whole(int64_t lowest, int64_t highest); // drops a fraction
    uint64_t Whole(uint64_t highest);
    bool Bool();
    bool TakeNull(); // false, and nothing read, when something else follows
    void Skip();
    JsonValue Value();
    void Finish(); // nothing but blanks may follow
    [[noreturn]] void Fail(const std::string& what) const;

private:
    void Blanks();
    std::string_view NumberToken();
    void Word(std::string_view word);
    std::string_view Quoted(std::string& buffer);

    std::string_view rest;
    size_t all;
    int depth = 0;
    bool first = false; // a bracket was just opened
    std::string key;
};

// ── Which type is written how ──

namespace json {

template <class T>
struct VectorLength : std::integral_constant<int, 0> {};
template <int N, class T, glm::qualifier Q>
struct VectorLength<glm::vec<N, T, Q>> : std::integral_constant<int, N> {};

// All declared first, since they call each other.
template <class T>
void Write(JsonWriter& out, const T& value);
template <class T>
void Write(JsonWriter& out, const std::vector<T>& list);
template <class T, size_t N>
void Write(JsonWriter& out, const std::array<T, N>& list);
template <class T>
void Write(JsonWriter& out, const std::map<std::string, T>& table);
template <class T>
void Write(JsonWriter& out, const std::optional<T>& value);
template <class T>
void Read(JsonReader& in, T& value);
template <class T>
void Read(JsonReader& in, std::vector<T>& list);
template <class T, size_t N>
void Read(JsonReader& in, std::array<T, N>& list);
template <class T>
void Read(JsonReader& in, std::map<std::string, T>& table);
template <class T>
void Read(JsonReader& in, std::optional<T>& value);

template <class T>
void Write(JsonWriter& out, const std::vector<T>& list)
{
    if constexpr (std::is_same_v<T, double>)
        return out.Numbers(list);
    out.Begin('[');
    for (const auto& item : list)
        Write(out, static_cast<const T&>(item));
    out.End(']');
}
template <class T, size_t N>
void Write(JsonWriter& out, const std::array<T, N>& list)
{
    out.Begin('[');
    for (const auto& item : list)
        Write(out, item);
    out.End(']');
}
template <class T>
void Write(JsonWriter& out, const std::map<std::string, T>& table)
{
    out.Begin('{');
    for (const auto& [key, item] : table) {
        out.Key(key);
        Write(out, item);
    }
    out.End('}');
}
template <class T>
constexpr bool IS_LIST = false;
template <class T>
constexpr bool IS_LIST<std::vector<T>> = true;
template <class T>
void Write(JsonWriter& out, const std::optional<T>& value)
{
    if (value)
        Write(out, *value);
    else if constexpr (std::is_same_v<T, std::string> || IS_LIST<T>)
        Write(out, T{});
    else
        out.Null();
}

template <class T>
void Read(JsonReader& in, std::vector<T>& list)
{
    list.clear();
    if (in.TakeNull())
        return;
    if constexpr (std::is_same_v<T, double>)
        return in.Numbers(list);
    in.Begin('[');
    while (in.More(']')) {
        T item{};
        Read(in, item);
        list.push_back(std::move(item));
    }
}
template <class T, size_t N>
void Read(JsonReader& in, std::array<T, N>& list)
{
    if (in.TakeNull())
        return;
    in.Begin('[');
    for (auto& item : list) {
        if (!in.More(']'))
            in.Fail("a list is too short");
        Read(in, item);
    }
    if (in.More(']'))
        in.Fail("a list is too long");
}
template <class T>
void Read(JsonReader& in, std::map<std::string, T>& table)
{
    table.clear();
    if (in.TakeNull())
        return;
    in.Begin('{');
    while (in.More('}')) {
        std::string key(in.Key());
        Read(in, table[key]);
    }
}
template <class T>
void Read(JsonReader& in, std::optional<T>& value)
{
    if (in.TakeNull())
        value.reset();
    else
        Read(in, value.emplace());
}

template <class R>
using FieldsOf = boost::describe::describe_members<R, boost::describe::mod_public |
                                                          boost::describe::mod_inherited>;

constexpr std::string_view FieldName(std::string_view name)
{
    return name.ends_with('_') ? name.substr(0, name.size() - 1) : name;
}

template <class R>
void WriteFields(JsonWriter& out, const R& record)
{
    out.Begin('{');
    boost::mp11::mp_for_each<FieldsOf<R>>([&](auto field) {
        out.Key(FieldName(field.name));
        Write(out, record.*field.pointer);
    });
    out.End('}');
}

template <class R>
void ReadFields(JsonReader& in, R& record)
{
    if (in.TakeNull())
        return;
    in.Begin('{');
    while (in.More('}')) {
        auto key = in.Key();
        bool known = false;
        boost::mp11::mp_for_each<FieldsOf<R>>([&](auto field) {
            if (!known && key == FieldName(field.name)) {
                known = true;
                Read(in, record.*field.pointer);
            }
        });
        if (!known)
            in.Skip();
    }
}

template <class T>
void Write(JsonWriter& out, const T& value)
{
    if constexpr (std::is_same_v<T, bool>)
        out.Bool(value);
    else if constexpr (std::is_enum_v<T>)
        Write(out, static_cast<std::underlying_type_t<T>>(value));
    else if constexpr (std::is_floating_point_v<T>)
        out.Number(value);
    else if constexpr (std::is_integral_v<T>)
        out.Whole(static_cast<std::conditional_t<std::is_signed_v<T>, int64_t, uint64_t>>(value));
    else if constexpr (std::is_same_v<T, JsonValue>)
        out.Value(value);
    else if constexpr (std::is_convertible_v<const T&, std::string_view>)
        out.Text(value);
    else if constexpr (VectorLength<T>::value > 0) {
        out.Begin('[');
        for (int i = 0; i < VectorLength<T>::value; ++i)
            Write(out, value[i]);
        out.End(']');
    } else {
        static_assert(boost::describe::has_describe_members<T>::value,
                      "describe the fields of this type: BOOST_DESCRIBE_STRUCT");
        WriteFields(out, value);
    }
}

template <class T>
void Read(JsonReader& in, T& value)
{
    if constexpr (std::is_same_v<T, std::string>) {
        value.clear();
        if (!in.TakeNull())
            in.Text(value);
    } else if constexpr (std::is_same_v<T, JsonValue>)
        value = in.Value();
    else if constexpr (std::is_enum_v<T>) {
        auto number = static_cast<std::underlying_type_t<T>>(value);
        Read(in, number);
        value = static_cast<T>(number);
    } else if constexpr (std::is_arithmetic_v<T>) {
        using Limits = std::numeric_limits<T>;
        if (in.TakeNull())
            return;
        if constexpr (std::is_same_v<T, bool>)
            value = in.Bool();
        else if constexpr (std::is_floating_point_v<T>) {
            value = static_cast<T>(in.Number());
            if (value > Limits::max() || value < Limits::lowest())
                in.Fail("a number doesn't fit");
        } else if constexpr (std::is_signed_v<T>)
            value = static_cast<T>(in.Whole(Limits::min(), Limits::max()));
        else
            value = static_cast<T>(in.Whole(Limits::max()));
    } else if constexpr (VectorLength<T>::value > 0) {
        if (in.TakeNull())
            return;
        in.Begin('[');
        for (int i = 0; i < VectorLength<T>::value; ++i) {
            if (!in.More(']'))
                in.Fail("a list is too short");
            Read(in, value[i]);
        }
        if (in.More(']'))
            in.Fail("a list is too long");
    } else {
        static_assert(boost::describe::has_describe_members<T>::value,
                      "describe the fields of this type: BOOST_DESCRIBE_STRUCT");
        ReadFields(in, value);
    }
}

} // namespace json

template <class R>
std::string ToJson(const R& record)
{
    JsonWriter out;
    json::Write(out, record);
    return out.Take();
}

template <class R>
void FromJson(std::string_view text, R& record)
{
    JsonReader in(text);
    json::Read(in, record);
    in.Finish();
}

} // namespace engine
