#include "engine/ui/Text.h"

#include <map>
#include <unordered_set>

#include "engine/gpu/ColorBytes.h"
#include "engine/ui/Painting.h"
#include "engine/ui/TextLayout.h"

namespace engine {

ENGINE_COMPONENT(Text)
ENGINE_COMPONENT(TextMesh)

namespace {

// The part of the free space that lies left of and above the text.
Vector2 Shares(Align align)
{
    int code = int(align);
    return {float(code % 3) / 2, float(code / 3) / 2};
}

// A text that is aligned to the middle or to the bottom needs its whole height; one that hangs from
// the top needs only what shows.
LaidText LayOutIn(const Text& text, const Rect& area)
{
    bool from_top = Shares(text.style.align).y == 0;
    if (text.style.dots)
        return LayOutWithDots(text.text, text.style, text.Shown(), {area.width, area.height});
    return LayOut(text.text, text.style, text.Shown(), area.width,
                  from_top ? std::max(area.height, 0.0f) : std::max(area.height * 4, 4000.0f));
}

} // namespace

void PaintLetters(Painting& into, const LaidText& laid, Ref<Material> material, Rect area,
                  Vector2 shares)
{
    struct Painted {
        GlyphShape shape;
        float x, base;
        const PlacedLetter* letter;
    };
    std::map<int, std::vector<Painted>> pages; // one run for each texture
    float top = area.y + area.height - (area.height - laid.size.y) * shares.y;
    for (const TextLine& line : laid.lines) {
        float left = area.x + std::nearbyint((area.width - line.width) * shares.x);
        const PlacedLetter* letters = laid.letters.data() + line.first;
        auto add = [&](Glyph glyph, const PlacedLetter& letter, float x, float y) {
            GlyphShape shape = Font::Shape(glyph);
            if (shape.area.width > 0)
                pages[shape.page].push_back({shape, left + x, top - line.base + y, &letter});
        };
        for (const PlacedGlyph& glyph : line.glyphs)
            add(glyph.glyph, letters[glyph.letter], glyph.x, glyph.y);
        for (int i = 0; i < line.count && line.glyphs.empty(); ++i)
            add(Font::Find(letters[i].letter, letters[i].bold), letters[i], letters[i].x, 0);
    }
    for (const auto& [page, glyphs] : pages) {
        PaintRun& run = into.Run(material, Font::Letters(page));
        for (const auto& [shape, x, base, letter] : glyphs) {
            Rect place{x + shape.left * letter->size, base + shape.bottom * letter->size,
                       shape.width * letter->size, shape.height * letter->size};
            uint32_t first = uint32_t(run.vertices.size());
            into.AddQuad(run, place, shape.area, letter->color);
            if (letter->italic)
                for (uint32_t corner = first; corner < first + 4; ++corner)
                    run.vertices[corner].position.x +=
                        (run.vertices[corner].position.y - base) * 0.2f;
        }
    }
}

Vector2 Text::Preferred(Vector2 within) const
{
    Vector2 size = LayOut(text, style, color, within.x, within.y).size;
    return within.y > 0 ? Vector2(size.x, std::min(size.y, within.y)) : size;
}

Text::Laid Text::Where() const
{
    auto rectangle = transform.As<RectTransform>();
    Rect area = rectangle ? rectangle->Area() : Rect{};
    LaidText laid = LayOutIn(*this, area);
    Vector2 shares = Shares(style.align);
    float top = area.y + area.height - (area.height - laid.size.y) * shares.y;
    Laid where;
    for (const TextLine& line : laid.lines) {
        float left = area.x + std::nearbyint((area.width - line.width) * shares.x);
        Rect place{left, top - line.top - line.height, line.width, line.height};
        where.lines.push_back(place);
        where.line_ends.push_back(line.end_unit);
        for (int i = 0; i < line.count; ++i) {
            const PlacedLetter& letter = laid.letters[size_t(line.first + i)];
            Rect box{left + letter.x, place.y, letter.width, place.height};
            if (letter.to_left)
                box = {box.x + box.width, box.y, -box.width, box.height};
            where.letters.push_back(box);
            where.units.push_back(letter.unit);
        }
    }
    return where;
}

bool Text::LooksDifferent()
{
    if (painted == text && painted_style == style)
        return false;
    painted = text;
    painted_style = style;
    return true;
}
bool Text::TakeNewText()
{
    if (sized_once && sized == text && sized_style == style)
        return false;
    sized = text;
    sized_style = style;
    sized_once = true;
    return true;
}
void Text::Paint(Painting& into)
{
    auto rectangle = transform.As<RectTransform>();
    if (text.empty() || !rectangle)
        return;
    Rect area = rectangle->Area();
    PaintLetters(into, LayOutIn(*this, area), material ? material : CanvasMaterials::Letters(),
                 area, Shares(style.align));
}

// Text in space

static std::unordered_set<TextMesh*>& AllTextMeshes()
{
    static std::unordered_set<TextMesh*> all;
    return all;
}

void BuildTextMeshes()
{
    for (TextMesh* text : AllTextMeshes())
        if (text->Running())
            text->Build();
}

void TextMesh::OnCreated()
{
    // Texts may change up to the moment when a camera draws.
    [[maybe_unused]] static const auto BUILT =
        Camera::before_cull.Add([](Camera&) { BuildTextMeshes(); });
    AllTextMeshes().insert(this);
}
void TextMesh::OnDestroyed()
{
    AllTextMeshes().erase(this);
}

Vector2 TextMesh::Size() const
{
    return Measure(text, style);
}

void TextMesh::Build()
{
    bool same_color = built_color.r == color.r && built_color.g == color.g &&
                      built_color.b == color.b && built_color.a == color.a;
    if (made && built == text && built_style == style && same_color)
        return;
    made = true;
    built = text;
    built_style = style;
    built_color = color;
    if (!mesh)
        mesh = Owned(Mesh::Create("Text"));
    Painting painting;
    PaintLetters(painting, LayOut(text, style, color, 0), {}, {}, Shares(style.align));
    Mesh& into = *mesh.Get();
    into.vertices.clear();
    into.colors.clear();
    into.uv.clear();
    into.sub_meshes.clear();
    for (const PaintRun& run : painting.runs) {
        const uint32_t first = uint32_t(into.vertices.size());
        auto& indices = into.sub_meshes.emplace_back().indices;
        for (uint32_t index : run.indices)
            indices.push_back(first + index);
        for (const PaintVertex& vertex : run.vertices) {
            into.vertices.push_back(vertex.position);
            into.uv.push_back(vertex.uv);
            into.colors.push_back(ColorBytes(vertex.color));
        }
    }
    into.ComputeBounds();
    into.Changed();
    auto holder = object->Get<MeshHolder>();
    if (!holder)
        holder = object->Add<MeshHolder>();
    holder->mesh = mesh.Get();
    auto renderer = object->Get<Renderer>();
    if (!renderer || renderer->materials.empty())
        return;
    const auto material = renderer->materials.front();
    renderer->materials.assign(std::max<size_t>(painting.runs.size(), 1), material);
    for (size_t i = 0; i < painting.runs.size(); ++i) {
        Properties block;
        block.Set("_MainTex", painting.runs[i].texture);
        renderer->SetBlock(block, int(i));
    }
}

} // namespace engine
