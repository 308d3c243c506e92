/*
 * Finds the font that holds a letter, measures it, and draws it on demand as a distance field into
 * texture pages. Callers use the Font functions, which hold the lock of the one Typeface for the
 * length of a call; Typeface's own methods don't lock. Find turns a letter into a Glyph, which
 * Advance and Shape then take. Shape draws a glyph once and packs it into the last page, and
 * Letters uploads a page that has changed since. So Shape has to come before Letters, or the
 * texture may lack the letter.
 */
#include "engine/ui/Font.h"

#include <filesystem>
#include <map>
#include <mutex>
#include <stdexcept>
#include <unordered_map>

#include <ft2build.h>
#include FT_FREETYPE_H
#include <hb-ot.h>
#include <unicode/uloc.h>
#include <unicode/uscript.h>

#include "engine/platform/Preferences.h"

namespace engine {
namespace {

constexpr int PIXELS = 48; // height at which letters are drawn into the texture
// Font::SPREAD repeats this over PIXELS as 8/48. The two must change together, or distances would
// be read at the wrong scale.
constexpr int SPREAD_PIXELS = 8;
constexpr int SIDE = 1024;

// Key of Typeface::others. Comparing the place as well keeps two faces of one .ttc file apart.
struct FontFile {
    std::string name;
    int place = 0; // in a file of several
    auto operator<=>(const FontFile&) const = default;
};
// The Noto font of a script.
FontFile NotoFont(UScriptCode script, bool bold)
{
    const std::string weight = bold ? "-Bold" : "-Regular";
    switch (script) {
    case USCRIPT_HAN:
    case USCRIPT_HIRAGANA:
    case USCRIPT_KATAKANA:
    case USCRIPT_HANGUL:
    case USCRIPT_BOPOMOFO: {
        // One file for all, in which the forms of the user's language are chosen by its number.
        const std::string language = uloc_getDefault();
        auto speaks = [&](const char* start) { return language.starts_with(start); };
        // The first match wins, and en_US falls through to 2. Open gives the number to both
        // FreeType and HarfBuzz, so that the two read the same face of the file.
        int place = speaks("ja")                         ? 0
                    : speaks("ko")                       ? 1
                    : speaks("zh_TW") || speaks("zh_Ha") ? 3
                                                         : 2;
        return {"opentype/noto/NotoSansCJK" + weight + ".ttc", place};
    }
    // ICU's names join words by underscores, the file names don't: Old_Italic gives
    // NotoSansOldItalic-Regular.ttf. If no such file is installed, Open returns -1 and Find tries
    // its next candidate.
    default:
        std::string name = uscript_getName(script);
        std::erase(name, '_');
        return {"truetype/noto/NotoSans" + name + weight + ".ttf"};
    }
}

// How far each pixel lies from the letter's edge: 255 deep inside, 0 far outside, with a border as
// wide as the spread. FreeType does this as well, but takes 9 ms for a Chinese letter, this 0.2.
Image DistanceField(const FT_Bitmap& bitmap)
{
    constexpr int REACH = SPREAD_PIXELS;
    constexpr float FAR = 1e6f;
    const int width = int(bitmap.width) + 2 * REACH, height = int(bitmap.rows) + 2 * REACH;
    // The border around the bitmap has no ink, so it starts as FAR from ink and at 0 from blank.
    auto squared_distances = [&](bool from_ink) { // to the nearest pixel with ink, or without
        std::vector<float> first(size_t(width) * size_t(height), from_ink ? FAR : 0),
            second(first.size(), FAR), third = second;
        for (int y = 0; y < int(bitmap.rows); ++y)
            for (int x = 0; x < int(bitmap.width); ++x) {
                const float ink = float(bitmap.buffer[y * bitmap.pitch + x]) / 255;
                const float covered = from_ink ? ink : 1 - ink;
                // A partly covered pixel already lies near the edge: with a quarter covered it
                // starts 0.25 away, 0.0625 squared, and from half on it counts as reached.
                const float left = std::max(0.5f - covered, 0.0f);
                // FreeType's rows start at the top, those of the texture at the bottom, hence the
                // mirrored row.
                first[size_t((height - 1 - REACH - y) * width + REACH + x)] =
                    covered == 0 ? FAR : left * left;
            }
        // One pass along columns and one along rows suffice, because squared distances add up: ink
        // 4 rows and 3 columns away gives 16 after the first pass and 16 + 9 = 25 after the
        // second. The bounds of i keep i + shift * step within the array.
        auto spread = [&](const std::vector<float>& from, std::vector<float>& to, int step) {
            const int count = int(from.size());
            for (int shift = -REACH; shift <= REACH; ++shift) {
                const int begin = std::max(0, -shift * step),
                          end = std::min(count, count - shift * step);
                for (int i = begin; i < end; ++i)
                    to[size_t(i)] = std::min(to[size_t(i)],
                                             from[size_t(i + shift * step)] + float(shift * shift));
            }
        };
        spread(first, second, width);
        spread(second, third, 1); // the border keeps a row from reaching into the next
        return third;
    };
    const auto outside = squared_distances(true), inside = squared_distances(false);
    Image field{width, height, Format::R8, std::vector<uint8_t>(outside.size())};
    for (size_t i = 0; i < outside.size(); ++i) {
        // Positive outside the letter, negative inside. Five pixels outside gives 127.5 - 5 *
        // 127.5 / 8, stored as 47; the edge itself gives 127. Where nothing lay within reach, FAR
        // makes the distance so large that the clamp yields 0 or 255.
        const float distance = std::sqrt(outside[i]) - std::sqrt(inside[i]);
        field.pixels[i] = uint8_t(std::clamp(127.5f - distance * 127.5f / REACH, 0.0f, 255.0f));
    }
    return field;
}

struct Face {
    FT_Face face = nullptr;
    hb_font_t* shaper = nullptr;
    std::unordered_map<uint32_t, GlyphShape> drawn; // by number
};
struct Page {
    Image letters; // bottom row first
    Ref<Texture> texture;
    bool changed = true;
};

// FreeType faces aren't safe for several threads, and texts are measured on any.
class Typeface {
public:
    Typeface()
    {
        if (FT_Init_FreeType(&library))
            throw std::runtime_error("FreeType doesn't start");
        auto folder = Settings::Get("font_folder", "/usr/share/fonts/truetype/dejavu");
        for (const char* name : {"/DejaVuSans.ttf", "/DejaVuSans-Bold.ttf"})
            if (Open(folder + name, 0) < 0)
                throw std::runtime_error("the font " + folder + name + " can't be read");
    }

