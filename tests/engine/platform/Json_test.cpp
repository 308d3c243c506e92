/*
 * Checks that described structs survive the way to JSON text and back, and that damaged text is
 * refused with BadRecord. Record gathers fields of many kinds, while UNSET and FILLED hold the
 * exact text of an untouched record and of the one that Filled builds. Both directions are
 * compared with these texts, so a change to Record's described fields or their order has to be
 * made there too. The last test takes a JsonValue apart, the tree for text that has no struct.
 */
#include "engine/platform/Json.h"

#include <glm/vec3.hpp>
#include <gtest/gtest.h>

using namespace engine;

namespace {

// Right is 4 and not 1, so the text shows whether the value or the position in the list is
// written.
enum class Side { Left, Right = 4 };

struct Base {
    std::string cmd = "test";
};
BOOST_DESCRIBE_STRUCT(Base, (), (cmd))

struct Inner {
    int id = 0;
    bool open = false;
};
BOOST_DESCRIBE_STRUCT(Inner, (), (id, open))

struct Record : Base {
    std::string title;
    // The three optionals look different when unset: a string is written as "", a number as null
    // and a list as [].
    std::optional<std::string> error;
    std::optional<double> height;
    std::optional<std::vector<int>> ids;
    std::vector<double> values;
    std::vector<Inner> inner;
    Inner one;
    glm::vec3 place{0};
    float scale = 1;
    int64_t big = 0;
    uint8_t small = 0;
    Side side = Side::Left;
    std::array<int, 2> pair{};
    std::map<std::string, std::optional<Inner>> table;
    std::vector<std::vector<bool>> nested;
    JsonValue free;
    // The underscore at the end avoids the C++ keyword and is dropped in the text, where the name
    // is "operator".
    int operator_ = 0;
    // Left out of the description below, so it must not turn up in either expected text.
    int not_written = 3;
};
BOOST_DESCRIBE_STRUCT(Record, (Base),
                      (title, error, height, ids, values, inner, one, place, scale, big, small,
                       side, pair, table, nested, free, operator_))

constexpr auto UNSET =
    R"({"cmd":"test","title":"","error":"","height":null,"ids":[],"values":[],"inner":[],)"
    R"("one":{"id":0,"open":false},"place":[0,0,0],"scale":1,"big":0,"small":0,"side":0,)"
    R"("pair":[0,0],"table":{},"nested":[],"free":null,"operator":0})";

Record Filled()
{
    Record r;
    // Quotes, backslash, line break and control character come out escaped, while é, the emoji and
    // the slash are written as they are.
    r.title = "\"a\\b\"\n\x01 é😀/";
    r.error = "";
    r.height = 0.1 + 0.2;
    r.ids = {3, -4};
    // Extremes of a double: a large exponent, a zero with a sign, and the smallest value above
    // zero.
    r.values = {1e300, -0.0, 5e-324, 12};
    r.inner = {{1, true}, {2, false}};
    // Floats are written with the digits a float needs: 0.1f gives 0.1, where its exact value as a
    // double would give 0.10000000149011612.
    r.place = {0.1f, -2, 3e10f};
    r.scale = 0.7f;
    // This is -(2^53 + 1), which a double can't hold, so the number must stay an integer all the
    // way in both directions.
    r.big = -9007199254740993;
    r.small = 255;
    r.side = Side::Right;
    r.pair = {7, 8};
    r.table = {{"a", Inner{5, true}}, {"b", {}}};
    r.nested = {{true, false}, {}};
    r.free = JsonValue::Fields{{"k", std::vector<JsonValue>{1, true, "x", nullptr}}};
    r.operator_ = 9;
    return r;
}

constexpr auto FILLED =
    R"({"cmd":"test","title":"\"a\\b\"\n\u0001 é😀/","error":"","height":0.30000000000000004,)"
    R"("ids":[3,-4],"values":[1e+300,-0.0,5e-324,12],"inner":[{"id":1,"open":true},{"id":2,)"
    R"("open":false}],"one":{"id":0,"open":false},"place":[0.1,-2,30000000000],"scale":0.7,)"
    R"("big":-9007199254740993,"small":255,"side":4,"pair":[7,8],"table":{"a":{"id":5,"open":true},)"
    R"("b":null},"nested":[[true,false],[]],"free":{"k":[1,true,"x",null]},"operator":9})";

} // namespace

TEST(Json, WritesEveryFieldInOrder)
{
    EXPECT_EQ(ToJson(Record()), UNSET);
    EXPECT_EQ(ToJson(Filled()), FILLED);
}

TEST(Json, ReadsBackWhatItWrote)
{
    Record back;
    FromJson(FILLED, back);
    EXPECT_EQ(ToJson(back), FILLED);
    // -0.0 == 0.0 holds, so only the sign bit tells whether the value itself kept its sign.
    EXPECT_TRUE(std::signbit(back.values[1]));
}

