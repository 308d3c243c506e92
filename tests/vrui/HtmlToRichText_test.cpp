#include "vrui/HtmlToRichText.h"

#include <gtest/gtest.h>

namespace {

struct Case {
    const char *html, *shown;
};

std::string Block(const std::string& html)
{
    return HtmlToRichText::ConvertHtmlToRichText(html, 2, false, false, 16);
}

} // namespace

TEST(HtmlToRichText, KeepsStylesParagraphsAndLists)
{
    for (auto [html, shown] : {
             Case{"a<b>b</b>", "a<b>b</b>"},
             {"a <u>b <b>c</b></u> d", "a <b>b c</b> d"},
             {"<p>one</p><p>two</p>", "one\n\ntwo\n\n"},
             {"one<br>two\nthree", "one\ntwo three"},
             {"<ol><li>x<li>y</ol>", "  1.  x\n  2.  y\n\n\n"},
             {"<ul><li>x</li></ul>", "  ● x\n\n\n"},
             {"<ol><li>a<ul><li>b</li></ul></li><li>c</li></ol>",
              "  1.  a\n\n  ● b\n\n\n  2.  c\n\n\n"},
             {"<font size=+1 color=red>x</font>", "<size=20><color=#ff0000>x</color></size>"},
             {"<font size=9>x</font><font size=-5>y</font>", "<size=59>x</size><size=12>y</size>"},
             {"<font size=x>y</font>", "<size=16>y</size>"},
             {"<!-- no -->a &amp; b&lt;c", "a & b<\u200B"
                                           "c"},
             {"<b>never closed", "<b>never closed</b>"},
             {"", ""},
         })
        EXPECT_EQ(Block(html), shown) << html;
}

TEST(HtmlToRichText, PassesOnNoColourThatCouldOpenATag)
{
    for (auto [html, shown] : {
             Case{"<font color='#12AbEF'>x</font>", "<color=#12AbEF>x</color>"},
             {"<font color='Grey'>x</font><font color=grey>x</font>", "x<color=grey>x</color>"},
             {"<font color='red><size=900'>x</font>", "x"},
             {"<font color='#12345'>x</font>", "x"},
         })
        EXPECT_EQ(Block(html), shown) << html;
}

TEST(HtmlToRichText, PutsNamesIntoOneLine)
{
    EXPECT_EQ(HtmlToRichText::ConvertHtmlToRichText("<p>a</p><p><font size=7><b>b</b></font></p>",
                                                    0, true, false, 16),
              " a b");
    EXPECT_EQ(HtmlToRichText::HtmlWithForcedDefaults("<b>x</b>", 4, true, true, 16),
              "<size=23><b><i>x</i></b></size>");
}
