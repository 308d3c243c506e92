#pragma once
// Breaks a text with markup into lines and places its letters. Works from the top and stops at the
// height that is asked for, so a text of megabytes costs no more than the page that shows.

#include <vector>

#include "engine/ui/Font.h"
#include "engine/ui/Text.h"

namespace engine {

struct PlacedLetter {
    char32_t letter = 0;
    float x = 0, width = 0; // from the line's left end
    float size = 0;
    Color color;
    bool bold = false, italic = false;
    bool to_left = false; // runs from right to left
    int unit = 0;         // where it stands in the text, in UTF-16 units
};
struct PlacedGlyph {
    Glyph glyph;
    float x = 0, y = 0; // of the pen, from the line's left end and base line
    int letter = 0;     // that it belongs to, counted in the line
};
struct TextLine {
    int first = 0, count = 0;        // letters
    std::vector<PlacedGlyph> glyphs; // none: one for each letter, at its place
    float top = 0, height = 0;       // from the upper end of the text, downwards
    float base = 0, width = 0;  // base line from the upper end; blanks at a broken end don't count
    int unit = 0, end_unit = 0; // the text that it shows, in UTF-16 units, without the line break
};
struct LaidText {
    std::vector<PlacedLetter> letters;
    std::vector<TextLine> lines;
    Vector2 size{0};
};
// width 0: lines end only where the text says so.
LaidText LayOut(std::string_view text, const TextStyle& style, Color color, float width,
                float height = 1e9f);
// Leaves out what has no room, and ends in "…" then.
LaidText LayOutWithDots(std::string_view text, const TextStyle& style, Color color, Vector2 room);
// Into the area; of the space that is left over, `shares` lies left of and above the text.
struct Painting;
void PaintLetters(Painting& into, const LaidText& laid, Ref<Material> material, Rect area,
                  Vector2 shares);

} // namespace engine
