/*
 * Reads JSON from a text, writes it into a string, and holds it as a JsonValue where a tree is
 * wanted. JsonReader cuts tokens from the front of `rest`: Begin opens a list or an object, More
 * goes before each element and also takes the closing bracket, and Key goes before each value of
 * an object. Finish then makes sure that nothing follows. JsonWriter mirrors this with Begin, Key
 * and End. In both, `first` tells whether a comma is due. ParseJson and JsonWriter::Value are
 * built on these same calls.
 */
#include "engine/platform/Json.h"

#include <charconv>
#include <cmath>

#include <fast_float/fast_float.h>

#include "engine/platform/Numbers.h"
#include "engine/platform/Text.h"

namespace engine {

namespace {

// Bounds the recursion of Value and Skip, so that a text of many brackets can't use up the stack.
// The 65th open bracket fails.
constexpr int DEEPEST = 64;

bool IsPlain(char letter) // stands in quotes as it is
{
    return static_cast<uint8_t>(letter) >= 0x20 && static_cast<uint8_t>(letter) < 0x80 &&
           letter != '"' && letter != '\\';
}

bool IsDigit(char letter)
{
    return letter >= '0' && letter <= '9';
}

const char* NameOf(JsonValue::Kind kind)
{
    // Indexed by the enum's value, so the order has to follow that of Kind.
    constexpr const char* NAMES[]{"null",   "true or false", "a number",
                                  "a text", "a list",        "an object"};
    return NAMES[static_cast<int>(kind)];
}

void Expect(JsonValue::Kind found, JsonValue::Kind wanted)
{
    if (found != wanted)
        throw BadRecord(std::string("JSON has ") + NameOf(found) + " where " + NameOf(wanted) +
                        " is expected");
}

} // namespace

bool JsonValue::Bool() const
{
    Expect(kind, Kind::Bool);
    return truth;
}

double JsonValue::Number() const
{
    Expect(kind, Kind::Number);
    return number;
}

int JsonValue::Int() const
{
    int whole = CheckedInt(Number());
    // 3.0 passes as 3. No int equals 2.5, whichever way it was rounded, so a fraction throws.
    if (whole != number)
        throw BadRecord("JSON has " + JsonNumber(number) + " where a whole number is expected");
    return whole;
}

const std::string& JsonValue::Text() const
{
    Expect(kind, Kind::Text);
    return text;
}

const std::vector<JsonValue>& JsonValue::List() const&
{
    Expect(kind, Kind::List);
    return items;
}

const JsonValue::Fields& JsonValue::Object() const&
{
    Expect(kind, Kind::Object);
    return fields;
}

const JsonValue* JsonValue::Find(std::string_view key) const
{
    // Throws for anything but an object; null comes back only when an object lacks the key.
    const auto& all = Object();
    // The last one counts when a key comes twice, as in records.
    for (auto field = all.rbegin(); field != all.rend(); ++field)
        if (field->first == key)
            return &field->second;
    return nullptr;
}

const JsonValue& JsonValue::At(std::string_view key) const
{
    if (auto value = Find(key))
        return *value;
    throw BadRecord("JSON lacks \"" + std::string(key) + "\"");
}

void JsonValue::Set(std::string key, JsonValue value)
{
    // A fresh value turns into an object with its first key. Any other kind makes Find throw.
    if (kind == Kind::Null)
        kind = Kind::Object;
    // The cast is allowed because Set isn't const, so neither is the field. With a key that comes
    // twice, the last one is replaced, which is the one Find returns.
    if (auto old = Find(key))
        *const_cast<JsonValue*>(old) = std::move(value);
    else
        fields.emplace_back(std::move(key), std::move(value));
}

JsonValue ParseJson(std::string_view text)
{
    JsonReader in(text);
    // Value takes just one value and stops behind it, so without Finish "1 2" would pass as 1.
    auto value = in.Value();
    in.Finish();
    return value;
}

// ── Writing ──

namespace {

// Growing a text anew for each record would cost more than writing the numbers.
thread_local std::string spare;
// A larger buffer is freed with its writer, so one huge text doesn't occupy memory for as long as
// the thread lives.
constexpr size_t LARGEST_SPARE = 1 << 20;

} // namespace

JsonWriter::JsonWriter() : out(std::move(spare))
{
    // The spare still holds the last text. clear() drops it and in practice keeps the room, which
    // is the point of the exchange.
    out.clear();
}

JsonWriter::~JsonWriter()
{
    // Of two writers alive at once, the second began without a spare; the larger buffer of the two
    // is kept.
    if (out.capacity() > spare.capacity() && out.capacity() <= LARGEST_SPARE)
        spare = std::move(out);
}

// Called before each value and key. In "[1,2]", Begin sets `first`, so the 1 gets no comma but
// clears it, and the 2 gets one.
void JsonWriter::Separate()
{
    if (!first)
        out += ',';
    first = false;
}

void JsonWriter::Begin(char bracket)
{
    Separate();
    out += bracket;
    first = true;
}

void JsonWriter::End(char bracket)
{
    out += bracket;
    // The closed list or object was itself an element, so whatever comes next needs a comma.
    first = false;
}

void JsonWriter::Key(std::string_view name)
{
    // Text puts the comma before the name. Setting `first` afterwards keeps the value from getting
    // one behind the colon.
    Text(name);
    out += ':';
    first = true;
}

// Copies runs of plain letters in one piece and stops only for those that need an escape or a
// check.
void JsonWriter::Text(std::string_view value)
{
    Separate();
    out += '"';
    std::string repaired;
    for (size_t at = 0; at < value.size();) {
        auto start = at;
        while (at < value.size() && IsPlain(value[at]))
            ++at;
        out += value.substr(start, at - start);
        if (at == value.size())
            break;
        auto letter = static_cast<uint8_t>(value[at]);
        if (letter >= 0x80) {
            // The whole run is converted at once, since cutting it could split a letter of several
            // bytes.
            start = at;
            while (at < value.size() && static_cast<uint8_t>(value[at]) >= 0x80)
                ++at;
            out += ToUtf8(ToUtf16(value.substr(start, at - start))); // never anything but UTF-8
            continue;
        }
        ++at;
        switch (letter) {
        case '"':
            out += "\\\"";
            break;
        case '\\':
            out += "\\\\";
            break;
        case '\n':
            out += "\\n";
            break;
        case '\r':
            out += "\\r";
            break;
        case '\t':
            out += "\\t";
            break;
        default:
            constexpr char HEX[] = "0123456789abcdef";
            out += "\\u00";
            out += HEX[letter >> 4];
            out += HEX[letter & 15];
        }
    }
    out += '"';
}

void JsonWriter::Number(double value)
{
    Separate();
    AppendJsonNumber(out, value);
}

void JsonWriter::Number(float value)
{
    Separate();
    AppendJsonNumber(out, value);
}

void JsonWriter::Numbers(const std::vector<double>& values)
{
    Begin('[');
    for (double value : values)
        Number(value);
    End(']');
}

void JsonWriter::Whole(int64_t value)
{
    Separate();
    // Written without a detour by double, which would lose digits beyond 2^53: 9007199254740993
    // stays as it is.
    out += std::to_string(value);
}

void JsonWriter::Whole(uint64_t value)
{
    Separate();
    out += std::to_string(value);
}

void JsonWriter::Bool(bool value)
{
    Separate();
    out += value ? "true" : "false";
}

void JsonWriter::Null()
{
    Separate();
    out += "null";
}

// Recurses as deep as the value nests. A tree from ParseJson has at most DEEPEST levels; one built
// by hand has no such bound here.
void JsonWriter::Value(const JsonValue& value)
{
    switch (value.Is()) {
    case JsonValue::Kind::Null:
        return Null();
    case JsonValue::Kind::Bool:
        return Bool(value.Bool());
    case JsonValue::Kind::Number:
        return Number(value.Number());
    case JsonValue::Kind::Text:
        return Text(value.Text());
    case JsonValue::Kind::List:
        Begin('[');
        for (const auto& item : value.List())
            Value(item);
        return End(']');
    case JsonValue::Kind::Object:
        Begin('{');
        // Fields go out in their stored order, and a key that was read twice is written twice.
        for (const auto& [key, item] : value.Object()) {
            Key(key);
            Value(item);
        }
        return End('}');
    }
}

// ── Reading ──

void JsonReader::Fail(const std::string& what) const
{
    // What has been taken off the front is the position: with 20 bytes in all and 5 left, the
    // message names byte 15.
    throw BadRecord("bad JSON at byte " + std::to_string(all - rest.size()) + ": " + what);
}

void JsonReader::Blanks()
{
    size_t count = 0;
    // Exactly the four blanks that JSON knows; isspace would let others through.
    while (count < rest.size() && (rest[count] == ' ' || rest[count] == '\n' ||
                                   rest[count] == '\r' || rest[count] == '\t'))
        ++count;
    rest.remove_prefix(count);
}

// Looks at the start of the next value without taking it; only blanks are consumed. A digit or a
// minus is reported as '0', so the result is one of seven letters, and what the `default` cases of
// Skip and Value get is 't' or 'f'.
char JsonReader::Next()
{
    Blanks();
    if (rest.empty())
        Fail("it ends too early");
    char letter = rest.front();
    if (IsDigit(letter) || letter == '-')
        return '0';
    if (std::string_view("{[\"ntf").find(letter) == std::string_view::npos)
        Fail("a value is missing");
    return letter;
}

void JsonReader::Begin(char bracket)
{
    if (Next() != bracket)
        Fail(bracket == '{' ? "an object is expected" : "a list is expected");
    // Raised here and lowered by More at the closing bracket, so a caller that leaves a list early
    // throws the depth off.
    if (++depth > DEEPEST)
        Fail("it nests too deep");
    rest.remove_prefix(1);
    first = true;
}

// Trace for "[1,2]" after Begin: the first call finds the 1 and takes nothing, the second takes
// the comma, the third takes the bracket and returns false. In "[1,]" the second call still
// returns true, and Next then fails at the bracket.
bool JsonReader::More(char end)
{
    Blanks();
    if (rest.empty())
        Fail("it ends too early");
    if (rest.front() == end) {
        rest.remove_prefix(1);
        --depth;
        // Back in the outer list, the one just closed counts as an element, so a comma has to come
        // before the next.
        first = false;
        return false;
    }
    if (!std::exchange(first, false)) {
        if (rest.front() != ',')
            Fail("a comma is missing");
        rest.remove_prefix(1);
    }
    return true;
}

// The view points into the text or, if something was decoded, into the member `key`. A later Key
// may overwrite that, so copy the name before reading a value that could hold objects.
std::string_view JsonReader::Key()
{
    if (Next() != '"')
        Fail("a key is missing");
    auto name = Quoted(key);
    Blanks();
    if (!rest.starts_with(':'))
        Fail("a colon is missing");
    rest.remove_prefix(1);
    return name;
}

void JsonReader::Text(std::string& into)
{
    if (Next() != '"')
        Fail("a text is expected");
    // A separate buffer, so that the view isn't part of the string it is assigned to.
    std::string buffer;
    into = Quoted(buffer);
}

// The text between the quotes: where nothing had to be decoded, the very bytes, else the buffer.
std::string_view JsonReader::Quoted(std::string& buffer)
{
    // The callers have made sure with Next that a quote stands here.
    rest.remove_prefix(1);
    size_t plain = 0;
    while (plain < rest.size() && IsPlain(rest[plain]))
        ++plain;
    // The usual case, plain ASCII without escapes, ends here without a copy.
    if (plain < rest.size() && rest[plain] == '"') {
        auto text = rest.substr(0, plain);
        rest.remove_prefix(plain + 1);
        return text;
    }

    buffer.clear();
    std::u16string units; // of escapes that follow each other: two may make one letter
    auto flush = [&] {
        buffer += ToUtf8(units);
        units.clear();
    };
    for (;;) {
        if (rest.empty())
            Fail("a text has no end");
        char letter = rest.front();
        if (static_cast<uint8_t>(letter) < 0x20)
            Fail("a control character stands in a text");
        if (letter != '\\') {
            flush();
            if (letter == '"')
                break;
            // The checks above leave only a plain or a foreign letter, so the run has at least one
            // byte and the loop moves on.
            size_t count = 0;
            bool foreign = static_cast<uint8_t>(letter) >= 0x80;
            while (count < rest.size() &&
                   (foreign ? static_cast<uint8_t>(rest[count]) >= 0x80 : IsPlain(rest[count])))
                ++count;
            auto run = rest.substr(0, count);
            foreign ? buffer += ToUtf8(ToUtf16(run)) : buffer += run;
            rest.remove_prefix(count);
            continue;
        }
        if (rest.size() < 2)
            Fail("a text has no end");
        // Paired by position: 'n' is at 5 in NAMES, and so is the line feed in LETTERS.
        constexpr std::string_view NAMES = "\"\\/bfnrt", LETTERS = "\"\\/\b\f\n\r\t";
        if (auto which = NAMES.find(rest[1]); which != std::string_view::npos) {
            flush();
            buffer += LETTERS[which];
            rest.remove_prefix(2);
            continue;
        }
        uint16_t unit = 0;
        // Anything but 'u' gives an empty view and fails below. Near the end of the text substr
        // returns fewer than four digits, which fails as well.
        auto digits = rest[1] == 'u' ? rest.substr(2, 4) : std::string_view();
        auto read = std::from_chars(digits.data(), digits.data() + digits.size(), unit, 16);
        if (digits.size() < 4 || read.ptr != digits.data() + 4)
            Fail("an unknown escape");
        units += static_cast<char16_t>(unit);
        // The backslash, the 'u' and four digits.
        rest.remove_prefix(6);
    }
    rest.remove_prefix(1);
    return buffer;
}

// Takes a number off the text without converting it, so that Whole can read all its digits exactly
// and Skip needn't convert at all.
std::string_view JsonReader::NumberToken()
{
    if (Next() != '0')
        Fail("a number is expected");
    // A minus counts as one letter, so the digits begin at 1 or 0.
    size_t at = rest.front() == '-';
    auto digits = [&] {
        auto start = at;
        while (at < rest.size() && IsDigit(rest[at]))
            ++at;
        if (at == start)
            Fail("a number lacks digits");
        return at - start;
    };
    // Noted before digits() moves `at`. "0" and "0.5" pass, "01" fails.
    bool zero = at < rest.size() && rest[at] == '0';
    // digits() has to stand first, because it also moves `at`; behind a false `zero` it wouldn't
    // run.
    if (digits() > 1 && zero)
        Fail("a number begins with zeros");
    if (at < rest.size() && rest[at] == '.') {
        ++at;
        digits();
    }
    if (at < rest.size() && (rest[at] == 'e' || rest[at] == 'E')) {
        ++at;
        if (at < rest.size() && (rest[at] == '+' || rest[at] == '-'))
            ++at;
        digits();
    }
    auto token = rest.substr(0, at);
    rest.remove_prefix(at);
    return token;
}

// The library takes a little more than JSON allows, so the part where they differ is looked at
// here.
double JsonReader::Number()
{
    if (Next() != '0')
        Fail("a number is expected");
    auto end = rest.data() + rest.size(), digits = rest.data() + (rest.front() == '-'), at = digits;
    while (at != end && IsDigit(*at))
        ++at;
    // Refuses "-", "01", "1." and "1.e5". The first test also keeps `*digits` from being read when
    // nothing follows a minus.
    if (at == digits || (*digits == '0' && at - digits > 1) ||
        (at != end && *at == '.' && (at + 1 == end || !IsDigit(at[1]))))
        Fail("a number is damaged");
    double value = 0;
    auto read = fast_float::from_chars(rest.data(), end, value);
    // A number such as 1e999 comes back as infinity, which JSON couldn't express when written
    // again.
    if (!std::isfinite(value))
        Fail("a number doesn't fit");
    rest.remove_prefix(read.ptr - rest.data());
    return value;
}

void JsonReader::Numbers(std::vector<double>& into)
{
    Begin('[');
    // Adds to what `into` already holds.
    while (More(']'))
        into.push_back(Number());
}

namespace {

// None when the token has a fraction or a power, or doesn't fit.
template <class I>
std::optional<I> ReadWhole(std::string_view token)
{
    I value = 0;
    auto read = std::from_chars(token.data(), token.data() + token.size(), value);
    // from_chars stops at a '.' or an 'e', so "12.5" leaves its end unreached and gives none.
    if (read.ec != std::errc() || read.ptr != token.data() + token.size())
        return {};
    return value;
}

} // namespace

int64_t JsonReader::Whole(int64_t lowest, int64_t highest)
{
    auto token = NumberToken();
    auto value = ReadWhole<int64_t>(token);
    if (!value) {
        // Second try for tokens such as "1e3", which gives 1000, or "2.7", which is cut to 2.
        // Infinity stands for what can't be read and fails the range check.
        double whole = std::trunc(ParseNumber(token).value_or(INFINITY));
        // Casting a double outside the range is undefined. -2^63 still fits into 64 bits but 2^63
        // doesn't, hence >= on one side and < on the other.
        if (whole >= -0x1p63 && whole < 0x1p63)
            value = static_cast<int64_t>(whole);
    }
    if (!value || *value < lowest || *value > highest)
        Fail("a number doesn't fit");
    return *value;
}

uint64_t JsonReader::Whole(uint64_t highest)
{
    auto token = NumberToken();
    auto value = ReadWhole<uint64_t>(token);
    if (!value) {
        double whole = std::trunc(ParseNumber(token).value_or(INFINITY));
        // "-1" is refused here, while "-0.5" is cut to -0.0, which compares equal to 0 and passes
        // as 0.
        if (whole >= 0 && whole < 0x1p64)
            value = static_cast<uint64_t>(whole);
    }
    if (!value || *value > highest)
        Fail("a number doesn't fit");
    return *value;
}

// Takes the word only. Letters stuck to it, as in "nullx", stay in `rest` and fail at the next
// More or Finish.
void JsonReader::Word(std::string_view word)
{
    if (!rest.starts_with(word))
        Fail("an unknown word");
    rest.remove_prefix(word.size());
}

bool JsonReader::Bool()
{
    char next = Next();
    if (next != 't' && next != 'f')
        Fail("true or false is expected");
    Word(next == 't' ? "true" : "false");
    return next == 't';
}

bool JsonReader::TakeNull()
{
    // When no null is there, only blanks are gone, and the caller can go on to read the value.
    if (Next() != 'n')
        return false;
    Word("null");
    return true;
}

// Passes over one value of any kind with the same checks of brackets, commas, texts and depth as
// reading it, but builds no tree.
void JsonReader::Skip()
{
    switch (Next()) {
    case '{':
        Begin('{');
        while (More('}')) {
            Key();
            Skip();
        }
        return;
    case '[':
        Begin('[');
        while (More(']'))
            Skip();
        return;
    case '"': {
        std::string buffer;
        Quoted(buffer);
        return;
    }
    case 'n':
        return Word("null");
    case '0':
        NumberToken();
        return;
    default:
        Bool();
    }
}

JsonValue JsonReader::Value()
{
    switch (Next()) {
    case '{': {
        JsonValue::Fields fields;
        Begin('{');
        while (More('}')) {
            // Copied at once: the value may be an object, whose own keys could overwrite the
            // buffer behind the view. Repeated keys are all kept.
            std::string name(Key());
            fields.emplace_back(std::move(name), Value());
        }
        return fields;
    }
    case '[': {
        std::vector<JsonValue> items;
        Begin('[');
        while (More(']'))
            items.push_back(Value());
        return items;
    }
    case '"': {
        std::string text;
        Text(text);
        return text;
    }
    case 'n':
        Word("null");
        return {};
    case '0':
        return Number();
    default:
        return Bool();
    }
}

void JsonReader::Finish()
{
    // Blanks at the end are fine; anything else is an error.
    Blanks();
    if (!rest.empty())
        Fail("something follows");
}

} // namespace engine
