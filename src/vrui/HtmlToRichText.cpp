/*
 * Turns HTML into the tagged text that the program's labels show. ConvertHtmlToRichText has
 * libxml2 parse the input into a tree, and a Conversion walks it depth first, appending to one
 * string. While it walks, it keeps the font size, bold and italic in force, the list number, and
 * whether the current line and paragraph have text, which decides where breaks go.
 * AddForcedDefaults wraps a result in the default style, and HtmlWithForcedDefaults does both
 * steps with the same defaults.
 */
#include "vrui/HtmlToRichText.h"

#include <algorithm>
#include <array>
#include <memory>
#include <optional>
#include <unordered_map>

#include <libxml/HTMLparser.h>

#include "engine/platform/Numbers.h"
#include "engine/platform/Text.h"

using namespace engine;

namespace {

// Indexed by the HTML font size, where 1 to 7 are the sizes that a font element can reach. Entry 0
// serves callers that pass 0 for text in one line. Entry 2 is the reference that GetRichTextSize
// divides by.
constexpr std::array<float, 8> HTML_FONT_SIZE{9, 9, 12, 15, 17.5f, 22, 29, 44};

// The keys must be in lower case, because ColorCode lowers the wanted name before the search. The
// values hold red, green and blue from the highest byte to the lowest.
const std::unordered_map<std::string_view, int> HTML_COLOR_CODES{{"aqua", 0x00ffff},
                                                                 {"black", 0x000000},
                                                                 {"blue", 0x0000ff},
                                                                 {"fuchsia", 0xff00ff},
                                                                 {"green", 0x008000},
                                                                 {"gray", 0x808080},
                                                                 {"lime", 0x00ff00},
                                                                 {"maroon", 0x800000},
                                                                 {"navy", 0x000080},
                                                                 {"olive", 0x808000},
                                                                 {"purple", 0x800080},
                                                                 {"red", 0xff0000},
                                                                 {"silver", 0xc0c0c0},
                                                                 {"teal", 0x008080},
                                                                 {"white", 0xffffff},
                                                                 {"yellow", 0xffff00},
                                                                 {"aliceblue", 0xf0f8ff},
                                                                 {"antiquewhite", 0xfaebd7},
                                                                 {"aquamarine", 0x7fffd4},
                                                                 {"azure", 0xf0ffff},
                                                                 {"beige", 0xf5f5dc},
                                                                 {"bisque", 0xffe4c4},
                                                                 {"blanchedalmond", 0xffebcd},
                                                                 {"blueviolet", 0x8a2be2},
                                                                 {"brown", 0xa52a2a},
                                                                 {"burlywood", 0xdeb887},
                                                                 {"cadetblue", 0x5f9ea0},
                                                                 {"chartreuse", 0x7fff00},
                                                                 {"chocolate", 0xd2691e},
                                                                 {"coral", 0xff7f50},
                                                                 {"cornflowerblue", 0x6495ed},
                                                                 {"cornsilk", 0xfff8dc},
                                                                 {"crimson", 0xdc143c},
                                                                 {"cyan", 0x00ffff},
                                                                 {"darkblue", 0x00008b},
                                                                 {"darkcyan", 0x008b8b},
                                                                 {"darkgoldenrod", 0xb8860b},
                                                                 {"darkgray", 0xa9a9a9},
                                                                 {"darkgreen", 0x006400},
                                                                 {"darkkhaki", 0xbdb76b},
                                                                 {"darkmagenta", 0x8b008b},
                                                                 {"darkolivegreen", 0x556b2f},
                                                                 {"darkorange", 0xff8c00},
                                                                 {"darkorchid", 0x9932cc},
                                                                 {"darkred", 0x8b0000},
                                                                 {"darksalmon", 0xe9967a},
                                                                 {"darkseagreen", 0x8fbc8f},
                                                                 {"darkslateblue", 0x483d8b},
                                                                 {"darkslategray", 0x2f4f4f},
                                                                 {"darkturquoise", 0x00ced1},
                                                                 {"darkviolet", 0x9400d3},
                                                                 {"deeppink", 0xff1493},
                                                                 {"deepskyblue", 0x00bfff},
                                                                 {"dimgray", 0x696969},
                                                                 {"dodgerblue", 0x1e90ff},
                                                                 {"firebrick", 0xb22222},
                                                                 {"floralwhite", 0xfffaf0},
                                                                 {"forestgreen", 0x228b22},
                                                                 {"gainsboro", 0xdcdcdc},
                                                                 {"ghostwhite", 0xf8f8ff},
                                                                 {"gold", 0xffd700},
                                                                 {"goldenrod", 0xdaa520},
                                                                 {"greenyellow", 0xadff2f},
                                                                 {"honeydew", 0xf0fff0},
                                                                 {"hotpink", 0xff69b4},
                                                                 {"indianred", 0xcd5c5c},
                                                                 {"indigo", 0x4b0082},
                                                                 {"ivory", 0xfffff0},
                                                                 {"khaki", 0xf0e68c},
                                                                 {"lavender", 0xe6e6fa},
                                                                 {"lavenderblush", 0xfff0f5},
                                                                 {"lawngreen", 0x7cfc00},
                                                                 {"lemonchiffon", 0xfffacd},
                                                                 {"lightblue", 0xadd8e6},
                                                                 {"lightcoral", 0xf08080},
                                                                 {"lightcyan", 0xe0ffff},
                                                                 {"lightgoldenrodyellow", 0xfafad2},
                                                                 {"lightgreen", 0x90ee90},
                                                                 {"lightgrey", 0xd3d3d3},
                                                                 {"lightpink", 0xffb6c1},
                                                                 {"lightsalmon", 0xffa07a},
                                                                 {"lightseagreen", 0x20b2aa},
                                                                 {"lightskyblue", 0x87cefa},
                                                                 {"lightslategray", 0x778899},
                                                                 {"lightsteelblue", 0xb0c4de},
                                                                 {"lightyellow", 0xffffe0},
                                                                 {"limegreen", 0x32cd32},
                                                                 {"linen", 0xfaf0e6},
                                                                 {"magenta", 0xff00ff},
                                                                 {"mediumblue", 0x0000cd},
                                                                 {"mediumorchid", 0xba55d3},
                                                                 {"mediumpurple", 0x9370db},
                                                                 {"midnightblue", 0x191970},
                                                                 {"mistyrose", 0xffe4e1},
                                                                 {"moccasin", 0xffe4b5},
                                                                 {"oldlace", 0xfdf5e6},
                                                                 {"orange", 0xffa500},
                                                                 {"orchid", 0xda70d6},
                                                                 {"peachpuff", 0xffdab9},
                                                                 {"peru", 0xcd853f},
                                                                 {"pink", 0xffc0cb},
                                                                 {"plum", 0xdda0dd},
                                                                 {"rosybrown", 0xbc8f8f},
                                                                 {"royalblue", 0x4169e1},
                                                                 {"salmon", 0xfa8072},
                                                                 {"sandybrown", 0xf4a460},
                                                                 {"seagreen", 0x2e8b57},
                                                                 {"sienna", 0xa0522d},
                                                                 {"skyblue", 0x87ceeb},
                                                                 {"slateblue", 0x6a5acd},
                                                                 {"steelblue", 0x4682b4},
                                                                 {"tan", 0xd2b48c},
                                                                 {"thistle", 0xd8bfd8},
                                                                 {"tomato", 0xff6347},
                                                                 {"violet", 0xee82ee},
                                                                 {"wheat", 0xf5deb3},
                                                                 {"whitesmoke", 0xf5f5f5},
                                                                 {"yellowgreen", 0x9acd32}};

// Lets std::unique_ptr free the whole tree, nodes included, so no node pointer may be used after
// the document is gone.
struct FreeDocument {
    void operator()(xmlDoc* document) const { xmlFreeDoc(document); }
};

// xmlGetProp returns a copy that the caller owns and must release with xmlFree, which the
// unique_ptr does after the text has been copied. A missing attribute and an empty one both give
// "".
std::string Attribute(const xmlNode& element, const char* name)
{
    const std::unique_ptr<xmlChar, void (*)(void*)> value(
        xmlGetProp(&element, reinterpret_cast<const xmlChar*>(name)), xmlFree);
    return value ? reinterpret_cast<const char*>(value.get()) : "";
}

// An empty text is blank too, so a missing size attribute and one made of spaces are treated alike
// in PrintFont.
bool Blank(std::string_view text)
{
    return text.find_first_not_of(" \t\r\n") == text.npos;
}

// Changes ASCII letters only and does not depend on the locale. The bytes of longer UTF-8
// characters lie outside A to Z and pass unchanged.
std::string Lower(std::string text)
{
    std::ranges::transform(text, text.begin(),
                           [](char c) { return c >= 'A' && c <= 'Z' ? char(c + 32) : c; });
    return text;
}

// What our texts take for a colour; none for anything else, which they would show as letters.
std::optional<std::string> ColorCode(const std::string& wanted)
{
    if (auto known = HTML_COLOR_CODES.find(Lower(wanted)); known != HTML_COLOR_CODES.end()) {
        constexpr const char* DIGITS = "0123456789abcdef";
        std::string code = "#";
        // Takes four bits at a time from the top, so leading zeros are kept: navy, 0x000080,
        // becomes "#000080".
        for (int shift = 20; shift >= 0; shift -= 4)
            code += DIGITS[known->second >> shift & 15];
        return code;
    }
    // A code has 3, 6 or 8 hex digits after the '#', which makes sizes of 4, 7 and 9. "#fa0"
    // passes, while "#12345" and "#ggg" do not.
    const bool is_code = wanted.starts_with('#') &&
                         wanted.find_first_not_of("0123456789abcdefABCDEF", 1) == wanted.npos &&
                         (wanted.size() == 4 || wanted.size() == 7 || wanted.size() == 9);
    // These go out as they were written. The word "grey" is not in the table, so it has to be let
    // through here.
    if (is_code || wanted == "grey")
        return wanted;
    return std::nullopt;
}

// Holds the state of one walk over one document. RecPrint and PrintElement call each other down
// the tree, and an element that changes the style or the numbering puts the old value back when it
// is done. The text flags are not put back, since they describe the end of the output so far.
class Conversion {
public:
    // A font size of 0 or less turns blocks off: breaks become single spaces, and font elements
    // give only their contents. The bold and italic passed in count as already in force, so no
    // tags are written for them.
    Conversion(int html_font_size, bool bold, bool italic, float richtext_font_size)
        : blocks(html_font_size > 0), current_html_font_size(html_font_size),
          default_richtext_font_size(richtext_font_size), current_html_bold(bold),
          current_html_italic(italic)
    {
    }

