#pragma once
// The one typeface of the program, in regular and bold: how wide its letters are, and a texture
// that holds them as distance fields, so that a letter drawn once is crisp at every size and
// distance.

#include "engine/gpu/Texture.h"

namespace engine {

struct LetterShape {
    bool present = false;       // the font has it; its box is shown otherwise
    float advance = 0;          // all lengths in parts of the font size
    float left = 0, bottom = 0; // of the picture, from the pen on the base line
    float width = 0, height = 0;
    Rect area; // in the texture, 0 to 1; empty for blanks
};

struct Font {
    static constexpr float ASCENT = 0.928f, LINE_HEIGHT = 1.164f;
    // Half the width, in parts of the font size, of the band in which the distance runs from 0
    // to 1.
    static constexpr float SPREAD = 8.0f / 48;

    static bool Has(char32_t letter);
    static float LetterAdvance(char32_t letter, bool bold); // in parts of the font size
    static LetterShape Letter(char32_t letter,
                              bool bold); // draws it into the texture if it isn't there
    static Ref<Texture> Letters();        // the texture with all letters asked for so far
};

} // namespace engine
