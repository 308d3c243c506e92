// A small town round a paved square: a fountain, a tower with a clock, twelve houses, trees, and
// who and what stands about. Everything that a desktop can send occurs in it.

#include <cmath>
#include <numbers>

#include "peers/Models.h"
#include "peers/Pictures.h"

namespace peers {

namespace {

constexpr double PI = std::numbers::pi, GROUND = 30; // metres from the middle to the edge
constexpr Point UP{0, 0, 1};

enum Layer { NO_LAYER, HOUSES, PLANTS, STREET_LIFE };

struct TownMaterials {
    int paving, grass, plaster, bricks, tiles, glass, wood, stone, water, leaves, clock, iron;
};

// ── Pictures ──

int Noise(int x, int y) // the same on every run, -8 to 7
{
    const auto n = static_cast<uint32_t>(x) * 374761393u + static_cast<uint32_t>(y) * 668265263u;
    return static_cast<int>((n ^ n >> 13) * 1274126177u >> 28) - 8;
}

Pixel Shade(int r, int g, int b, int light)
{
    auto part = [light](int value) {
        return static_cast<uint8_t>(std::clamp(value + light, 0, 255));
    };
    return {part(r), part(g), part(b), 255};
}

Pixel Slabs(int x, int y)
{
    const bool joint = x % 32 < 2 || y % 32 < 2;
    return joint ? Shade(120, 116, 108, 0)
                 : Shade(188, 182, 170, Noise(x / 32, y / 32) + Noise(x, y) / 2);
}

Pixel BrickRows(int x, int y)
{
    const int row = y / 8, along = x + (row % 2) * 8;
    const bool joint = y % 8 == 0 || along % 16 == 0;
    return joint ? Shade(205, 198, 186, 0)
                 : Shade(168, 82, 62, 2 * Noise(along / 16, row) + Noise(x, y) / 2);
}

Pixel RoofTiles(int x, int y)
{
    const int row = y / 16, along = x + (row % 2) * 8;
    const int curve = 24 - (along % 16 - 8) * (along % 16 - 8) / 2;
    return Shade(176, 78, 48, curve - (y % 16 < 3 ? 50 : 0) + Noise(along / 16, row));
}

Pixel Planks(int x, int y)
{
    return x % 16 == 0 ? Shade(70, 44, 26, 0)
                       : Shade(132, 88, 52, 2 * Noise(x / 16, 0) + Noise(x, y / 16));
}

Pixel ClockFace(int x, int y) // ten past ten
{
    const double dx = (x - 63.5) / 63.5, dy = (63.5 - y) / 63.5, from_middle = std::hypot(dx, dy);
    if (from_middle > 1)
        return Shade(96, 88, 80, 0);
    if (from_middle > 0.92)
        return Shade(40, 36, 34, 0);
    const double hour = std::atan2(dx, dy) * 6 / PI; // 0 at the top, clockwise
    if (from_middle > 0.72 && std::abs(hour - std::round(hour)) < 0.06 / from_middle)
        return Shade(40, 36, 34, 0);
    auto hand = [&](double at, double length, double half_width) {
        const double sx = std::sin(at * PI / 6), sy = std::cos(at * PI / 6);
        const double along = dx * sx + dy * sy, beside = std::abs(dx * sy - dy * sx);
        return along > -0.08 && along < length && beside < half_width;
    };
    if (hand(10.17, 0.45, 0.055) || hand(2, 0.68, 0.035))
        return Shade(30, 28, 30, 0);
    return Shade(244, 240, 226, 0);
}

TownMaterials AddMaterials(ModelWriter& writer)
{
    auto raw = [](int pixels, int padding, bool alpha, const Drawing& drawing) {
        return ModelWriter::Texture{1.2,
                                    1.2,
                                    pixels,
                                    pixels,
                                    {{"id_list", {pixels, pixels, padding}}},
                                    RawRows(pixels, pixels, padding, alpha, drawing)};
    };
    auto png = [](int pixels, double metres, const Drawing& drawing) {
        return ModelWriter::Texture{
            metres, metres, pixels, pixels, {{"undone_ops", 255}}, Png(pixels, pixels, drawing)};
    };
    TownMaterials m{};
    m.paving = writer.AddMaterial("Paving", 0xbcb6aa, 1, png(64, 1.5, Slabs));
    m.grass = writer.AddMaterial("Grass", 0x6f9a4e);
    m.plaster = writer.AddMaterial("Plaster", 0xeadfc6);
    m.bricks = writer.AddMaterial("Bricks", 0xa8523e, 1, raw(64, 3, false, BrickRows));
    m.tiles = writer.AddMaterial("Roof tiles", 0xb04e30, 1, png(64, 1.4, RoofTiles));
    m.glass = writer.AddMaterial("Glass", 0x9cc4d8, 0.35);
    m.wood = writer.AddMaterial("Wood", 0x845834, 1, raw(64, 0, true, Planks));
    m.stone = writer.AddMaterial("Stone", 0xb9b2a3);
    m.water = writer.AddMaterial("Water", 0x4f93b5);
    m.leaves = writer.AddMaterial("Leaves", 0x4d7f3a);
    auto clock = png(128, 1.8, ClockFace);
    clock.record["v"] = {1}; // belongs to an image
    m.clock = writer.AddMaterial("Clock", 0xf4f0e2, 1, clock);
    m.iron = writer.AddMaterial("Iron", 0x3a3d42);
    return m;
}

// ── Building blocks ──

Side Plain(int material)
{
    return {material, {}};
}
Side Textured(int material, Point u, Point v, double size)
{
    return {material, MappingAlong(u, v, size)};
}

// Its sides and top, and the bottom if it floats. `texture`: how large one repeats; 0: plain.
void AddBlock(Entities& content, Point low, Point high, int material, double texture = 0,
              bool bottom = false)
{
    auto at = [&](int corner) {
        return Point{corner & 1 ? high.x : low.x, corner & 2 ? high.y : low.y,
                     corner & 4 ? high.z : low.z};
    };
    constexpr Point X{1, 0, 0}, Y{0, 1, 0};
    struct Face {
        std::array<int, 4> corners;
        Point u, v;
    };
    const Face faces[] = {{{4, 5, 7, 6}, X, Y},  {{0, 1, 5, 4}, X, UP}, {{1, 3, 7, 5}, Y, UP},
                          {{3, 2, 6, 7}, X, UP}, {{2, 0, 4, 6}, Y, UP}, {{0, 2, 3, 1}, X, Y}};
    for (const Face& face : std::span(faces).first(bottom ? 6 : 5)) {
        Loop loop;
        for (int corner : face.corners)
            loop.push_back(at(corner));
        content.AddPolygon({loop}, texture > 0 ? Textured(material, face.u, face.v, texture)
                                               : Plain(material));
    }
}

Point OnCircle(double radius, double turn, double z)
{
    return {radius * std::cos(turn * 2 * PI), radius * std::sin(turn * 2 * PI), z};
}

// A round wall that looks smooth; `inward` shows its inside.
void AddRoundWall(Entities& content, double radius, double low, double high, int steps,
                  const Side& side, bool inward = false)
{
    for (int i = 0; i < steps; i++) {
        const Point out = OnCircle(inward ? -1 : 1, double(i) / steps, 0);
        EdgeLook smooth;
        smooth.soft = true;
        smooth.normals = {out, out};
        if (i == 0)
            smooth.extra = 1; // of a curve, as all would be if it mattered
        content.AddEdge(OnCircle(radius, double(i) / steps, low),
                        OnCircle(radius, double(i) / steps, high), smooth);
    }
    for (int i = 0; i < steps; i++) {
        const double from = double(i) / steps, to = double((i + 1) % steps) / steps;
        Loop loop{OnCircle(radius, from, low), OnCircle(radius, to, low),
                  OnCircle(radius, to, high), OnCircle(radius, from, high)};
        if (inward)
            std::reverse(loop.begin(), loop.end());
        content.AddPolygon({loop}, side);
    }
}

Loop Circle(double radius, double z, int steps)
{
    Loop loop;
    for (int i = 0; i < steps; i++)
        loop.push_back(OnCircle(radius, double(i) / steps, z));
    return loop;
}

// ── What stands in the town. Each front looks south. ──

int AddWindow(ModelWriter& writer, const TownMaterials& m)
{
    auto& window = writer.AddDefinition("Window");
    Entities& content = window.content;
    const Loop outer{{0, -0.04, 0}, {1, -0.04, 0}, {1, -0.04, 1.3}, {0, -0.04, 1.3}};
    const Loop hole{
        {0.08, -0.04, 0.08}, {0.08, -0.04, 1.22}, {0.92, -0.04, 1.22}, {0.92, -0.04, 0.08}};
    content.AddPolygon({outer, hole}, Plain(m.wood));
    content.AddPolygon(
        {{{0.08, 0.02, 0.08}, {0.92, 0.02, 0.08}, {0.92, 0.02, 1.22}, {0.08, 0.02, 1.22}}},
        Plain(m.glass), Plain(m.glass));
    AddBlock(content, {-0.06, -0.16, -0.07}, {1.06, 0, 0}, m.stone, 0, true);
    return window.id;
}

int AddDoor(ModelWriter& writer, const TownMaterials& m)
{
    auto& door = writer.AddDefinition("Door");
    AddBlock(door.content, {0, -0.05, 0}, {1.1, 0.01, 2.1}, m.wood, 1.2, true);
    AddBlock(door.content, {0.95, -0.11, 1}, {1.02, -0.05, 1.05}, m.iron);
    return door.id;
}

struct HouseKind {
    const char* name;
    double width, depth, height, ridge; // walls; the roof above them
    int storeys, windows;               // a storey and long side
    bool bricks;
};

int AddHouse(ModelWriter& writer, const TownMaterials& m, const HouseKind& kind, int window,
             int door)
{
    auto& house = writer.AddDefinition(kind.name);
    Entities& content = house.content;
    content.infer_length = kind.bricks;
    const double x = kind.width / 2, y = kind.depth / 2, h = kind.height, top = h + kind.ridge;
    const int material = kind.bricks ? m.bricks : m.plaster;
    auto wall = [&](Point along) {
        return kind.bricks ? Textured(material, along, UP, 1.2) : Plain(material);
    };

    GroupLook placed;
    placed.component = true;
    for (int back = 0; back < 2; back++) {
        const double sign = back ? -1 : 1;
        const Point corner{-x * sign, -y * sign, 0}, along{sign, 0, 0};
        std::vector<Loop> loops{{corner, corner + along * kind.width,
                                 corner + along * kind.width + UP * h, corner + UP * h}};
        for (int storey = 0; storey < kind.storeys; storey++)
            for (int i = 0; i < kind.windows; i++) {
                const double across = kind.width * (i + 0.5) / kind.windows - 0.5;
                const Point low = corner + along * across + UP * (0.9 + 2.7 * storey);
                const bool is_door = !back && storey == 0 && i == kind.windows / 2;
                if (is_door) {
                    GroupLook turning = placed;
                    Animation hinge{5, -90, 0, {}, {}}; // outwards: the wall has no doorway
                    if (kind.storeys > 1)
                        hinge.speed = {1, 10, 100};
                    if (kind.windows > 3)
                        hinge.sequence = {0, -45, -90}, hinge.speed = {1, 10, 100};
                    turning.animation = hinge;
                    content.AddGroup(door, Placement::At({low.x, low.y - 0.02, 0.02}), turning);
                    continue;
                }
                loops.push_back({low, low + UP * 1.3, low + along + UP * 1.3, low + along});
                content.AddGroup(window, Placement::At(low, back ? 180 : 0), placed);
            }
        content.AddPolygon(loops, wall(along), Plain(m.plaster));
    }
    for (double sign : {1.0, -1.0}) // the gables
        content.AddPolygon({{{sign * x, -sign * y, 0},
                             {sign * x, sign * y, 0},
                             {sign * x, sign * y, h},
                             {sign * x, 0, top},
                             {sign * x, -sign * y, h}}},
                           wall({0, sign, 0}), Plain(m.plaster));

    constexpr int COURSES = 6;
    constexpr double OVERHANG = 0.35;
    const double eaves = y + OVERHANG, drop = kind.ridge * OVERHANG / y;
    for (double sign : {1.0, -1.0})
        for (int i = 0; i < COURSES; i++) {
            auto edge = [&](double t) {
                return Point{0, -sign * eaves * (1 - t), h - drop + (kind.ridge + drop) * t + 0.04};
            };
            const Point low = edge(double(i) / COURSES), high = edge(double(i + 1) / COURSES);
            const Point right{sign * (x + OVERHANG), 0, 0};
            const Point slope = (high - low) * (COURSES / std::hypot(eaves, kind.ridge + drop));
            EdgeLook soft;
            soft.soft = true;
            content.AddPolygon({{low - right, low + right, high + right, high - right}},
                               Textured(m.tiles, {sign, 0, 0}, slope, 1.4), Plain(m.wood), soft);
        }
    AddBlock(content, {x / 2, 0.3, h + 0.2}, {x / 2 + 0.6, 0.9, top + 0.7}, m.bricks, 1.2);
    return house.id;
}

int AddTree(ModelWriter& writer, const TownMaterials& m)
{
    auto& tree = writer.AddDefinition("Tree");
    auto cone = [](double low_radius, double high_radius, double low, double high, int steps) {
        std::vector<MeshVertex> vertices;
        for (int i = 0; i < steps; i++) {
            const double from = double(i) / steps, to = double(i + 1) / steps;
            const double lean = (low_radius - high_radius) / (high - low);
            auto vertex = [&](double radius, double turn, double z) {
                return MeshVertex{OnCircle(radius, turn, z), OnCircle(1, turn, lean), false, 0, 0};
            };
            const MeshVertex a = vertex(low_radius, from, low), b = vertex(low_radius, to, low),
                             c = vertex(high_radius, to, high), d = vertex(high_radius, from, high);
            vertices.insert(vertices.end(), {a, b, c});
            if (high_radius > 0)
                vertices.insert(vertices.end(), {a, c, d});
        }
        return vertices;
    };
    tree.content.AddMesh(cone(0.16, 0.11, 0, 1.4, 8), m.wood, -1, true);
    std::vector<MeshVertex> crown;
    for (auto [radius, low, high] :
         {std::array{1.25, 1.0, 2.7}, {1.0, 1.9, 3.5}, {0.7, 2.8, 4.3}}) {
        auto part = cone(radius, 0, low, high, 12);
        crown.insert(crown.end(), part.begin(), part.end());
        for (MeshVertex& v : part) { // what one sees from below
            v.at.z = std::min(v.at.z, low + 0.25);
            v.normal = {0, 0, -1};
        }
        for (size_t i = 0; i + 2 < part.size(); i += 3)
            std::swap(part[i], part[i + 1]);
        crown.insert(crown.end(), part.begin(), part.end());
    }
    tree.content.AddMesh(crown, m.leaves, m.leaves);
    return tree.id;
}

int AddFountain(ModelWriter& writer, const TownMaterials& m)
{
    constexpr int STEPS = 32;
    auto& fountain = writer.AddDefinition("Fountain");
    Entities& content = fountain.content;
    auto ring = [&](double outer, double inner, double z, const Side& side) {
        Loop hole = Circle(inner, z, STEPS);
        std::reverse(hole.begin(), hole.end());
        content.AddPolygon({Circle(outer, z, STEPS), hole}, side);
    };
    AddRoundWall(content, 2.6, 0, 0.6, STEPS, Plain(m.stone));
    AddRoundWall(content, 2.3, 0.3, 0.6, STEPS, Plain(m.stone), true);
    ring(2.6, 2.3, 0.6, Plain(m.stone));
    ring(2.3, 0.25, 0.42, Plain(m.water));
    AddRoundWall(content, 0.25, 0.42, 1.7, STEPS, Plain(m.stone));
    AddRoundWall(content, 0.9, 1.7, 1.9, STEPS, Plain(m.stone));
    ring(0.9, 0.25, 1.7, Plain(m.stone));
    content.AddPolygon({Circle(0.9, 1.9, STEPS)}, Plain(m.water));
    return fountain.id;
}

int AddTower(ModelWriter& writer, const TownMaterials& m, int window)
{
    auto& tower = writer.AddDefinition("Tower");
    Entities& content = tower.content;
    AddBlock(content, {-2, -2, 0}, {2, 2, 11}, m.bricks, 1.2);
    AddBlock(content, {-2.2, -2.2, 11}, {2.2, 2.2, 11.4}, m.stone, 0, true);
    for (int side = 0; side < 4; side++) {
        const Point a = OnCircle(3.3, side / 4.0 + 0.125, 11.4),
                    b = OnCircle(3.3, (side + 1) / 4.0 + 0.125, 11.4);
        const Point along = (b - a) * (1 / 4.667),
                    slope = (Point{0, 0, 15} - (a + b) * 0.5) * 0.2336;
        content.AddPolygon({{a, b, {0, 0, 15}}}, Textured(m.tiles, along, slope, 1.4));
    }
    for (double z : {2.5, 5.5}) {
        GroupLook look;
        look.component = true;
        content.AddGroup(window, Placement::At({-0.5, -2.03, z}), look);
    }
    content.AddImage(m.clock, Placement::At({-0.9, -2.05, 8.2}).Upright(), STREET_LIFE, 1);
    content.AddImage(m.clock, Placement::At({0.9, 2.05, 8.2}, 180).Upright());
    return tower.id;
}

int AddSignpost(ModelWriter& writer, const TownMaterials& m)
{
    auto& post = writer.AddDefinition("Signpost");
    Entities& content = post.content;
    AddBlock(content, {-0.06, -0.06, 0}, {0.06, 0.06, 2.5}, m.iron);
    AddBlock(content, {0.06, -0.03, 1.95}, {1.3, 0.03, 2.3}, m.wood, 1.2, true);
    content.AddText({0.7, -0.04, 2.12}, {1.2, -0.6, 2.9}, U"Market Square",
                    Entities::Leader::Arrow);
    content.AddText({0, 0, 2.5}, {-0.5, -0.5, 3}, U"≈ 60 m × 60 m", Entities::Leader::Dot);
    content.AddText({0, 0, 0}, {-0.8, -0.6, 0.6}, U"\U0001F333", Entities::Leader::Plain);
    content.AddText({0.1, -0.1, 1.2}, {0.1, -0.1, 1.2}, U"Welcome", Entities::Leader::None);
    return post.id;
}

// Flat, and always turned towards whoever looks.
int AddPerson(ModelWriter& writer, const TownMaterials& m)
{
    auto& person = writer.AddDefinition("Person");
    person.flags = 1;
    Entities& content = person.content;
    auto shape = [&](const std::vector<std::array<double, 2>>& half, int material) {
        Loop loop;
        for (auto [x, z] : half)
            loop.push_back({x, 0, z});
        for (size_t i = half.size(); i-- > 0;)
            if (half[i][0] > 0)
                loop.push_back({-half[i][0], 0, half[i][1]});
        content.AddPolygon({loop}, Plain(material), Plain(material));
    };
    shape({{0.06, 0}, {0.16, 0}, {0.18, 0.85}}, m.iron);
    shape({{0.2, 0.85}, {0.24, 1.1}, {0.23, 1.4}, {0.1, 1.47}}, m.water);
    shape({{0.05, 1.47}, {0.1, 1.54}, {0.11, 1.65}, {0.07, 1.74}}, m.plaster);
    return person.id;
}

int AddBench(ModelWriter& writer, const TownMaterials& m)
{
    auto& bench = writer.AddDefinition("Bench");
    Entities& content = bench.content;
    for (double y : {-0.25, -0.05, 0.15})
        AddBlock(content, {-0.8, y, 0.42}, {0.8, y + 0.16, 0.47}, m.wood, 1.2, true);
    AddBlock(content, {-0.8, 0.31, 0.6}, {0.8, 0.35, 0.85}, m.wood, 1.2, true);
    for (double x : {-0.7, 0.62})
        AddBlock(content, {x, -0.25, 0}, {x + 0.08, 0.35, 0.42}, m.iron);
    return bench.id;
}

// Slabs, and lines painted on them: every look that a loose edge can have.
void AddSquare(Entities& content, const TownMaterials& m)
{
    constexpr double HALF = 11, SLAB = 1.375, TOP = 0.03;
    const int slabs = static_cast<int>(std::lround(2 * HALF / SLAB));
    EdgeLook soft;
    soft.soft = true;
    const Side paving = Textured(m.paving, {1, 0, 0}, {0, 1, 0}, 1.5);
    auto corner = [&](int i, int j) { return Point{-HALF + i * SLAB, -HALF + j * SLAB, TOP}; };
    for (int i = 0; i < slabs; i++)
        for (int j = 0; j < slabs; j++)
            content.AddPolygon(
                {{corner(i, j), corner(i + 1, j), corner(i + 1, j + 1), corner(i, j + 1)}}, paving,
                paving, soft);
    auto line = [&](double y, EdgeLook look) {
        content.AddEdge({4, y, TOP + 0.01}, {8, y, TOP + 0.01}, look);
    };
    EdgeLook look;
    line(-7, look);
    look.extra = 3 << 1; // dashed
    line(-7.4, look);
    look.extra = (m.water + 1) << 16; // coloured
    line(-7.8, look);
    look.extra = 1; // of a curve
    line(-8.2, look);
    look = {};
    look.hidden = true;
    line(-8.6, look);
    look = {};
    look.not_standalone = true;
    line(-9, look);

    // A cover over the drain, with triangles of its own.
    const Loop cover{{-7, -7, 0.05}, {-6.2, -7, 0.05}, {-6.2, -6.2, 0.05}, {-7, -6.2, 0.05}};
    std::vector<int> edges;
    for (size_t i = 0; i < 4; i++)
        edges.push_back(content.AddEdge(cover[i], cover[(i + 1) % 4]));
    content.AddFace(UP, {edges}, Plain(m.iron), Plain(m.iron), cover, {1, 2, -3, -1, 3, 4});
}

int AddOneTown(ModelWriter& writer, const TownMaterials& m)
{
    auto& town = writer.AddDefinition("Town");
    const int window = AddWindow(writer, m), door = AddDoor(writer, m);
    const int cottage = AddHouse(writer, m, {"Cottage", 7, 5.5, 3, 2.2, 1, 3, false}, window, door);
    const int town_house =
        AddHouse(writer, m, {"Town house", 7, 6, 5.6, 2.4, 2, 3, true}, window, door);
    const int inn = AddHouse(writer, m, {"Inn", 9, 6.5, 5.6, 2.8, 2, 5, false}, window, door);
    const int tree = AddTree(writer, m), bench = AddBench(writer, m);

    Entities& content = town.content;
    AddSquare(content, m);
    auto place = [&](int definition, Placement where, Layer layer, GroupLook look = {}) {
        if (layer != NO_LAYER)
            look.layer = layer;
        content.AddGroup(definition, where, look);
    };
    const int row[] = {cottage, town_house, inn, town_house};
    for (int i = 0; i < 4; i++) {
        const double x = -14.5 + 9.8 * i;
        place(row[i], Placement::At({x, 17, 0}), HOUSES);
        place(row[3 - i], Placement::At({x, -17, 0}, 180), HOUSES);
    }
    for (double y : {-5.5, 5.5}) {
        place(y > 0 ? cottage : inn, Placement::At({-17, y, 0}, 90), HOUSES);
        place(y > 0 ? inn : cottage, Placement::At({17, y, 0}, -90), HOUSES);
    }

    GroupLook fixed;
    fixed.locked = true;
    place(AddFountain(writer, m), Placement::At({0, 0, 0.03}), STREET_LIFE, fixed);
    place(AddTower(writer, m, window), Placement::At({8, 8, 0}), NO_LAYER);
    place(AddSignpost(writer, m), Placement::At({-4.5, -9.5, 0.03}), STREET_LIFE);
    GroupLook shadowless;
    shadowless.component = true;
    shadowless.shadows = 1;
    place(AddPerson(writer, m), Placement::At({2.2, -4.6, 0.03}), STREET_LIFE, shadowless);
    for (int i = 0; i < 8; i++) {
        const double turn = i / 8.0 + 0.0625;
        place(bench, Placement::At(OnCircle(5.2, turn, 0.03), turn * 360 - 90), STREET_LIFE);
    }

    // Forty trees: eight at the square, the others along the fence.
    for (int i = 0; i < 40; i++) {
        Point where;
        if (i < 8) {
            where = OnCircle(9, i / 8.0 + 0.03, 0.03);
        } else {
            const int side = i % 4, along = i / 4 - 2; // 0 to 7
            where = OnCircle(1, side / 4.0, 0) * 26.5 +
                    OnCircle(1, side / 4.0 + 0.25, 0) * (-24.5 + 7.0 * along);
        }
        GroupLook look;
        look.component = true;
        place(tree, Placement::At(where, 40.0 * i, 0.85 + 0.02 * (i * 7 % 17)), PLANTS, look);
    }

    // The fence: a chain of rails, open in the south, and pickets of single segments.
    for (double z : {0.5, 1.0}) {
        const double f = GROUND - 1;
        content.AddPolyline(
            {{3, -f, z}, {f, -f, z}, {f, f, z}, {-f, f, z}, {-f, -f, z}, {-3, -f, z}}, true);
    }
    std::vector<Point> pickets;
    for (int side = 0; side < 4; side++)
        for (int i = 0; i < 58; i++) {
            const Point foot = OnCircle(1, side / 4.0, 0) * (GROUND - 1) +
                               OnCircle(1, side / 4.0 + 0.25, 0) * (i - GROUND + 1);
            if (foot.y < 2 - GROUND && std::abs(foot.x) < 3)
                continue; // the way in
            pickets.push_back(foot);
            pickets.push_back(foot + UP * 1.15);
        }
    content.AddPolyline(pickets, false);
    return town.id;
}

void WriteTown(ModelWriter& writer, int size)
{
    const TownMaterials m = AddMaterials(writer);
    auto& land = writer.AddDefinition("Land");
    for (int i = 0; i < size; i++)
        for (int j = 0; j < size; j++) {
            const Point middle{2 * GROUND * (i - (size - 1) / 2.0),
                               2 * GROUND * (j - (size - 1) / 2.0), 0};
            const double g = GROUND;
            const double s = 11; // where the square lies
            land.content.AddPolygon({{middle + Point{-g, -g, 0}, middle + Point{g, -g, 0},
                                      middle + Point{g, g, 0}, middle + Point{-g, g, 0}},
                                     {middle + Point{-s, -s, 0}, middle + Point{-s, s, 0},
                                      middle + Point{s, s, 0}, middle + Point{s, -s, 0}}},
                                    Plain(m.grass), Plain(m.grass));
            const int town = AddOneTown(writer, m);
            land.content.AddGroup(town, Placement::At(middle));
        }

    writer.before_update = {
        {{{"cmd", "layers"},
          {"names", {"Layer0", "Houses", "Plants", "Street life"}},
          {"id_list", {1, 1, 1, 1}},
          {"history", {"1,0,1,2,3:Town"}}},
         {}},
        {{{"cmd", "scenes"}, {"names", {"At the fountain", "From the tower"}}}, {}},
        // The floor point, the way one looks, then: a floor point, quickly, life size, turned.
        {{{"cmd", "set_scene"}, {"id", 0}, {"v", {0, -275, 1, 0, 1, 0, 1, 1, 0, 1}}}, {}},
        // On the tip of its roof, which hides the town from whoever stands below.
        {{{"cmd", "set_scene"}, {"id", 1}, {"v", {315, 315, 592, -1, -1, 0, 1, 1, 0, 1}}}, {}}};
}

} // namespace

Model MakeTown(int size)
{
    ModelWriter writer;
    WriteTown(writer, size);
    return writer.Finish();
}

std::vector<PaintedFace> TownFaces()
{
    ModelWriter writer;
    WriteTown(writer, 1);
    return writer.Faces();
}

} // namespace peers