    // The node passed in is not printed itself, only its children in order. Comments and other
    // kinds of node match neither case and leave nothing in the output.
    void RecPrint(const xmlNode* parent)
    {
        for (const xmlNode* node = parent->children; node; node = node->next)
            if (node->type == XML_TEXT_NODE)
                PrintText(reinterpret_cast<const char*>(node->content));
            else if (node->type == XML_ELEMENT_NODE)
                PrintElement(*node);
    }

    std::string sb;

private:
    void PrintText(const char* text)
    {
        // Escaping comes before the text joins the output, so a '<' in the content cannot be
        // mistaken for one of the tags written here. A line feed in the source is mere white space
        // in HTML; real breaks come from elements.
        std::string shown = HtmlToRichText::Escape(text);
        std::ranges::replace(shown, '\n', ' ');
        sb += shown;
        // A text node counts as text even if it holds nothing but blanks.
        any_paragraph_text = any_line_text = true;
    }

    void PrintElement(const xmlNode& element)
    {
        const std::string name = Lower(reinterpret_cast<const char*>(element.name));
        const bool breaks_line =
            name == "br" || name == "p" || name == "ul" || name == "ol" || name == "li";
        // Both names share one flag and one tag, so underlined text comes out bold, and a u inside
        // a b adds nothing.
        if (name == "b" || name == "u")
            PrintStyled(element, current_html_bold, "b");
        else if (name == "i" || name == "em")
            PrintStyled(element, current_html_italic, "i");
        else if (blocks && name == "font")
            PrintFont(element);
        else if (blocks && name == "li")
            PrintItem(element);
        else if (blocks && breaks_line && name != "br")
            PrintBlock(element, name);
        else {
            // With blocks on, br is the one breaking element that gets here, as the branches above
            // take the others. With blocks off, they all come here and put one space before their
            // contents.
            if (breaks_line)
                sb += blocks ? '\n' : ' ';
            // The line was just ended, so a list item that follows must not end it again through
            // BreakLine.
            if (name == "br")
                any_line_text = false;
            // An element without a case of its own, such as div or the html and body around it, is
            // transparent: its contents are printed and its tag is dropped.
            RecPrint(&element);
        }
    }

