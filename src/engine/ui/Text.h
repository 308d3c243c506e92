#pragma once
// Text on canvases and in space.

#include <string>
#include <string_view>

#include "engine/ui/Canvas.h"

namespace engine {

enum class Align {
    UpperLeft,
    UpperCenter,
    UpperRight,
    MiddleLeft,
    MiddleCenter,
    MiddleRight,
    LowerLeft,
    LowerCenter,
    LowerRight
};
struct TextStyle {
    int size = 14;
    Align align = Align::UpperLeft;
    bool rich = true, bold = false, italic = false, wrap = true;
};
class Text : public Graphic {
public:
    std::string text;
    TextStyle style;
    Vector2 Preferred(Vector2 within) const; // size of the present text inside that extent
};
class TextMesh
    : public Component { // text in space, beside a MeshRenderer that holds its font material
public:
    std::string text;
    TextStyle style;
    Color color;
    Vector2 Size() const;
};
Vector2 Measure(std::string_view text, const TextStyle& style,
                float width = 0);       // 0: no line breaks of its own
int Advance(char32_t letter, int size); // whole pixels; 0 for a letter that the font lacks

} // namespace engine
