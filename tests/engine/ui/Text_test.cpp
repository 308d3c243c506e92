#include <gtest/gtest.h>

#include "Hand.h"
#include "engine/ui/TextLayout.h"

using namespace engine;

TEST(Text, MarkupTakesNoRoomAndChangesTheLook)
{
    TextStyle style;
    float plain = Measure("Wall", style).x;
    ASSERT_GT(plain, 20);
    struct Case {
        const char* text;
        const char* same_as; // with markup off
    } cases[] = {{"<i>Wall</i>", "Wall"},
                 {"<color=#f00>Wa</color>ll", "Wall"},
                 {"<color=\"red\">W<i>a</i></color>ll", "Wall"},
                 {"Wall", "Wall"},
                 {"3 < 4", "3 < 4"},
                 {"<wall>", "<wall>"},
                 {"</b>Wall", "</b>Wall"},
                 {"<size=0>Wall", "<size=0>Wall"},
                 {"<color=#12>Wall", "<color=#12>Wall"}};
    TextStyle raw;
    raw.rich = false;
    for (auto& c : cases)
        EXPECT_EQ(Measure(c.text, style).x, Measure(c.same_as, raw).x) << c.text;
    EXPECT_GT(Measure("<b>Wall</b>", style).x, plain);
    EXPECT_GT(Measure("<size=28>Wall</size>", style).x, plain * 1.8f);
    auto laid = LayOut("a<color=#f008>b</color>c", style, {0, 0, 1, 1}, 0);
    EXPECT_EQ(laid.letters.at(2).color.b, 1);
    EXPECT_EQ(LayOut("a<color=#00ff0080>b", style, {}, 0).letters.at(1).color.g, 1);
}

TEST(Text, BreaksBetweenWordsAndInsideThoseThatAreTooLong)
{
    TextStyle style;
    float word = Measure("wall", style).x, blank = float(Advance(' ', 14));
    auto laid = LayOut("wall wall wall", style, {}, 2 * word + blank);
    ASSERT_EQ(laid.lines.size(), 2u);
    EXPECT_EQ(laid.lines[0].width, 2 * word + blank);
    EXPECT_EQ(laid.lines[1].unit, 10);
    EXPECT_GT(LayOut("wallwallwall", style, {}, word).lines.size(), 2u);
    EXPECT_EQ(LayOut("  wall\n\n", style, {}, 0).lines.size(), 3u);
    EXPECT_EQ(Measure("  wall", style).x, word + 2 * blank); // indentation counts
    style.wrap = false;
    EXPECT_EQ(LayOut("wall wall wall", style, {}, word).lines.size(), 1u);
}

TEST(Text, CostsNoMoreThanWhatShows)
{
    std::string page(1'000'000, 'x');
    for (size_t i = 0; i < page.size(); i += 60)
        page[i] = '\n';
    TextStyle style;
    auto laid = LayOut(page, style, {}, 1000, 1000);
    EXPECT_LT(laid.letters.size(), 5000u);
    EXPECT_GE(laid.size.y, 1000);
}

TEST(Text, CountsLettersThatTheFontLacks)
{
    EXPECT_EQ(Advance(0x10ffff, 14), 0);
    EXPECT_EQ(Advance('m', 100), 97);
    EXPECT_GT(Measure("\xff\xfe", {}).x, 0); // bad bytes show, and end nothing
}
