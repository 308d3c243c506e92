#pragma once
// Text on canvases and in space.
//
// With `rich`, the tags b, i, size and color (#rgb, #rrggbb, #rrggbbaa or a name, quoted or not)
// change the look of what they enclose. A "<" that opens none of them is shown as it is.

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
    bool dots = false; // what has no room in the rectangle is left out, and "…" stands there
    bool operator==(const TextStyle&) const = default;
};

struct LaidText;
class Text : public Graphic {
public:
    std::string text;
    TextStyle style;
    Vector2 Preferred(Vector2 within) const; // size of the present text inside that extent

    // The letters as they are painted, in the units and from the pivot of the rectangle: where
    // carets and selections stand.
    struct Laid {
        std::vector<Rect>
            letters;            // pen position and line; less than 0 wide where it runs to the left
        std::vector<int> units; // where it stands in the text, in UTF-16 units
        std::vector<Rect> lines;    // one at least
        std::vector<int> line_ends; // the unit behind the last one shown in the line
    };
    Laid Where() const;

protected:
    friend class CanvasPainter;
    bool LooksDifferent() override;
    void Paint(Painting& into) override;
    bool TakeNewText(); // true once after each change

private:
    std::string painted, sized;
    TextStyle painted_style, sized_style;
    bool sized_once = false;
};

class TextMesh : public Component { // text in space, beside a MeshRenderer that holds its font
public:                             // material; a letter is `size` units high
    std::string text;
    TextStyle style; // its alignment says where the object's origin lies
    Color color{1, 1, 1, 1};
    Vector2 Size() const;

    void OnCreated() override;
    void OnDestroyed() override;

private:
    friend void BuildTextMeshes();
    void Build();
    std::string built;
    TextStyle built_style;
    Color built_color;
    bool made = false;
    Owned<Mesh> mesh;
};

// Of a text without an object; width 0: no line breaks of its own.
Vector2 Measure(std::string_view text, const TextStyle& style, float width = 0);
int Advance(char32_t letter, int size); // whole units; 0 for a letter that the font lacks

BOOST_DESCRIBE_STRUCT(TextStyle, (), (size, align, rich, bold, italic, wrap, dots))
BOOST_DESCRIBE_STRUCT(Text, (Graphic), (text, style))
BOOST_DESCRIBE_STRUCT(TextMesh, (Component), (text, style, color))

} // namespace engine