    // in_force refers to the member for this style, so the elements printed inside see the change.
    // Nested use writes one pair of tags: a b around "a" and a u around "b" give "<b>ab</b>".
    void PrintStyled(const xmlNode& element, bool& in_force, const std::string& tag)
    {
        if (in_force)
            return RecPrint(&element);
        in_force = true;
        sb += "<" + tag + ">";
        RecPrint(&element);
        sb += "</" + tag + ">";
        in_force = false;
    }

    void PrintFont(const xmlNode& element)
    {
        // Example: size "+1" at HTML size 3 gives 4. With a default rich text size of 12 that is
        // 12 / 12 * 17.5, rounded to 18, so "<size=18>" is written.
        const std::string size = Attribute(element, "size");
        const auto color = ColorCode(Attribute(element, "color"));
        // Kept for the end of the element, so a relative size counts from the enclosing font and
        // what follows is not affected.
        const int old_size = current_html_font_size;
        if (!Blank(size)) {
            current_html_font_size = NewSize(size);
            sb += "<size=" +
                  NumberText(HtmlToRichText::GetRichTextSize(current_html_font_size,
                                                             default_richtext_font_size)) +
                  ">";
        }
        if (color)
            sb += "<color=" + *color + ">";
        RecPrint(&element);
        // Closed in the reverse order of opening, so that the tags nest. The conditions must match
        // those above, or a tag would stay open or be closed twice.
        if (color)
            sb += "</color>";
        if (!Blank(size))
            sb += "</size>";
        current_html_font_size = old_size;
    }
    int NewSize(std::string_view wanted) const // "+1", "-1" or "3"
    {
        const bool larger = wanted.starts_with('+'), smaller = wanted.starts_with('-');
        // The condition is 0 or 1 and so skips exactly the sign, if there is one. Text that is no
        // number leaves the current size.
        const auto number = ParseInt(wanted.substr(larger || smaller));
        int64_t size = current_html_font_size;
        if (number)
            size = larger ? size + *number : smaller ? size - *number : *number;
        // The clamp keeps the result a valid index into the table: "+9" at size 3 gives 12 and
        // ends at 7, and "-9" ends at 1.
        return int(std::clamp<int64_t>(size, 1, HTML_FONT_SIZE.size() - 1));
    }

