// The model for painting.

#include "peers/Models.h"
#include "peers/Pictures.h"

namespace peers {
namespace {

constexpr double INCHES = 39.37007874015748; // in a metre

ModelWriter::Texture Tiles()
{
    constexpr int WIDTH = 128, HEIGHT = 64, JOINT = 4;
    ModelWriter::Texture texture{
        .width = 0.5, .height = 0.25, .pixel_width = WIDTH, .pixel_height = HEIGHT};
    texture.bytes = Png(WIDTH, HEIGHT, [&](int x, int y) -> Pixel {
        const bool lower = y >= HEIGHT / 2;
        const int along = (x + (lower ? WIDTH / 4 : 0)) % (WIDTH / 2);
        if (along < JOINT || y % (HEIGHT / 2) < JOINT)
            return {225, 220, 210};
        return lower ? Pixel{170, 92, 70} : Pixel{196, 118, 84};
    });
    return texture;
}

} // namespace

Model MakeSamples(const SamplesLook& look)
{
    ModelWriter writer;
    writer.clear_values = {0, 0, 1, 48};
    const int red = writer.AddMaterial("Red", 0xff0000);
    writer.AddMaterial("Blue", 0x0000ff);
    writer.AddMaterial("Tiles", 0xffffff, 1, Tiles());
    for (int i = 0; i < look.more_materials; ++i) {
        // Neighbours differ in hue; every fifth lets light through.
        const uint32_t r = uint32_t(i * 67 % 256), g = uint32_t(i * 131 % 256),
                       b = uint32_t((i * 29 + 90) % 256);
        writer.AddMaterial("Colour " + std::to_string(i + 1), r << 16 | g << 8 | b,
                           i % 5 == 4 ? 0.4 : 1);
    }
    for (const std::string& name : look.named)
        writer.AddMaterial(name, 0xffffff);

    Entities& top = writer.AddDefinition("samples").content;
    if (look.in_group)
        top.AddGroup(1, Placement::At({look.group_x, 0, 0}, 0, 2));
    Entities& content = look.in_group ? writer.AddDefinition("group").content : top;
    const Point a{0, 0, 0}, b{1, 0, 0}, c{1, 1, 0}, d{0, 1, 0};
    const Point e{0, 0, 1}, f{1, 0, 1}, g{1, 1, 1}, h{0, 1, 1};
    for (const auto& [from, to] : {std::pair(a, b),
                                   {b, c},
                                   {c, d},
                                   {d, a},
                                   {e, f},
                                   {f, g},
                                   {g, h},
                                   {h, e},
                                   {a, e},
                                   {b, f},
                                   {c, g},
                                   {d, h}})
        content.AddEdge(from, to);
    content.next_id = 21;
    const Mapping half_by_quarter{0, 0, 1, 2 / INCHES, 0, 1, 0, 0, 1, 0, 4 / INCHES, 1};
    Side wall{look.wall, {}};
    if (look.wall == SamplesLook::TILES)
        wall.mapping = half_by_quarter;
    content.AddPolygon({{d, c, b, a}});
    content.AddPolygon({{e, f, g, h}}, {red, {}});
    content.AddPolygon({{a, b, f, e}}, wall);
    for (const Loop& side : {Loop{b, c, g, f}, Loop{c, d, h, g}, Loop{d, a, e, h}})
        content.AddPolygon({side});

    auto& panel = writer.AddDefinition("Panel");
    for (const auto& [from, to] : {std::pair(a, b), {b, f}, {f, e}, {e, a}})
        panel.content.AddEdge(from, to);
    panel.content.next_id = 31;
    panel.content.AddPolygon({{a, b, f, e}}, {look.panel, {}});
    content.next_id = 41;
    for (double x : {2.0, 3.5, 5.0})
        content.AddGroup(panel.id, Placement::At({x, 0, 0}),
                         {.component = true, .locked = look.locked_panels});
    return writer.Finish();
}

} // namespace peers
