#include "engine/ui/TextShape.h"

#include <memory>

#include <hb.h>
#include <unicode/ubidi.h>
#include <unicode/uscript.h>

namespace engine {

bool NeedsShaping(char32_t letter)
{
    struct Range {
        char32_t first, last;
    };
    // Latin, Greek, Cyrillic, Armenian; Georgian; more Latin and Greek, with punctuation around the
    // invisible signs; symbols; Chinese, Japanese, Korean.
    constexpr Range SIMPLE[]{
        {0, 0x2ff},       {0x370, 0x58f},   {0x10a0, 0x10ff},  {0x1e00, 0x200a}, {0x2010, 0x2029},
        {0x202f, 0x205f}, {0x2070, 0x20cf}, {0x2100, 0xa4cf},  {0xac00, 0xd7a3}, {0xf900, 0xfaff},
        {0xff00, 0xffef}, {0xfffc, 0xffff}, {0x1f000, 0x3ffff}};
    for (auto [first, last] : SIMPLE)
        if (letter <= last)
            return letter < first;
    return true;
}

namespace {

struct Freer {
    void operator()(UBiDi* bidi) const { ubidi_close(bidi); }
    void operator()(hb_buffer_t* buffer) const { hb_buffer_destroy(buffer); }
};

class Shaper {
public:
    Shaper(std::span<PlacedLetter> line, std::vector<PlacedGlyph>& glyphs)
        : line(line), glyphs(glyphs), buffer(hb_buffer_create())
    {
    }

    // Letters from first to end, which all run the same way, from the pen on.
    void Run(size_t first, size_t end, bool to_left)
    {
        std::vector<std::pair<size_t, size_t>> pieces; // of one font and one script
        for (size_t i = first; i < end; ++i)
            if (pieces.empty() || !Fits(pieces.back().first, i))
                pieces.push_back({i, i + 1});
            else
                pieces.back().second = i + 1;
        if (to_left)
            std::reverse(pieces.begin(), pieces.end());
        for (auto [from, to] : pieces)
            Piece(from, to, to_left);
    }
    float pen = 0;

private:
    static UScriptCode ScriptOf(char32_t letter)
    {
        UErrorCode failure = U_ZERO_ERROR;
        return uscript_getScript(UChar32(letter), &failure);
    }
    static bool IsShared(UScriptCode script) // by all scripts: blanks, digits, marks
    {
        return script == USCRIPT_COMMON || script == USCRIPT_INHERITED;
    }
    bool Fits(size_t first, size_t next) const
    {
        const PlacedLetter &a = line[first], &b = line[next];
        UScriptCode script = ScriptOf(b.letter);
        int font = Font::Find(b.letter, b.bold).font;
        return a.size == b.size && a.bold == b.bold &&
               (font == Font::Find(a.letter, a.bold).font || script == USCRIPT_INHERITED) &&
               (IsShared(script) || script == ScriptOf(a.letter));
    }

    void Piece(size_t from, size_t to, bool to_left)
    {
        hb_buffer_t* text = buffer.get();
        hb_buffer_clear_contents(text);
        for (size_t i = from; i < to; ++i)
            hb_buffer_add(text, line[i].letter, unsigned(i));
        hb_buffer_set_content_type(text, HB_BUFFER_CONTENT_TYPE_UNICODE);
        hb_buffer_set_direction(text, to_left ? HB_DIRECTION_RTL : HB_DIRECTION_LTR);
        hb_buffer_guess_segment_properties(text);
        const int font = Font::Find(line[from].letter, line[from].bold).font;
        hb_font_t* shaper = Font::Shaper(font);
        hb_shape(shaper, text, nullptr, 0);

        const float unit = line[from].size / float(hb_face_get_upem(hb_font_get_face(shaper)));
        unsigned count = 0;
        const hb_glyph_info_t* infos = hb_buffer_get_glyph_infos(text, &count);
        const hb_glyph_position_t* places = hb_buffer_get_glyph_positions(text, &count);
        size_t after = to;
        for (unsigned i = 0; i < count;) {
            // What belongs together: a letter with its marks, or letters that share a glyph.
            const size_t cluster = infos[i].cluster;
            const float start = pen;
            for (; i < count && infos[i].cluster == cluster; ++i) {
                glyphs.push_back({{font, infos[i].codepoint},
                                  pen + float(places[i].x_offset) * unit,
                                  float(places[i].y_offset) * unit,
                                  int(cluster)});
                pen += float(places[i].x_advance) * unit;
            }
            const size_t end = to_left     ? std::exchange(after, cluster)
                               : i < count ? infos[i].cluster
                                           : to;
            Share(cluster, end, start, to_left);
        }
    }
    void Share(size_t first, size_t end, float start, bool to_left)
    {
        const float width = (pen - start) / float(end - first);
        for (size_t i = first; i < end; ++i) {
            const size_t place = to_left ? end - 1 - i : i - first;
            line[i].x = start + float(place) * width;
            line[i].width = width;
            line[i].to_left = to_left;
        }
    }

    std::span<PlacedLetter> line;
    std::vector<PlacedGlyph>& glyphs;
    std::unique_ptr<hb_buffer_t, Freer> buffer;
};

} // namespace

float ShapeLine(std::span<PlacedLetter> line, Reading& reading, std::vector<PlacedGlyph>& glyphs)
{
    std::u16string text;
    std::vector<size_t> letter_of; // by UTF-16 unit
    for (size_t i = 0; i < line.size(); ++i) {
        const char32_t letter = line[i].letter;
        if (letter > 0xffff)
            text += {char16_t(0xd7c0 + (letter >> 10)), char16_t(0xdc00 + (letter & 0x3ff))};
        else
            text += char16_t(letter);
        letter_of.resize(text.size(), i);
    }
    letter_of.push_back(line.size());
    if (reading == Reading::Unknown) {
        auto direction = ubidi_getBaseDirection(text.data(), int32_t(text.size()));
        reading = direction == UBIDI_RTL   ? Reading::RightToLeft
                  : direction == UBIDI_LTR ? Reading::LeftToRight
                                           : Reading::Unknown;
    }
    std::unique_ptr<UBiDi, Freer> bidi(ubidi_open());
    UErrorCode failure = U_ZERO_ERROR;
    ubidi_setPara(bidi.get(), text.data(), int32_t(text.size()),
                  reading == Reading::RightToLeft ? 1 : 0, nullptr, &failure);
    const int runs = ubidi_countRuns(bidi.get(), &failure);
    Shaper shaper(line, glyphs);
    if (U_FAILURE(failure)) { // out of memory: as it stands
        shaper.Run(0, line.size(), false);
        return shaper.pen;
    }
    for (int i = 0; i < runs; ++i) {
        int32_t first = 0, length = 0;
        const bool to_left = ubidi_getVisualRun(bidi.get(), i, &first, &length) == UBIDI_RTL;
        shaper.Run(letter_of[size_t(first)], letter_of[size_t(first + length)], to_left);
    }
    return shaper.pen;
}

} // namespace engine
