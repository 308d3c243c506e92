#include "content/tools/framework/ToolSigns.h"

#include <sstream>

#include "content/vrui/Solids.h"

using namespace engine;

namespace signs {

namespace {

constexpr float FIELD = 24, STROKE = 1.9f;
constexpr int PIXELS = 128;

struct Part {
    char kind;
    std::vector<float> numbers;
    bool takes_away;
};

std::vector<Part> Read(const std::string& parts)
{
    std::vector<Part> read;
    std::istringstream all(parts);
    all.imbue(std::locale::classic());
    for (std::string one; std::getline(all, one, ';');) {
        std::istringstream in(one);
        in.imbue(std::locale::classic());
        Part part{};
        in >> part.kind;
        part.takes_away = part.kind >= 'A' && part.kind <= 'Z';
        part.kind = char(std::tolower(part.kind));
        for (float number; in >> number;)
            part.numbers.push_back(number);
        read.push_back(part);
    }
    return read;
}

float ToSegment(Vector2 p, Vector2 a, Vector2 b)
{
    const Vector2 way = b - a;
    const float t =
        std::clamp(glm::dot(p - a, way) / std::max(glm::dot(way, way), 1e-6f), 0.0f, 1.0f);
    return glm::distance(p, a + way * t);
}

// How far the point is outside the part, in units; negative inside.
float Outside(const Part& part, Vector2 p)
{
    const auto& n = part.numbers;
    auto point = [&](size_t i) { return Vector2(n.at(2 * i), n.at(2 * i + 1)); };
    const size_t points = n.size() / 2;
    float nearest = 1e9f;
    switch (part.kind) {
    case 'l':
    case '-':
        for (size_t i = 0; i + 1 < points; ++i) {
            const Vector2 a = point(i), b = point(i + 1);
            if (part.kind == 'l') {
                nearest = std::min(nearest, ToSegment(p, a, b));
                continue;
            }
            constexpr float DASH = 2.2f, STEP = 4.4f;
            const float length = glm::distance(a, b);
            for (float at = 0; at < length; at += STEP)
                nearest = std::min(nearest,
                                   ToSegment(p, glm::mix(a, b, at / length),
                                             glm::mix(a, b, std::min(at + DASH, length) / length)));
        }
        return nearest - STROKE / 2;
    case 'f': {
        bool inside = false;
        for (size_t i = 0, j = points - 1; i < points; j = i++) {
            const Vector2 a = point(i), b = point(j);
            nearest = std::min(nearest, ToSegment(p, a, b));
            if ((a.y > p.y) != (b.y > p.y) && p.x < (b.x - a.x) * (p.y - a.y) / (b.y - a.y) + a.x)
                inside = !inside;
        }
        return inside ? -nearest : nearest;
    }
    case 'd':
        return glm::distance(p, point(0)) - n.at(2);
    case 'o':
        return std::abs(glm::distance(p, point(0)) - n.at(2)) - STROKE / 2;
    case 'a': {
        const float from = glm::radians(n.at(3)), to = glm::radians(n.at(4));
        constexpr int STEPS = 20;
        Vector2 last(0);
        for (int i = 0; i <= STEPS; ++i) {
            const float turn = glm::mix(from, to, float(i) / STEPS);
            const Vector2 next = point(0) + n.at(2) * Vector2(std::cos(turn), std::sin(turn));
            if (i > 0)
                nearest = std::min(nearest, ToSegment(p, last, next));
            last = next;
        }
        return nearest - STROKE / 2;
    }
    default:
        throw std::invalid_argument(std::string("a drawing has a part ") + part.kind);
    }
}

Ref<Mesh> Tile() // one unit wide; the face shows the whole drawing
{
    static Ref<Mesh> kept;
    if (kept)
        return kept;
    constexpr float ROUND = 0.24f, THICK = 0.1f, BEVEL = 0.025f;
    auto ring = [](float smaller, float z) {
        std::vector<Vector3> points;
        for (int corner = 0; corner < 4; ++corner)
            for (int i = 0; i <= 8; ++i) {
                const float turn = glm::radians(90.0f * float(corner) + 90.0f * float(i) / 8);
                const Vector2 middle = (0.5f - ROUND) * Vector2(corner == 0 || corner == 3 ? 1 : -1,
                                                                corner < 2 ? 1 : -1);
                const float radius = ROUND - smaller;
                points.emplace_back(middle.x + radius * std::cos(turn),
                                    middle.y + radius * std::sin(turn), z);
            }
        return points;
    };
    const std::vector<Vector3> front(36, Vector3(0, 0, 0)), back(36, Vector3(0, 0, THICK));
    Solids solids;
    solids.AddSkin({front, ring(BEVEL, 0)});
    solids.AddSkin({ring(BEVEL, 0), ring(0, BEVEL), ring(0, THICK), back});
    kept = solids.Finish("Tool tile");
    const size_t face = 2 * 36;
    for (size_t i = 0; i < kept->vertices.size(); ++i) {
        const Vector3 at = kept->vertices[i];
        kept->uv[i] = i < face ? Vector4(at.x + 0.5f, at.y + 0.5f, 0, 0) : Vector4(0);
        if (i < face)
            kept->normals[i] = {0, 0, -1};
    }
    for (size_t i = 0; i < 36 * 6; i += 3) { // the face looks towards -Z, whatever way it was made
        auto& indices = kept->sub_meshes[0].indices;
        const Vector3 a = kept->vertices[indices[i]];
        if (glm::cross(kept->vertices[indices[i + 1]] - a, kept->vertices[indices[i + 2]] - a).z >
            0)
            std::swap(indices[i + 1], indices[i + 2]);
    }
    kept->Changed();
    return kept;
}

} // namespace

Color ColorOf(Kind kind)
{
    switch (kind) {
    case Kind::Look:
        return {0.13f, 0.5f, 0.55f, 1};
    case Kind::Select:
        return {0.27f, 0.3f, 0.68f, 1};
    case Kind::Draw:
        return {0.1f, 0.42f, 0.8f, 1};
    case Kind::Change:
        return {0.14f, 0.52f, 0.26f, 1};
    case Kind::Measure:
        return {0.72f, 0.36f, 0.06f, 1};
    case Kind::Paint:
        return {0.6f, 0.2f, 0.55f, 1};
    case Kind::Command:
        break;
    }
    return {0.28f, 0.32f, 0.38f, 1};
}

static Ref<Texture> Smooth(const Image& image, bool srgb)
{
    auto drawing = Texture::Create(image, true, srgb);
    drawing->wrap_u = drawing->wrap_v = Wrap::Clamp;
    drawing->filter = Filter::Trilinear;
    return drawing;
}

static Image Mask(const std::string& parts)
{
    const std::vector<Part> read = Read(parts);
    Image image{PIXELS, PIXELS, Format::R8, std::vector<uint8_t>(PIXELS * PIXELS)};
    constexpr float UNIT = FIELD / PIXELS;
    for (int y = 0; y < PIXELS; ++y)
        for (int x = 0; x < PIXELS; ++x) {
            const Vector2 p = Vector2(float(x) + 0.5f, float(y) + 0.5f) * UNIT;
            float cover = 0;
            for (const Part& part : read) {
                const float here = std::clamp(0.5f - Outside(part, p) / UNIT, 0.0f, 1.0f);
                cover = part.takes_away ? std::min(cover, 1 - here) : std::max(cover, here);
            }
            image.pixels[size_t(y * PIXELS + x)] = uint8_t(cover * 255 + 0.5f);
        }
    return image;
}

Ref<Texture> Drawing(const std::string& parts)
{
    return Smooth(Mask(parts), false);
}

Ref<Texture> Picture(const std::string& parts, Color color)
{
    const Image mask = Mask(parts);
    Image picture{mask.width, mask.height, Format::RGBA32, {}};
    for (const uint8_t cover : mask.pixels)
        for (const float channel : {color.r, color.g, color.b, float(cover) / 255})
            picture.pixels.push_back(uint8_t(channel * 255 + 0.5f));
    return Smooth(picture, true);
}

Ref<SceneObject> AddTile(Ref<Transform> parent, Kind kind, const std::string& parts, float size)
{
    auto tile = SceneObject::Create("Tile", parent);
    tile->transform->SetLocalScale(Vector3(size));
    tile->Add<MeshHolder>()->mesh = Tile();
    auto material = Material::Create(Resource<Shader>("ToolTile"));
    material->Set("_Color", ColorOf(kind));
    material->Set("_Drawing", Drawing(parts));
    tile->Add<MeshRenderer>()->materials = {material};
    return tile;
}

Ref<GrayTool> FillCommand(SceneObject& root, const std::string& parts, const char* display_name,
                          const char* tool_name, int overlay_id)
{
    auto icon = root.Add<GrayTool>();
    icon->overlay_id = overlay_id;
    icon->displayName = display_name;
    icon->toolName = tool_name;
    AddTile(root.transform, Kind::Command, parts);
    return icon;
}

Ref<Mesh> Rod()
{
    static Ref<Mesh> kept;
    if (!kept) {
        Solids solids;
        solids.AddTurned({{0, -1}, {0.5f, -1}, {0.5f, -1}, {0.5f, 1}, {0.5f, 1}, {0, 1}},
                         Matrix4x4(1), 16);
        kept = solids.Finish("Rod");
    }
    return kept;
}

} // namespace signs
