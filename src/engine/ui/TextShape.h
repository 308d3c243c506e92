#pragma once
// Scripts whose letters join, stack or run from right to left. One line at a time; any thread.

#include <span>

#include "engine/ui/TextLayout.h"

namespace engine {

bool NeedsShaping(char32_t letter); // most letters simply stand one after the other

enum class Reading { Unknown, LeftToRight, RightToLeft }; // of a paragraph, by its first letters
// Says where the letters of the line stand, and appends the glyphs to paint. Gives the line's
// width.
float ShapeLine(std::span<PlacedLetter> line, Reading& reading, std::vector<PlacedGlyph>& glyphs);

} // namespace engine