    // Tries DejaVu in the wanted weight first, then the candidates in order. The answer is kept
    // even if no font has the letter, so files are searched once for each letter and weight. Such
    // a letter keeps index 0 of the DejaVu face.
    Glyph Find(char32_t letter, bool bold)
    {
        auto [found, is_new] = letters.try_emplace({letter, bold}, Glyph{bold, 0});
        Glyph& glyph = found->second;
        if (!is_new)
            return glyph;
        glyph.index = FT_Get_Char_Index(faces[bold].face, letter);
        if (glyph.index)
            return glyph;
        UErrorCode failure = U_ZERO_ERROR;
        const FontFile candidates[]{NotoFont(uscript_getScript(UChar32(letter), &failure), bold),
                                    {"truetype/noto/NotoSansSymbols2-Regular.ttf"},
                                    {"truetype/noto/NotoSansMath-Regular.ttf"},
                                    NotoFont(USCRIPT_HAN, bold)}; // with its punctuation
        for (const FontFile& file : candidates) {
            // A font that can't be opened stays here as -1, which spares further attempts to read
            // it.
            auto [more, is_first] = others.try_emplace(file, -1);
            if (is_first)
                more->second = Open("/usr/share/fonts/" + file.name, file.place);
            if (more->second >= 0)
                if (auto index = FT_Get_Char_Index(faces[size_t(more->second)].face, letter))
                    return glyph = {more->second, index};
        }
        return glyph;
    }

    // HarfBuzz fonts are unscaled unless told otherwise, so the advance comes in font units: 1024
    // with 2048 units to the em gives 0.5.
    float Advance(Glyph glyph)
    {
        return float(
                   hb_font_get_glyph_h_advance(faces.at(size_t(glyph.font)).shaper, glyph.index)) /
               float(hb_face_get_upem(hb_font_get_face(faces.at(size_t(glyph.font)).shaper)));
    }

    const GlyphShape& Shape(Glyph glyph)
    {
        Face& face = faces.at(size_t(glyph.font));
        auto [found, is_new] = face.drawn.try_emplace(glyph.index);
        if (is_new)
            Draw(face.face, glyph.index, found->second);
        return found->second;
    }

    // Find uses `bold` as an index here, so the constructor's order matters. Faces are only ever
    // appended, which keeps the numbers in handed out glyphs valid.
    std::vector<Face> faces; // regular, bold, then others as they are needed
    std::vector<Page> pages;
    std::mutex lock;

private:
    int Open(const std::string& file, int place) // -1: there is none
    {
        Face opened;
        if (FT_New_Face(library, file.c_str(), place, &opened.face))
            return -1;
        FT_Set_Pixel_Sizes(opened.face, 0, PIXELS);
        hb_blob_t* blob = hb_blob_create_from_file(file.c_str());
        hb_face_t* face = hb_face_create(blob, unsigned(place));
        opened.shaper = hb_font_create(face);
        hb_font_make_immutable(opened.shaper); // many threads use it
        // The font holds its own reference to the face, and the face one to the blob, so these
        // calls only give up ours.
        hb_face_destroy(face);
        hb_blob_destroy(blob);
        faces.push_back(std::move(opened));
        return int(faces.size()) - 1;
    }

