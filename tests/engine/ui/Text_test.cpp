/*
 * Lays out strings and checks widths, line breaks, colours and glyphs. Measure and LayOut share a
 * style and a width at which to break, where 0 sets no limit. A laid text keeps its letters in one
 * list, and each line names a run of them by first and count. Expected widths are made from
 * measured words and advances, with one advance pinned to a number. Only the test of many letters
 * goes through a scene and a frame step.
 */
#include <gtest/gtest.h>

#include "Hand.h"
#include "engine/platform/Text.h"
#include "engine/ui/Painting.h"
#include "engine/ui/TextLayout.h"

using namespace engine;

TEST(Text, MarkupTakesNoRoomAndChangesTheLook)
{
    TextStyle style;
    float plain = Measure("Wall", style).x;
    ASSERT_GT(plain, 20);
    // The first cases hold markup that is understood and so takes no width. From "3 < 4" on, the
    // text is no valid tag, such as a size of 0 or a colour of two digits, and is shown as it was
    // written.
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
    // Twice the default size of 14; 1.8 leaves room for rounding.
    EXPECT_GT(Measure("<size=28>Wall</size>", style).x, plain * 1.8f);
    auto laid = LayOut("a<color=#f008>b</color>c", style, {0, 0, 1, 1}, 0);
    // Letters are counted without the tags, so 2 is the "c". Its blue of 1 is the base colour,
    // back after the closing tag; the red between has none.
    EXPECT_EQ(laid.letters.at(2).color.b, 1);
    EXPECT_EQ(LayOut("a<color=#00ff0080>b", style, {}, 0).letters.at(1).color.g, 1);
}

TEST(Text, BreaksBetweenWordsAndInsideThoseThatAreTooLong)
{
    TextStyle style;
    float word = Measure("wall", style).x, blank = float(Advance(' ', 14));
    // Exactly two words and the blank between them fit. The blank at the break adds nothing to the
    // first line's width, and the second line starts at unit 10, after "wall wall ".
    auto laid = LayOut("wall wall wall", style, {}, 2 * word + blank);
    ASSERT_EQ(laid.lines.size(), 2u);
    EXPECT_EQ(laid.lines[0].width, 2 * word + blank);
    EXPECT_EQ(laid.lines[1].unit, 10);
    // There is no blank to break at, so the word is cut wherever the width ends.
    EXPECT_GT(LayOut("wallwallwall", style, {}, word).lines.size(), 2u);
    // Two line ends make three lines, the last two of them empty.
    EXPECT_EQ(LayOut("  wall\n\n", style, {}, 0).lines.size(), 3u);
    EXPECT_EQ(Measure("  wall", style).x, word + 2 * blank); // indentation counts
    style.wrap = false;
    EXPECT_EQ(LayOut("wall wall wall", style, {}, word).lines.size(), 1u);
}

TEST(Text, BreaksShapedLinesByTheWidthThatTheyHave)
{
    constexpr float ROUNDING = 1; // of plain letters in between
    for (const char* text :
         {"طاولة الطعام الخشبية الكبيرة مع الكراسي الستة", "שלום לכולם בבית החדש שלנו",
          "Chair كرسي خشبي, 3 × שולחן and a lamp", "والمستشفياتوالمستشفياتوالمستشفيات"}) {
        const float whole = Measure(text, {}).x;
        EXPECT_EQ(LayOut(text, {}, {}, whole).lines.size(), 1u) << text;
        // Goes down in steps of 3 to a quarter of the full width, so that breaks fall at many
        // places in the shaped words.
        for (float width = whole - 1; width > whole / 4; width -= 3) {
            const LaidText laid = LayOut(text, {}, {}, width);
            EXPECT_GT(laid.lines.size(), 1u) << text;
            EXPECT_LE(laid.size.x, width + ROUNDING) << text;
            // A bubble shrunk to the width of its text must not break the lines anew: laid out at
            // that width, the text keeps its height.
            EXPECT_EQ(Measure(text, {}, laid.size.x).y, laid.size.y) << "in a bubble so wide";
        }
    }
}