    void PrintBlock(const xmlNode& element, const std::string& name)
    {
        BreakParagraph();
        // A nested list has its own count, and the outer one goes on afterwards. If item 1 of an
        // ordered list holds a ul, 2 is saved here, the inner items get bullets, and the next
        // outer item is number 2. A p leaves the numbering alone.
        const int outer_item = next_ordered_item;
        if (name != "p")
            next_ordered_item = name == "ol" ? 1 : 0;
        RecPrint(&element);
        BreakParagraph();
        next_ordered_item = outer_item;
    }
    // Breaks the line before and after, but BreakLine does nothing on an empty line, so
    // neighbouring items are one line feed apart and not two.
    void PrintItem(const xmlNode& element)
    {
        BreakLine();
        if (next_ordered_item != 0)
            sb += "  " + NumberText(next_ordered_item++) + ".  ";
        else
            sb += "  ● ";
        // The marker counts as text, so even an empty item ends its line.
        any_paragraph_text = any_line_text = true;
        RecPrint(&element);
        BreakLine();
    }

    // Writes a gap only if text came since the last one, so the end of one block and the start of
    // the next share it. Two p elements with "a" and "b" give "a", two line feeds, "b" and two
    // line feeds, with nothing in front.
    void BreakParagraph()
    {
        if (any_paragraph_text)
            sb += "\n\n";
        any_paragraph_text = any_line_text = false;
    }
    // Leaves any_paragraph_text as it is, because the paragraph still has text and needs its gap
    // at the end.
    void BreakLine()
    {
        if (any_line_text)
            sb += '\n';
        any_line_text = false;
    }

