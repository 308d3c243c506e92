#pragma once
// Texts that come in a small subset of HTML, such as the descriptions of components, in the markup
// of our own texts: <b>, <i>, <size=16> and <color=#ff0000>. Damaged HTML gives what could be read
// of it.
//
// A size of HTML runs from 1 to 7; 2 is as large as the caller's own text. Any thread.

#include <string>
#include <string_view>

class HtmlToRichText {
public:
    static int GetRichTextSize(int html_font_size, float default_richtext_font_size);

    // A size of 0 or less gives one line, for names: without paragraphs, lists and fonts. What the
    // text around is already, bold or italic, isn't said again.
    static std::string ConvertHtmlToRichText(const std::string& html, int default_html_font_size,
                                             bool default_html_bold, bool default_html_italic,
                                             float default_richtext_font_size);
    // Puts markup into that style, whatever stands around it.
    static std::string AddForcedDefaults(const std::string& richtext, int html_font_size,
                                         bool html_bold, bool html_italic,
                                         float richtext_font_size);
    static std::string HtmlWithForcedDefaults(const std::string& html, int forced_html_font_size,
                                              bool forced_html_bold, bool forced_html_italic,
                                              float richtext_font_size);

    // Any text, so that no part of it is taken for markup.
    static std::string Escape(std::string_view raw_input);
};