TEST(Json, LeavesAloneWhatTheTextDoesNotName)
{
    auto record = Filled();
    // "id" is a field of Inner but not of Record, so its value is skipped; the "]}" inside the
    // string must not count as closing brackets. "one" names only its id, and 12.9 loses its
    // fraction on the way into an integer.
    FromJson(R"( { "id" : {"deep":[{"x":"]}"}]}, "title":"new" , "one":{"id":4}, "height":null,
                   "scale":null, "big":12.9 } )",
             record);
    EXPECT_EQ(record.title, "new");
    EXPECT_EQ(record.one.id, 4);
    // A null empties an optional, but a plain field such as scale keeps what it had.
    EXPECT_EQ(record.height, std::nullopt);
    EXPECT_EQ(record.scale, 0.7f);
    EXPECT_EQ(record.big, 12);
    EXPECT_EQ(record.error, "");
    EXPECT_EQ(record.inner.size(), 2u);
}

TEST(Json, DecodesEscapes)
{
    const std::pair<const char*, std::string> cases[]{
        {R"("\u00e9\ud83d\ude00\/\b\f\t")", "é😀/\b\f\t"},
        {R"("\ud83dx")", "\uFFFDx"}, // half a letter
        {"\"a\xff\"", "a\uFFFD"},
        {R"("plain é \" end")", "plain é \" end"},
        {R"("\u0000")", std::string(1, '\0')},
    };
    for (const auto& [json, text] : cases)
        EXPECT_EQ(ParseJson(json).Text(), text) << json;
}

TEST(Json, RefusesDamagedText)
{
    // One level more than ParseJson takes, as the last two checks show: 64 open brackets pass, 65
    // don't.
    const std::string deep = std::string(65, '[') + std::string(65, ']');
    const std::string damaged[]{
        "",
        "{",
        "{\"title\"",
        "{\"title\":",
        "{\"title\":\"x",
        "{\"title\":\"x\\",
        "{\"title\":\"x\\u12",
        R"({"title":"\x"})",
        R"({"title":"\u12g4"})",
        "{\"title\":\"a\nb\"}",
        R"({"title":"x",})",
        R"({"title":"x"} x)",
        R"({,"title":"x"})",
        R"({"title" "x"})",
        R"({"title":5})",
        R"({"values":[1 2]})",
        R"({"values":[1,]})",
        R"({"values":[1)",
        R"({"values":["1"]})",
        R"({"values":[01]})",
        R"({"values":[+1]})",
        R"({"values":[1.]})",
        R"({"values":[.5]})",
        R"({"values":[1e]})",
        R"({"values":[1e999]})",
        R"({"values":[NaN]})",
        R"({"values":[-]})",
        R"({"ids":[2147483648]})",
        R"({"small":256})",
        R"({"small":-1})",
        R"({"scale":1e39})",
        R"({"big":1e30})",
        R"({"pair":[1]})",
        R"({"pair":[1,2,3]})",
        R"({"place":[1,2]})",
        R"({"one":[]})",
        R"({"unknown":tru})",
        R"({"unknown":)" + deep + "}",
        "[]",
        "{'title':1}",
    };
    for (const auto& text : damaged) {
        // A fresh record for each text, so values read before one failure can't reach the next
        // case.
        Record record;
        EXPECT_THROW(FromJson(text, record), BadRecord) << text;
    }
    EXPECT_THROW(ParseJson(deep), BadRecord);
    EXPECT_NO_THROW(ParseJson(std::string(64, '[') + std::string(64, ']')));
}

TEST(JsonValue, IsTakenApartWithChecks)
{
    auto value = ParseJson(R"({"do":"frames","n":10,"n":11,"from":{"fov":60.5},"on":true})");
    EXPECT_EQ(value.At("do").Text(), "frames");
    // With a name given twice the last one counts, yet both stay in the tree and are written again
    // below.
    EXPECT_EQ(value.At("n").Int(), 11);
    EXPECT_EQ(value.At("from").At("fov").Number(), 60.5);
    // Find answers null for a missing name where At throws, but even Find throws when the value
    // isn't an object, as with "on" below.
    EXPECT_EQ(value.Find("missing"), nullptr);
    EXPECT_THROW(value.At("missing"), BadRecord);
    EXPECT_THROW(value.At("n").Text(), BadRecord);
    // Int refuses 60.5, stricter than reading into an integer field, which cuts the fraction off.
    EXPECT_THROW(value.At("from").At("fov").Int(), BadRecord);
    EXPECT_THROW(value.At("on").Find("x"), BadRecord);
    // Set replaces a value in its old place, and a new name goes to the end.
    value.Set("on", "no");
    value.Set("new", 1);
    EXPECT_EQ(ToJson(value),
              R"({"do":"frames","n":10,"n":11,"from":{"fov":60.5},"on":"no","new":1})");
}
