#pragma once
// The typeface of the program, in regular and bold: how wide its letters are, and textures that
// hold them as distance fields, so that a letter drawn once is crisp at every size and distance.
//
// What DejaVu Sans lacks comes from Debian's Noto fonts, if they are installed (fonts-noto-core,
// fonts-noto-cjk). Any thread, except for the textures.

#include "engine/gpu/Texture.h"

struct hb_font_t;

namespace engine {

struct Glyph { // one picture of a font; a letter may have several, or share one with others
    int font = 0;
    uint32_t index = 0; // 0: the box that stands for letters that no font has
    auto operator<=>(const Glyph&) const = default;
};
struct GlyphShape {
    float left = 0,
          bottom = 0; // all lengths in parts of the font size, from the pen on the base line
    float width = 0, height = 0;
    Rect area;    // in the texture, 0 to 1; empty for blanks
    int page = 0; // the texture's number
};

struct Font {
    static constexpr float ASCENT = 0.928f, LINE_HEIGHT = 1.164f;
    // Half the width, in parts of the font size, of the band in which the distance runs from 0
    // to 1.
    static constexpr float SPREAD = 8.0f / 48;

    static Glyph Find(char32_t letter, bool bold);
    static float Advance(Glyph glyph); // in parts of the font size
    static hb_font_t* Shaper(int font);
    static GlyphShape Shape(Glyph glyph);  // draws it into a texture if it isn't there
    static Ref<Texture> Letters(int page); // with all that was drawn so far
};

} // namespace engine