    const bool blocks; // else all in one line
    // Follows the enclosing font element, and starts as the default size that relative sizes count
    // from.
    int current_html_font_size;
    const float default_richtext_font_size;
    bool current_html_bold, current_html_italic;
    bool any_paragraph_text = false, any_line_text = false;
    // The number of the next item while inside an ol. PrintItem raises it before it prints the
    // contents, so nested blocks save the raised value.
    int next_ordered_item = 0; // 0: no numbers
};

} // namespace

// Scales the table so that HTML size 2 gives the default itself: with a default of 24, size 3
// gives 24 / 12 * 15 = 30. An index outside 0 to 7 makes at() throw std::out_of_range; a negative
// size does too, as it becomes a huge size_t.
int HtmlToRichText::GetRichTextSize(int html_font_size, float default_richtext_font_size)
{
    const float size =
        default_richtext_font_size / HTML_FONT_SIZE[2] * HTML_FONT_SIZE.at(size_t(html_font_size));
    return ToInt(RoundEven(double(size)));
}

std::string HtmlToRichText::ConvertHtmlToRichText(const std::string& html,
                                                  int default_html_font_size,
                                                  bool default_html_bold, bool default_html_italic,
                                                  float default_richtext_font_size)
{
    // Without the frame the parser adds paragraphs and drops blanks.
    const std::string framed = "<div>" + ToUtf8(ToUtf16(html)) + "</div>";
    // Broken markup is repaired as far as possible and without messages, nothing is fetched from
    // the network, and no doctype is added where the input has none.
    constexpr int OPTIONS = HTML_PARSE_RECOVER | HTML_PARSE_NOERROR | HTML_PARSE_NOWARNING |
                            HTML_PARSE_NONET | HTML_PARSE_NODEFDTD;
    // The parser takes the length as an int, hence the checked conversion from size_t.
    const std::unique_ptr<xmlDoc, FreeDocument> document(htmlReadMemory(
        framed.data(), CheckedInt(double(framed.size())), nullptr, "UTF-8", OPTIONS));
    Conversion conversion(default_html_font_size, default_html_bold, default_html_italic,
                          default_richtext_font_size);
    // Without a document the result is an empty string. libxml2 lays out xmlDoc and xmlNode alike
    // in their first fields, children among them, so the walk can start at the document.
    if (document)
        conversion.RecPrint(reinterpret_cast<const xmlNode*>(document.get()));
    // A member is not moved implicitly on return, so without std::move the text would be copied.
    return std::move(conversion.sb);
}

// Expects finished rich text and does not escape it. Bold goes around italic and size around both:
// "a" in bold at HTML size 2 with a default of 12 gives "<size=12><b>a</b></size>".
std::string HtmlToRichText::AddForcedDefaults(const std::string& richtext, int html_font_size,
                                              bool html_bold, bool html_italic,
                                              float richtext_font_size)
{
    std::string text = richtext;
    if (html_italic)
        text = "<i>" + text + "</i>";
    if (html_bold)
        text = "<b>" + text + "</b>";
    return "<size=" + NumberText(GetRichTextSize(html_font_size, richtext_font_size)) + ">" + text +
           "</size>";
}

// Both steps must get the same defaults. The conversion leaves out bold or italic tags that are
// already in force, and the wrapper supplies them once around the whole text.
std::string HtmlToRichText::HtmlWithForcedDefaults(const std::string& html,
                                                   int forced_html_font_size, bool forced_html_bold,
                                                   bool forced_html_italic,
                                                   float richtext_font_size)
{
    return AddForcedDefaults(ConvertHtmlToRichText(html, forced_html_font_size, forced_html_bold,
                                                   forced_html_italic, richtext_font_size),
                             forced_html_font_size, forced_html_bold, forced_html_italic,
                             richtext_font_size);
}

// Works on single bytes, which is enough for UTF-8, since the byte of '<' does not occur inside a
// longer character. "<b>" in the content therefore shows as letters instead of switching to bold.
std::string HtmlToRichText::Escape(std::string_view raw_input)
{
    std::string escaped;
    for (char letter : raw_input) {
        escaped += letter;
        if (letter == '<')
            escaped += "\u200B"; // has no width, but ends the tag
    }
    return escaped;
}
