#include "engine/ui/Font.h"

#include <mutex>
#include <stdexcept>
#include <unordered_map>

#include <ft2build.h>
#include FT_FREETYPE_H
#include FT_MODULE_H

#include "engine/platform/Preferences.h"

namespace engine {
namespace {

constexpr int PIXELS = 48; // height at which letters are drawn into the texture
constexpr int SPREAD_PIXELS = 8;
constexpr int SIDE = 1024;

struct Face {
    FT_Face face = nullptr;
    std::unordered_map<char32_t, LetterShape> drawn;
    std::unordered_map<char32_t, float> advances;
};

// FreeType faces aren't safe for several threads, and texts are measured on any.
class Typeface {
public:
    Typeface()
    {
        if (FT_Init_FreeType(&library))
            throw std::runtime_error("FreeType doesn't start");
        int spread = SPREAD_PIXELS;
        FT_Property_Set(library, "sdf", "spread", &spread);
        FT_Property_Set(library, "bsdf", "spread", &spread);
        auto folder = Settings::Get("font_folder", "/usr/share/fonts/truetype/dejavu");
        Open(faces[0], folder + "/DejaVuSans.ttf");
        Open(faces[1], folder + "/DejaVuSans-Bold.ttf");
        letters.width = letters.height = SIDE;
        letters.format = Format::R8;
        letters.pixels.assign(size_t{SIDE} * SIDE, 0);
    }

    float Advance(char32_t letter, bool bold)
    {
        Face& face = faces[bold];
        if (auto found = face.advances.find(letter); found != face.advances.end())
            return found->second;
        auto glyph = FT_Get_Char_Index(face.face, letter);
        if (FT_Load_Glyph(face.face, glyph, FT_LOAD_NO_SCALE))
            return 0;
        float advance = float(face.face->glyph->advance.x) / float(face.face->units_per_EM);
        return face.advances[letter] = advance;
    }

    bool Has(char32_t letter, bool bold)
    {
        return FT_Get_Char_Index(faces[bold].face, letter) != 0;
    }

    LetterShape Letter(char32_t letter, bool bold)
    {
        Face& face = faces[bold];
        if (auto found = face.drawn.find(letter); found != face.drawn.end())
            return found->second;
        LetterShape shape;
        shape.present = Has(letter, bold);
        shape.advance = Advance(letter, bold);
        DrawLetter(face.face, letter, shape);
        return face.drawn[letter] = shape;
    }

    Image letters; // bottom row first
    bool changed = true;
    Ref<Texture> texture;
    std::mutex lock;

private:
    void Open(Face& face, const std::string& file)
    {
        if (FT_New_Face(library, file.c_str(), 0, &face.face))
            throw std::runtime_error("the font " + file + " can't be read");
        FT_Set_Pixel_Sizes(face.face, 0, PIXELS);
    }

    void DrawLetter(FT_Face face, char32_t letter, LetterShape& shape)
    {
        if (FT_Load_Glyph(face, FT_Get_Char_Index(face, letter), FT_LOAD_NO_HINTING) ||
            face->glyph->outline.n_points == 0 || FT_Render_Glyph(face->glyph, FT_RENDER_MODE_SDF))
            return;
        const FT_Bitmap& bitmap = face->glyph->bitmap;
        int width = int(bitmap.width), height = int(bitmap.rows);
        if (pen_x + width + 1 > SIDE) {
            pen_x = 1;
            pen_y += row_height + 1;
            row_height = 0;
        }
        if (pen_y + height + 1 > SIDE || width + 2 > SIDE)
            return; // the texture is full: further letters stay blank
        for (int y = 0; y < height; ++y)
            for (int x = 0; x < width; ++x)
                letters.pixels[size_t(pen_y + height - 1 - y) * SIDE + size_t(pen_x + x)] =
                    bitmap.buffer[y * bitmap.pitch + x];
        shape.left = float(face->glyph->bitmap_left) / PIXELS;
        shape.bottom = float(face->glyph->bitmap_top - height) / PIXELS;
        shape.width = float(width) / PIXELS;
        shape.height = float(height) / PIXELS;
        shape.area = {float(pen_x) / SIDE, float(pen_y) / SIDE, float(width) / SIDE,
                      float(height) / SIDE};
        pen_x += width + 1;
        row_height = std::max(row_height, height);
        changed = true;
    }

    FT_Library library = nullptr;
    Face faces[2];
    int pen_x = 1, pen_y = 1, row_height = 0;
};

Typeface& TheTypeface()
{
    static Typeface typeface;
    return typeface;
}

} // namespace

bool Font::Has(char32_t letter)
{
    Typeface& face = TheTypeface();
    std::lock_guard guard(face.lock);
    return face.Has(letter, false);
}

float Font::LetterAdvance(char32_t letter, bool bold)
{
    Typeface& face = TheTypeface();
    std::lock_guard guard(face.lock);
    return face.Advance(letter, bold);
}

LetterShape Font::Letter(char32_t letter, bool bold)
{
    Typeface& face = TheTypeface();
    std::lock_guard guard(face.lock);
    return face.Letter(letter, bold);
}

Ref<Texture> Font::Letters()
{
    Typeface& face = TheTypeface();
    std::lock_guard guard(face.lock);
    if (!face.texture) {
        face.texture = Texture::Create(face.letters, true, false);
        face.texture->wrap_u = face.texture->wrap_v = Wrap::Clamp;
        face.texture->filter = Filter::Trilinear;
    } else if (face.changed) {
        face.texture->Replace(face.letters);
    }
    face.changed = false;
    return face.texture;
}

} // namespace engine
