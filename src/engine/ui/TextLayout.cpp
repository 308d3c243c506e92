#include "engine/ui/TextLayout.h"

#include <charconv>

#include "engine/ui/TextShape.h"

namespace engine {
namespace {

struct Look {
    float size;
    Color color;
    bool bold, italic;
};
enum class Tag { Bold, Italic, Size, Color };
struct OpenTag {
    Tag tag;
    Look before;
};

struct NamedColor {
    std::string_view name;
    uint32_t rgb;
};
constexpr NamedColor NAMED_COLORS[] = {
    {"aqua", 0x00ffff},   {"black", 0x000000},     {"blue", 0x0000ff},    {"brown", 0xa52a2a},
    {"cyan", 0x00ffff},   {"darkblue", 0x0000a0},  {"fuchsia", 0xff00ff}, {"green", 0x008000},
    {"grey", 0x808080},   {"lightblue", 0xadd8e6}, {"lime", 0x00ff00},    {"magenta", 0xff00ff},
    {"maroon", 0x800000}, {"navy", 0x000080},      {"olive", 0x808000},   {"orange", 0xffa500},
    {"purple", 0x800080}, {"red", 0xff0000},       {"silver", 0xc0c0c0},  {"teal", 0x008080},
    {"white", 0xffffff},  {"yellow", 0xffff00}};

bool ReadColor(std::string_view text, Color& color)
{
    if (!text.empty() && text[0] == '#') {
        text.remove_prefix(1);
        uint32_t value = 0;
        auto read = std::from_chars(text.data(), text.data() + text.size(), value, 16);
        if (read.ec != std::errc() || read.ptr != text.data() + text.size())
            return false;
        auto channel = [&](int shift) { return float(value >> shift & 255) / 255; };
        if (text.size() == 3)
            color = {float(value >> 8 & 15) / 15, float(value >> 4 & 15) / 15,
                     float(value & 15) / 15, color.a};
        else if (text.size() == 6)
            color = {channel(16), channel(8), channel(0), color.a};
        else if (text.size() == 8)
            color = {channel(24), channel(16), channel(8), channel(0)};
        else
            return false;
        return true;
    }
    for (auto& named : NAMED_COLORS)
        if (named.name == text) {
            color = {float(named.rgb >> 16) / 255, float(named.rgb >> 8 & 255) / 255,
                     float(named.rgb & 255) / 255, color.a};
            return true;
        }
    return false;
}

// Walks over the text letter by letter and takes the markup out on the way.
class Reader {
public:
    static constexpr int TO_THE_END = std::numeric_limits<int>::max();
    // From `end_unit` on it gives "…" in place of the rest.
    Reader(std::string_view text, const TextStyle& style, Color color, int end_unit = TO_THE_END)
        : text(text), rich(style.rich), look{float(style.size), color, style.bold, style.italic},
          end_unit(end_unit)
    {
    }
    bool Next(PlacedLetter& into)
    {
        while (rich && at < text.size() && text[at] == '<')
            if (!TakeTag())
                break;
        if (at >= text.size())
            return false;
        into.unit = unit;
        const bool ends = unit >= end_unit;
        into.letter = ends ? U'…' : TakeLetter();
        if (ends)
            at = text.size();
        into.size = look.size;
        into.color = look.color;
        into.bold = look.bold;
        into.italic = look.italic;
        return true;
    }
    int Unit() const { return unit; }

private:
    char32_t TakeLetter()
    {
        auto byte = [&](size_t i) { return i < text.size() ? uint8_t(text[i]) : uint8_t{0}; };
        uint8_t first = byte(at);
        int length = first < 0x80       ? 1
                     : first >> 5 == 6  ? 2
                     : first >> 4 == 14 ? 3
                     : first >> 3 == 30 ? 4
                                        : 0;
        char32_t letter = length == 1   ? first
                          : length == 2 ? first & 0x1f
                          : length == 3 ? first & 0x0f
                                        : first & 0x07;
        for (int i = 1; i < length; ++i) {
            if (byte(at + size_t(i)) >> 6 != 2) {
                length = 0;
                break;
            }
            letter = letter << 6 | (byte(at + size_t(i)) & 0x3f);
        }
        if (length == 0) { // not UTF-8: one sign for each bad byte
            length = 1;
            letter = 0xfffd;
        }
        at += size_t(length);
        unit += letter > 0xffff ? 2 : 1;
        return letter;
    }