TEST(Text, EndsInDotsWhereItHasNoRoom)
{
    const TextStyle style{.size = 20};
    const float letter = float(Advance('m', 20)), line = Measure("m", style).y;
    struct Case {
        const char* text;
        Vector2 room; // letters and lines
        const char32_t* shown;
    };
    // In the second case dots find no room after "mmm", so the whole word goes and they follow
    // "mm". In the fourth the third line is dropped and the dots end the second; joined without a
    // mark, "mmm" and "mm…" read "mmmmm…". A single long word is cut inside.
    for (auto [text, room, shown] : {Case{"mmm", {3, 1}, U"mmm"},
                                     {"mm mmm mm mm", {3, 2}, U"mm…"},
                                     {"mm mmm", {3, 1}, U"mm…"},
                                     {"mmm\nmm\nmmm", {3, 2}, U"mmmmm…"},
                                     {"<i>mmmm</i>", {2, 1}, U"m…"}}) {
        // One unit more than the letters need, so that rounding doesn't push the last one out.
        const LaidText laid = LayOutWithDots(text, style, {}, {room.x * letter + 1, room.y * line});
        std::u32string found;
        for (const TextLine& one : laid.lines)
            for (int i = 0; i < one.count; ++i)
                found += laid.letters[size_t(one.first + i)].letter;
        EXPECT_EQ(found, shown) << text;
        EXPECT_LE(laid.size.x, room.x * letter + 1.5f);
    }
}

TEST(Text, CostsNoMoreThanWhatShows)
{
    std::string page(1'000'000, 'x');
    for (size_t i = 0; i < page.size(); i += 60)
        page[i] = '\n';
    TextStyle style;
    // Layout has to stop soon after the height is full. With at most 59 letters in a line, 5000 of
    // them are some 85 lines out of more than 16,000.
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

TEST(Text, ShowsMoreLettersThanOneTextureHolds)
{
    auto text = SceneObject::Create("text")->Add<TextMesh>();
    text->object->Add<MeshRenderer>()->materials = {CanvasMaterials::Letters()};
    // 0x200 letters here and 0x1c0 below. The gap from 0x300 to 0x36f holds combining marks, which
    // belong to the letter before them.
    for (char32_t letter = 0x100; letter < 0x300; ++letter)
        AppendLetter(text->text, letter);
    for (char32_t letter = 0x370; letter < 0x530; ++letter)
        AppendLetter(text->text, letter);
    auto camera = SceneObject::Create("camera")->Add<Camera>();
    Frame::Step(0);
    const Mesh& mesh = *text->object->Get<MeshHolder>()->mesh;
    // Four corners for each of the 960 letters, so 3840; none may be lost when the letters go on
    // in another texture.
    EXPECT_EQ(mesh.vertices.size(), 4u * (0x200 + 0x1c0));
    EXPECT_GT(mesh.sub_meshes.size(), 1u);
    // Each sub-mesh needs a material of its own, though only one was given.
    EXPECT_EQ(text->object->Get<Renderer>()->materials.size(), mesh.sub_meshes.size());
    DestroyNow(text->object);
    DestroyNow(camera->object);
}

TEST(Text, RunsAsItsScriptDoes)
{
    // Letters by the place of their left ends; the last ones are alef and lam, which share a glyph.
    struct Case {
        const char* text;
        std::vector<int> order;
        // In "a שלום b" the word alone runs backwards, as 5, 4, 3, 2. In "שלום 12" the whole line
        // runs from right to left, so the digits stand leftmost but keep their own order.
        size_t glyphs; // 0: one for each letter
    } cases[] = {{"ab", {0, 1}, 0},
                 {"שלום", {3, 2, 1, 0}, 4},
                 {"a שלום b", {0, 1, 5, 4, 3, 2, 6, 7}, 8},
                 {"שלום 12", {5, 6, 4, 3, 2, 1, 0}, 7},
                 {"لا", {1, 0}, 1}};
    for (auto& c : cases) {
        auto laid = LayOut(c.text, {}, {}, 0);
        std::vector<int> order(laid.letters.size());
        std::iota(order.begin(), order.end(), 0);
        // Sorts indices by place. Stable, so letters at one place would keep the order of the
        // text; the last case expects the two letters to have different places within their one
        // glyph.
        std::stable_sort(order.begin(), order.end(),
                         [&](int a, int b) { return laid.letters[a].x < laid.letters[b].x; });
        EXPECT_EQ(order, c.order) << c.text;
        EXPECT_EQ(laid.lines.at(0).glyphs.size(), c.glyphs) << c.text;
    }
    // Joined, each letter takes another form than alone.
    auto word = LayOut("بيت", {}, {}, 0), alone = LayOut("ب", {}, {}, 0);
    EXPECT_NE(word.lines.at(0).glyphs.back().glyph, alone.lines.at(0).glyphs.at(0).glyph);
}