    // Leaves `shape` empty for blanks, for glyphs that fail to load and for fields too large for a
    // page. Shape keeps that result too, so they aren't tried again.
    void Draw(FT_Face face, uint32_t index, GlyphShape& shape)
    {
        if (FT_Load_Glyph(face, index, FT_LOAD_NO_HINTING) ||
            FT_Render_Glyph(face->glyph, FT_RENDER_MODE_NORMAL) || face->glyph->bitmap.width == 0)
            return;
        const Image field = DistanceField(face->glyph->bitmap);
        const int width = field.width, height = field.height;
        if (width + 2 > SIDE || height + 2 > SIDE)
            return;
        // Letters fill a page in rows from the bottom, one pixel apart. A full row starts the next
        // above its highest letter.
        if (pen_x + width + 1 > SIDE) {
            pen_x = 1;
            pen_y += row_height + 1;
            row_height = 0;
        }
        // Earlier pages are never written again, so pen_x, pen_y and row_height need to describe
        // just the last one.
        if (pages.empty() || pen_y + height + 1 > SIDE) {
            pages.push_back({{SIDE, SIDE, Format::R8, std::vector<uint8_t>(size_t{SIDE} * SIDE)}});
            pen_x = pen_y = 1;
            row_height = 0;
        }
        Page& page = pages.back();
        for (int y = 0; y < height; ++y)
            std::copy_n(field.pixels.data() + y * width, width,
                        page.letters.pixels.data() + (pen_y + y) * SIDE + pen_x);
        // The border widens the box on all sides. A bitmap 30 wide and 40 high with left 3 and top
        // 36 gives a field of 46 by 56 with left -5 and top 44, so bottom is (44 - 56) / 48 =
        // -0.25.
        const int left = face->glyph->bitmap_left - SPREAD_PIXELS,
                  top = face->glyph->bitmap_top + SPREAD_PIXELS;
        shape.left = float(left) / PIXELS;
        shape.bottom = float(top - height) / PIXELS;
        shape.width = float(width) / PIXELS;
        shape.height = float(height) / PIXELS;
        shape.area = {float(pen_x) / SIDE, float(pen_y) / SIDE, float(width) / SIDE,
                      float(height) / SIDE};
        shape.page = int(pages.size()) - 1;
        pen_x += width + 1;
        row_height = std::max(row_height, height);
        page.changed = true;
    }

    FT_Library library = nullptr;
    std::map<std::pair<char32_t, bool>, Glyph> letters;
    std::map<FontFile, int> others;           // place among the faces, -1: not installed
    int pen_x = 1, pen_y = 1, row_height = 0; // on the last page
};

// Never destroyed: threads may measure texts until the very end.
Typeface& TheTypeface()
{
    static auto* typeface = new Typeface;
    return *typeface;
}

} // namespace

Glyph Font::Find(char32_t letter, bool bold)
{
    Typeface& face = TheTypeface();
    std::lock_guard guard(face.lock);
    return face.Find(letter, bold);
}

float Font::Advance(Glyph glyph)
{
    Typeface& face = TheTypeface();
    std::lock_guard guard(face.lock);
    return face.Advance(glyph);
}

// The pointer is used after the lock is released; that works because the font is immutable and
// never destroyed.
hb_font_t* Font::Shaper(int font)
{
    Typeface& face = TheTypeface();
    std::lock_guard guard(face.lock);
    return face.faces.at(size_t(font)).shaper;
}

// Returns a copy, made while the lock is still held.
GlyphShape Font::Shape(Glyph glyph)
{
    Typeface& face = TheTypeface();
    std::lock_guard guard(face.lock);
    return face.Shape(glyph);
}

// Creates the texture at the first request and later replaces its picture only if Draw has added
// letters. A number without a page throws std::out_of_range.
Ref<Texture> Font::Letters(int number)
{
    Typeface& face = TheTypeface();
    std::lock_guard guard(face.lock);
    Page& page = face.pages.at(size_t(number));
    if (!page.texture) {
        page.texture = Texture::Create(page.letters, true, false);
        page.texture->wrap_u = page.texture->wrap_v = Wrap::Clamp;
        page.texture->filter = Filter::Trilinear;
    } else if (page.changed) {
        page.texture->Replace(page.letters);
    }
    page.changed = false;
    return page.texture;
}

} // namespace engine
