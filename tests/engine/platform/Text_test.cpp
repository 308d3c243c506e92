/*
 * Checks the helpers for UTF-8 text: conversion to UTF-16 and to single letters, case folding,
 * splitting, sorting and Base64. Damaged text is repaired with U+FFFD when it is converted, but a
 * bad letter number throws BadRecord and bad Base64 gives an empty optional.
 */
#include "engine/platform/Text.h"

#include <gtest/gtest.h>

#include "engine/platform/ByteReader.h"

using namespace engine;

TEST(Text, IsCountedInUtf16Units)
{
    // The first three letters take one unit each and the emoji two, which makes 5.
    EXPECT_EQ(ToUtf16("aé€😀").size(), 5u);
    EXPECT_EQ(ToUtf8(ToUtf16("aé€😀")), "aé€😀");
    // The literal is in two parts because "\xffb" would be read as a single escape.
    EXPECT_EQ(ToUtf8(ToUtf16("a\xff"
                             "b")),
              "a\uFFFDb");
    EXPECT_EQ(ToUtf8(std::u16string{u'a', 0xD83D}), "a\uFFFD");
    EXPECT_EQ(ToUtf16(""), u"");
}

TEST(Text, IsBuiltFromTheNumbersOfLetters)
{
    std::string text;
    // These take one, two, three and four bytes in UTF-8.
    for (int64_t letter : {0x61, 0xE9, 0x20AC, 0x1F600})
        AppendLetter(text, letter);
    EXPECT_EQ(text, "aé€😀");
    EXPECT_EQ(ToLetters(text), U"aé€😀");
    // Halves of pairs and numbers past 0x10FFFF are no letters. 1 << 40 would become 0 if it were
    // cut to 32 bits before the check.
    for (int64_t bad : {-1ll, 0xD800ll, 0xDFFFll, 0x110000ll, 1ll << 40})
        EXPECT_THROW(AppendLetter(text, bad), BadRecord);
}

TEST(Text, IsTheSameWhateverItsCase)
{
    // ß folds to ss, so the folded text can have another number of letters than the original.
    EXPECT_EQ(FoldCase("C:/ÄPFEL/Straße.PNG"), FoldCase("c:/äpfel/STRASSE.png"));
    EXPECT_NE(FoldCase("a"), FoldCase("ä"));
}

TEST(Text, IsSplitWithItsEmptyPieces)
{
    using Pieces = std::vector<std::string_view>;
    EXPECT_EQ(Split("a,,b,", ","), (Pieces{"a", "", "b", ""}));
    EXPECT_EQ(Split("a!b!!c", "!!"), (Pieces{"a!b", "c"}));
    // Even an empty text has one piece, an empty one.
    EXPECT_EQ(Split("", ","), (Pieces{""}));
}

TEST(Text, IsSortedAsPeopleDo)
{
    std::vector<std::string> names{"Zebra", "B", "a", "\u00e4pfel", "A", "b", "apfel"};
    std::ranges::stable_sort(names, [](auto& a, auto& b) { return CompareText(a, b) < 0; });
    // Letters count before accents and case: äpfel stands between apfel and b, and a lower case
    // letter precedes its capital only when nothing else differs. By bytes, Zebra would come
    // before a.
    EXPECT_EQ(names,
              (std::vector<std::string>{"a", "A", "apfel", "\u00e4pfel", "b", "B", "Zebra"}));
    EXPECT_EQ(CompareText("same", "same"), 0);
}

TEST(Text, CarriesBytesAsBase64)
{
    auto read = [](std::string_view text) {
        const auto bytes = FromBase64(text);
        // Keeps a refusal apart from the valid empty text, which gives "".
        return bytes ? std::string(bytes->begin(), bytes->end()) : "none";
    };
    // Z is 25 and g is 32, so "Zg==" gives 25 * 4 + 32 / 16 = 102, an f. Missing or misplaced
    // padding, white space and the minus of the URL alphabet are refused.
    const std::pair<std::string_view, std::string> cases[] = {{"", ""},
                                                              {"Zg==", "f"},
                                                              {"Zm8=", "fo"},
                                                              {"Zm9vYmFy", "foobar"},
                                                              {"+/+/", "\xfb\xff\xbf"},
                                                              {"Zg", "none"},
                                                              {"Zg=a", "none"},
                                                              {"Z===", "none"},
                                                              {"Zm9v\n", "none"},
                                                              {" Zm9", "none"},
                                                              {"Zm9v Zm9v", "none"},
                                                              {"Zm9-", "none"}};
    for (const auto& [text, bytes] : cases)
        EXPECT_EQ(read(text), bytes) << text;
}