    bool TakeTag()
    {
        auto end = text.substr(at, 64).find('>');
        if (end == std::string_view::npos)
            return false;
        auto inside = text.substr(at + 1, end - 1);
        auto equals = inside.find('=');
        auto name = inside.substr(0, equals);
        auto value =
            equals == std::string_view::npos ? std::string_view() : inside.substr(equals + 1);
        if (value.size() >= 2 && (value.front() == '"' || value.front() == '\'') &&
            value.back() == value.front())
            value = value.substr(1, value.size() - 2);
        Look changed = look;
        Tag tag;
        bool closing = !name.empty() && name[0] == '/';
        if (closing)
            name.remove_prefix(1);
        if (name == "b")
            tag = Tag::Bold, changed.bold = true;
        else if (name == "i")
            tag = Tag::Italic, changed.italic = true;
        else if (name == "size")
            tag = Tag::Size;
        else if (name == "color")
            tag = Tag::Color;
        else
            return false;
        if (closing) {
            if (open.empty() || open.back().tag != tag)
                return false;
            look = open.back().before;
            open.pop_back();
        } else {
            if (tag == Tag::Size) {
                int size = 0;
                auto read = std::from_chars(value.data(), value.data() + value.size(), size);
                if (read.ec != std::errc() || read.ptr != value.data() + value.size() || size < 1 ||
                    size > 1000)
                    return false;
                changed.size = float(size);
            }
            if (tag == Tag::Color && !ReadColor(value, changed.color))
                return false;
            open.push_back({tag, look});
            look = changed;
        }
        at += end + 1;
        unit += int(end) + 1; // tags are plain ASCII
        return true;
    }

    std::string_view text;
    bool rich;
    Look look;
    int end_unit;
    size_t at = 0;
    int unit = 0;
    std::vector<OpenTag> open;
};

float AdvanceOf(const PlacedLetter& letter)
{
    const float width = Font::Advance(Font::Find(letter.letter, letter.bold)) * letter.size;
    // Shaped ones aren't rounded, and a line that seems too wide is measured again.
    return NeedsShaping(letter.letter) ? std::ceil(width) : std::nearbyint(width);
}

bool IsBlank(char32_t letter)
{
    return letter == ' ' || letter == '\t' || letter == 0x200b;
}
// Chinese and Japanese put no blanks between words, so their lines end after any letter, but not
// before a mark that closes something.
bool StandsAlone(char32_t letter)
{
    return (letter >= 0x2e80 && letter <= 0xa4cf) || (letter >= 0xf900 && letter <= 0xfaff) ||
           (letter >= 0x20000 && letter <= 0x3ffff);
}
bool Closes(char32_t letter)
{
    constexpr std::u32string_view CLOSING = U"、。〉》」』】〕！），．：；？ー";
    return CLOSING.find(letter) != CLOSING.npos;
}

bool EndsWord(char32_t letter)
{
    return IsBlank(letter) || letter == '\r' || letter == '\n' || StandsAlone(letter);
}

class Breaker {
public:
    Breaker(const TextStyle& style, float width) : style(style), width(width) {}

    // False when the text needs no more lines.
    void Run(Reader& reader, float height)
    {
        StartLine(0);
        PlacedLetter letter;
        while (reader.Next(letter)) {
            if (letter.letter == '\r')
                continue;
            if (letter.letter == '\n') {
                EndLine(laid.letters.size(), letter.unit);
                if (top >= height)
                    return Finish();
                reading = Reading::Unknown;
                StartLine(reader.Unit());
                continue;
            }
            float advance =
                letter.letter == '\t' ? AdvanceOf({' ', 0, letter.size}) * 4 : AdvanceOf(letter);
            if (alone && !Closes(letter.letter))
                break_after = laid.letters.size();
            alone = StandsAlone(letter.letter);
            const bool blank = IsBlank(letter.letter);
            if (width > 0 && !blank && pen + advance > width && laid.letters.size() > first &&
                !FitsJoined(letter, reader)) {
                size_t cut = break_after > first ? break_after : laid.letters.size();
                int cut_unit = cut < laid.letters.size() ? laid.letters[cut].unit : letter.unit;
                std::vector<PlacedLetter> carried(laid.letters.begin() + ptrdiff_t(cut),
                                                  laid.letters.end());
                laid.letters.resize(cut);
                EndLine(cut, cut_unit);
                if (top >= height)
                    return Finish();
                StartLine(cut_unit);
                for (auto& moved : carried)
                    Place(moved, moved.width);
            }
            Place(letter, advance);
            if (blank)
                break_after = laid.letters.size();
        }
        EndLine(laid.letters.size(), reader.Unit());
        Finish();
    }
    LaidText laid;

private:
    void StartLine(int unit)
    {
        first = break_after = laid.letters.size();
        pen = 0;
        line_size = 0;
        needs_shaping = alone = false;
        times_joined = 0;
        line = {};
        line.unit = unit;
    }
    void Place(PlacedLetter letter, float advance)
    {
        letter.x = pen;
        letter.width = advance;
        pen += advance;
        needs_shaping |= NeedsShaping(letter.letter);
        line_size = std::max(line_size, letter.size);
        laid.letters.push_back(letter);
    }
    // Letters that join are narrower than one by one, so a word that seems too wide may fit. The
    // pen goes back by what its letters will save.
    bool FitsJoined(const PlacedLetter& next, Reader ahead)
    {
        constexpr int ENOUGH = 16;     // signs without a width would go on for ever
        constexpr size_t LONGEST = 64; // letters of a word
        if (!(needs_shaping || NeedsShaping(next.letter)) || ++times_joined > ENOUGH)
            return false;
        std::vector<PlacedLetter> word{next};
        for (PlacedLetter letter; word.size() < LONGEST && ahead.Next(letter);)
            if (EndsWord(letter.letter))
                break;
            else
                word.push_back(letter);
        if (Join(word))
            return true;
        const bool starts_line = break_after == first; // then it breaks inside
        return starts_line && Join({next});
    }
    bool Join(const std::vector<PlacedLetter>& more) // false: too wide
    {
        std::vector letters(laid.letters.begin() + ptrdiff_t(first), laid.letters.end());
        letters.insert(letters.end(), more.begin(), more.end());
        Reading same = reading;
        std::vector<PlacedGlyph> glyphs;
        const float joined = ShapeLine(letters, same, glyphs);
        if (joined > width)
            return false;
        pen = joined;
        for (const PlacedLetter& letter : more)
            pen -= AdvanceOf(letter);
        return true;
    }
    void EndLine(size_t end, int end_unit)
    {
        if (line_size == 0)
            line_size = float(style.size);
        line.first = int(first);
        line.count = int(end - first);
        line.top = top;
        line.height = std::ceil(line_size * Font::LINE_HEIGHT);
        line.base = top + std::nearbyint(line_size * Font::ASCENT);
        line.end_unit = end_unit;
        while (end > first && laid.letters[end - 1].letter == ' ')
            --end; // these don't count
        std::span shown(laid.letters.data() + first, end - first);
        if (needs_shaping)
            line.width = ShapeLine(shown, reading, line.glyphs);
        else if (!shown.empty())
            line.width = shown.back().x + shown.back().width;
        top += line.height;
        laid.size.x = std::max(laid.size.x, line.width);
        laid.lines.push_back(line);
    }
    void Finish() { laid.size.y = top; }

    const TextStyle& style;
    float width, pen = 0, top = 0, line_size = 0;
    size_t first = 0, break_after = 0;
    bool needs_shaping = false, alone = false;
    int times_joined = 0; // letters of this line, to see whether they fit
    Reading reading = Reading::Unknown;
    TextLine line;
};

} // namespace

LaidText LayOut(std::string_view text, const TextStyle& style, Color color, float width,
                float height)
{
    Reader reader(text, style, color);
    Breaker breaker(style, style.wrap ? width : 0);
    breaker.Run(reader, height);
    return std::move(breaker.laid);
}

LaidText LayOutWithDots(std::string_view text, const TextStyle& style, Color color, Vector2 room)
{
    auto lay_out = [&](int end_unit) {
        Reader reader(text, style, color, end_unit);
        Breaker breaker(style, style.wrap ? room.x : 0);
        breaker.Run(reader, room.y + 1); // a line that has no room, if there is one
        return std::move(breaker.laid);
    };
    auto fits = [&](const LaidText& laid) {
        constexpr float TOLERANCE = 0.5f; // of a unit
        return laid.size.x <= room.x + TOLERANCE && laid.size.y <= room.y + TOLERANCE;
    };
    LaidText all = lay_out(Reader::TO_THE_END);
    if (fits(all))
        return all;
    auto first_letters = [&](size_t count) {
        return lay_out(count > 0 ? all.letters[count - 1].unit + 1 : 0);
    };
    size_t fitting = 0, too_many = all.letters.size() + 1;
    while (fitting + 1 < too_many) {
        const size_t middle = (fitting + too_many) / 2;
        (fits(first_letters(middle)) ? fitting : too_many) = middle;
    }
    // Behind a whole word, if there is one.
    auto ends_word = [&](size_t count) {
        return count == all.letters.size() || all.letters[count].letter == ' ';
    };
    size_t count = fitting;
    while (count > 0 && !ends_word(count))
        --count;
    while (count > 0 && all.letters[count - 1].letter == ' ')
        --count;
    return first_letters(count > 0 ? count : fitting);
}

Vector2 Measure(std::string_view text, const TextStyle& style, float width)
{
    return LayOut(text, style, {}, width).size;
}

int Advance(char32_t letter, int size)
{
    const Glyph glyph = Font::Find(letter, false);
    return glyph.index ? int(std::nearbyint(Font::Advance(glyph) * float(size))) : 0;
}

} // namespace engine
