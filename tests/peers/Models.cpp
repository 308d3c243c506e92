/*
 * Builds whole models as lists of frames, in the order in which they are to be sent. The Make
 * functions fill a ModelWriter with materials and definitions, and Finish turns these into frames
 * and adds the counters. Definition 0 is the top of the model: counting, painting and the overall
 * bounds start there and follow the groups into the definitions they place. Groups refer to
 * definitions by index, and no definition may contain itself, even indirectly, or these walks
 * wouldn't end.
 */
#include "peers/Models.h"

#include <algorithm>
#include <functional>

namespace peers {

namespace {

constexpr double INCHES = 39.37007874015748; // in a metre

// Six numbers in a row: x, y, z of the first corner, then of the second.
Json Corners(const std::array<Point, 2>& bounds)
{
    Json corners = Json::array();
    for (const Point& p : bounds)
        for (double value : {p.x, p.y, p.z})
            corners.push_back(value * INCHES);
    return corners;
}

const Json IDENTITY = {1, 0, 0, 0, 0, 1, 0, 0, 0, 0, 1, 0, 0, 0, 0, 1};

Json StartUpdate()
{
    // The empty "v" has to be spelled out, as bare braces wouldn't give an array.
    return {
        {"cmd", "start_update"}, {"id_list", {0}}, {"v", Json::array()}, {"transform", IDENTITY}};
}

Json Config(const char* name, Json v)
{
    return {{"cmd", "setconfig"}, {"name", name}, {"v", std::move(v)}};
}

} // namespace

// Keeps only the definitions, in their order, between a start and an end of its own. Materials,
// textures and settings are left out.
std::vector<Frame> Model::AsUpdate() const
{
    std::vector<Frame> update{{StartUpdate(), {}}};
    for (const Frame& frame : frames)
        if (frame.record.at("cmd") == "setentities")
            update.push_back(frame);
    update.push_back({{{"cmd", "updatecomplete"}}, {}});
    return update;
}

// Sends a single definition again. An unknown one gives no frames at all, not an empty update; a
// record without an id counts as definition 0.
std::vector<Frame> Model::AsUpdate(int definition) const
{
    for (const Frame& frame : frames)
        if (frame.record.at("cmd") == "setentities" && frame.record.value("id", 0) == definition)
            return {{StartUpdate(), {}}, frame, {{{"cmd", "updatecomplete"}}, {}}};
    return {};
}

int ModelWriter::AddMaterial(const std::string& name, uint32_t rgb, double alpha)
{
    // Swaps red and blue: 0x7da35a becomes 0x5aa37d. The colour must fit in 24 bits, since
    // anything above would end up in the result.
    const uint32_t bgr = (rgb & 0xff) << 16 | (rgb & 0xff00) | rgb >> 16;
    // These three lists grow together, so the returned index fits each of them.
    names.push_back(name);
    colors.push_back(rgb);
    materials.push_back({{{"cmd", "material"},
                          {"name", name},
                          {"material_def",
                           {{"display_name", name},
                            {"alpha", alpha},
                            {"color", bgr},
                            {"width", -1},
                            {"height", 0}}}},
                         {}});
    return static_cast<int>(names.size()) - 1;
}

int ModelWriter::AddMaterial(const std::string& name, uint32_t rgb, double alpha, Texture texture)
{
    const int index = AddMaterial(name, rgb, alpha);
    // Refers to the material just added; the values below replace the width and height it was
    // given there.
    Json& def = materials.back().record["material_def"];
    def["width"] = texture.width * INCHES;
    def["height"] = texture.height * INCHES;
    def["pixel_width"] = texture.pixel_width;
    def["pixel_height"] = texture.pixel_height;
    Json record{{"cmd", "texture"}, {"name", name}};
    // Keys of the texture's own record win over the two set here.
    record.update(texture.record);
    textures.push_back({record, std::move(texture.bytes)});
    return index;
}

void ModelWriter::SetExtra(int material, std::vector<double> extra)
{
    // An index of -1, the default material, becomes a huge number and makes at() throw.
    materials.at(size_t(material)).record["material_def"]["extra"] = std::move(extra);
}

// The id is the position in the list, which is how groups find their definition. Each definition
// is allocated on its own, so references returned earlier stay valid while the list grows.
ModelWriter::Definition& ModelWriter::AddDefinition(const std::string& name)
{
    auto definition = std::make_unique<Definition>();
    definition->id = static_cast<int>(definitions.size());
    definition->name = name;
    definitions.push_back(std::move(definition));
    return *definitions.back();
}

// Gives two kinds of totals: the "model" ones take each definition once, the "geometry" ones once
// for every time it is placed.
Counters ModelWriter::Count() const
{
    double faces = 0, edges = 0, groups = 0, bytes = 0;
    for (const auto& definition : definitions) {
        const auto counts = definition->content.Count();
        faces += counts.faces;
        edges += counts.edges;
        groups += counts.groups;
        bytes += static_cast<double>(definition->content.Payload().size());
    }
    // A definition counts as often as it is placed, and so does what it places.
    double placed_faces = 0, placed_edges = 0, placed_groups = 0;
    // Goes down one call per placement: 6 faces in a definition placed twice, inside one that is
    // placed 3 times, add 36. An image adds both a face and a group here, but isn't in the sums
    // above.
    std::function<void(const Definition&)> place = [&](const Definition& definition) {
        const auto counts = definition.content.Count();
        placed_faces += counts.faces + counts.images;
        placed_edges += counts.edges;
        placed_groups += counts.groups + counts.images;
        for (const auto& group : definition.content.Groups())
            place(*definitions.at(static_cast<size_t>(group.definition)));
    };
    place(*definitions.at(0));
    return {{"geometry faces", placed_faces},
            {"geometry edges", placed_edges},
            {"geometry groups", placed_groups},
            {"model groups", groups},
            {"model faces", faces},
            {"model edges", edges},
            {"model group bytes", bytes}};
}

std::vector<PaintedFace> ModelWriter::Faces() const
{
    std::vector<PaintedFace> faces;
    using Way = std::vector<const Placement*>; // innermost last
    // Carries the placements from the top down to the current definition. They are pointers into
    // the definitions, which don't change meanwhile.
    std::function<void(const Definition&, Way)> place = [&](const Definition& one, Way way) {
        for (const auto& polygon : one.content.Polygons()) {
            // This reference is good only until the next face is added, so it must not be kept
            // across the calls for the groups below.
            PaintedFace& face = faces.emplace_back();
            face.loops = polygon.loops;
            if (polygon.material >= 0)
                face.rgb = colors.at(size_t(polygon.material));
            // The innermost placement comes first. In MakeHouse the table's corner (0, 0, 0) goes
            // to (0.25, 0.25, 0) in the hall and then to (2.5, 0.5, 0); the other way round, x
            // would be 0.75.
            for (Loop& loop : face.loops)
                for (Point& point : loop)
                    for (size_t i = way.size(); i-- > 0;)
                        point = way[i]->Apply(point);
        }
        for (const auto& group : one.content.Groups()) {
            Way deeper = way;
            deeper.push_back(&group.place);
            place(*definitions.at(size_t(group.definition)), deeper);
        }
    };
    place(*definitions.at(0), {});
    return faces;
}

std::array<Point, 2> ModelWriter::BoundsOf(const Definition& definition) const
{
    Entities all; // only to enclose points
    const auto counts = definition.content.Count();
    // Without own points the bounds are zero, and enclosing them would stretch a definition that
    // has only distant groups back to its origin.
    if (counts.faces + counts.edges > 0)
        for (const Point& corner : definition.content.Bounds())
            all.Enclose(corner);
    for (const auto& group : definition.content.Groups()) {
        const auto inner = BoundsOf(*definitions.at(static_cast<size_t>(group.definition)));
        // The bits of `corner` choose the lower or upper x, y and z: 5 takes the second x, first y
        // and second z. All eight are needed, because after a turn any of them may be the
        // outermost.
        for (int corner = 0; corner < 8; corner++)
            all.Enclose(group.place.Apply(
                {inner[corner & 1].x, inner[corner >> 1 & 1].y, inner[corner >> 2].z}));
    }
    return all.Bounds();
}

// The order matters: materials come before the entities that use them by index, and textures
// follow "modelcomplete", which tells how many there are. At least one definition is needed, for
// the overall bounds and the counters.
Model ModelWriter::Finish() const
{
    Model model;
    auto add = [&model](Json record, Bytes raw = {}) {
        model.frames.push_back({std::move(record), std::move(raw)});
    };
    Json v = clear_values;
    // The number of definitions goes in front of the given values: 0, 0, 1, 0 with one definition
    // becomes 1, 0, 0, 1, 0.
    v.insert(v.begin(), definitions.size());
    add({{"cmd", "clearmodel"},
         {"id", extension},
         {"v", v},
         {"transform", Corners(BoundsOf(*definitions.at(0)))}});
    add({{"cmd", "materials"}, {"names", names}, {"transform", IDENTITY}});
    model.frames.insert(model.frames.end(), materials.begin(), materials.end());
    model.frames.insert(model.frames.end(), before_update.begin(), before_update.end());
    add(StartUpdate());
    for (const auto& definition : definitions) {
        Json record{{"cmd", "setentities"},
                    {"id", definition->id},
                    {"name", definition->name},
                    {"transform", Corners(BoundsOf(*definition))}};
        if (definition->flags)
            record["v"] = {definition->flags};
        if (!definition->dyncomp.empty())
            record["dyncomp"] = definition->dyncomp;
        add(record, definition->content.Payload());
    }
    add({{"cmd", "modelcomplete"}, {"v", {textures.size()}}});
    add(Config("length_format", {0}));
    add(Config("allowed_actions", {1, 1, 1})); // the user may choose tools, and edges show
    add(Config("snap_scale", {0.022}));
    model.frames.insert(model.frames.end(), textures.begin(), textures.end());
    add({{"cmd", "texturescomplete"}});
    model.counters = Count();
    return model;
}

Model MakeSquare()
{
    ModelWriter writer;
    Entities& content = writer.AddDefinition("square").content;
    content.AddPolygon({{{0, 0, 0}, {1, 0, 0}, {1, 1, 0}, {0, 1, 0}}});
    return writer.Finish();
}

namespace {
// The sides of a cube of one metre, stretched to that height.
std::array<Loop, 6> Sides(double height)
{
    const Point a{0, 0, 0}, b{1, 0, 0}, c{1, 1, 0}, d{0, 1, 0};
    const Point e{0, 0, height}, f{1, 0, height}, g{1, 1, height}, h{0, 1, height};
    return {{{d, c, b, a}, {e, f, g, h}, {a, b, f, e}, {b, c, g, f}, {c, d, h, g}, {d, a, e, h}}};
}
} // namespace

Model MakeBox(double height, const std::vector<Line>& more_edges)
{
    return MakeBox(BoxLook{.height = height, .edges = more_edges});
}

Model MakeBox(const BoxLook& look)
{
    const double height = look.height;
    ModelWriter writer;
    writer.clear_values = {0, 0, 1, 0};
    writer.extension = look.extension;
    Entities& content = writer.AddDefinition("box").content;
    const Point a{0, 0, 0}, b{1, 0, 0}, c{1, 1, 0}, d{0, 1, 0};
    const Point e{0, 0, height}, f{1, 0, height}, g{1, 1, height}, h{0, 1, height};
    // The edges are added before the sides, so AddPolygon finds them and shares them instead of
    // making new ones.
    for (auto [from, to] : {Line{a, b}, Line{b, c}, Line{c, d}, Line{d, a}, Line{e, f}, Line{f, g},
                            Line{g, h}, Line{h, e}, Line{a, e}, Line{b, f}, Line{c, g}, Line{d, h}})
        content.AddEdge(from, to);
    // A loose edge beside the box. It belongs to the bounds, which therefore begin at x = -0.617
    // and y = -0.8, not at the box's corner.
    content.AddEdge({-0.617, -0.8, 0}, {-0.617, -0.8, 1.2345});
    for (const Line& line : look.edges)
        content.AddEdge(line[0], line[1]);
    // Faces begin at 21 as long as the edges stay below that. With many more edges the numbering
    // just goes on, so no id is given twice; the same holds for 41 below.
    content.next_id = std::max(content.next_id, 21);
    for (const Loop& side : Sides(height))
        content.AddPolygon({side});

    content.next_id = std::max(content.next_id, 41);
    // The second definition exists only when there are groups, so a plain box has just one.
    if (!look.groups.empty()) {
        auto& cube = writer.AddDefinition("cube");
        for (const Loop& side : Sides(1))
            cube.content.AddPolygon({side});
        for (const auto& group : look.groups)
            content.AddGroup(cube.id, Placement::At(group.corner, 0, group.size));
    }
    for (const auto& text : look.texts)
        content.AddText(text.at, text.text_at, text.text, text.leader, text.sound);
    return writer.Finish();
}

// `inside` is an index into `blocks`, and a chain of these must not lead back to its start.
// Position and size count in the surrounding block's measure: 0.5 inside a block of size 2 is one
// metre.
Model MakeBlocks(const std::vector<Block>& blocks)
{
    ModelWriter writer;
    writer.clear_values = {0, 0, 1, 0};
    auto& top = writer.AddDefinition("blocks");
    auto add_cube = [&]() -> ModelWriter::Definition& {
        auto& cube = writer.AddDefinition("block");
        for (const Loop& side : Sides(1))
            cube.content.AddPolygon({side});
        return cube;
    };
    // Those with others inside have a definition of their own.
    std::vector<ModelWriter::Definition*> definitions(blocks.size());
    // `around` refers to the slot in the list, so a second block inside the same one finds it
    // filled and adds no further cube. This loop has to finish first, since a block may come
    // before the one it is in.
    for (const Block& block : blocks)
        if (block.inside)
            if (auto& around = definitions.at(size_t(*block.inside)); !around)
                around = &add_cube();
    // Shared by all blocks with nothing inside: with blocks 1 and 2 inside block 0, there are
    // three definitions, the top, block 0's own and this one.
    auto& simple = add_cube();
    for (size_t i = 0; i < blocks.size(); i++) {
        const Block& block = blocks[i];
        auto& around = block.inside ? *definitions.at(size_t(*block.inside)) : top;
        GroupLook look{.component = true, .locked = block.locked, .animation = block.animation};
        // Sets the id from the block's index, whichever definition it goes into: block 3 gets 44.
        around.content.next_id = 41 + int(i);
        const int id = around.content.AddGroup(definitions[i] ? definitions[i]->id : simple.id,
                                               Placement::At(block.at, 0, block.size), look);
        if (!block.attrs.empty())
            around.dyncomp.push_back({{"id", id}, {"attrs", block.attrs}});
    }
    return writer.Finish();
}

Model MakeYard()
{
    ModelWriter writer;
    writer.clear_values = {0, 0, 1, 0};
    const int lawn = writer.AddMaterial("lawn", 0x7da35a),
              brick = writer.AddMaterial("brick", 0xb5654a),
              glass = writer.AddMaterial("glass", 0x9cc7e0, 0.2),
              thorns = writer.AddMaterial("thorns", 0x5d2f6b),
              stone = writer.AddMaterial("stone", 0xb9b4a8);
    writer.SetExtra(thorns, {1});
    Entities& content = writer.AddDefinition("yard").content;
    // `from` is the corner with the smaller x and y, which makes the loop anticlockwise from
    // above. Both must have the same z.
    auto flat = [&](Point from, Point to, int material) {
        content.AddPolygon({{from, {to.x, from.y, from.z}, to, {from.x, to.y, from.z}}}, {material},
                           {material});
    };
    auto upright = [&](Point from, Point to, int material) { // from and to stand on the ground
        // Only the height is taken from to.z: the brick wall goes from (3, -2, 0) to (3, 2, 0),
        // then up to z = 4 and back.
        const Point up{0, 0, to.z - from.z}, end{to.x, to.y, from.z};
        content.AddPolygon({{from, end, end + up, from + up}}, {material}, {material});
    };
    flat({-20, -20, 0}, {20, 20, 0}, lawn);
    upright({3, -2, 0}, {3, 2, 4}, brick);
    upright({-2, -2, 0}, {2, -2, 4}, glass);
    // A centimetre above the lawn, so that the two don't lie in one plane.
    flat({-13, -1, 0.01}, {-11, 1, 0.01}, thorns);
    // Two blocks 2 m deep, 0.3 and 0.6 m high, each of four walls and a top. Going round from a to
    // d turns the fronts of the walls outwards.
    for (auto [begin, height] : {std::pair(3.0, 0.3), std::pair(7.0, 0.6)}) {
        const Point a{-1, begin, 0}, b{1, begin, 0}, c{1, begin + 2, 0}, d{-1, begin + 2, 0};
        const Point up{0, 0, height};
        for (auto [from, to] : {std::pair(a, b), std::pair(b, c), std::pair(c, d), std::pair(d, a)})
            upright(from, to + up, stone);
        flat(a + up, c + up, stone);
    }
    return writer.Finish();
}

Model ReadModel(const std::string& file)
{
    // The counters keep their defaults, since nothing is counted in a stored model.
    return {ReadFrames(file), {}};
}

// Any name not listed is taken as a file to read. `size` matters only for "samples", where 1 means
// no additional materials, and for "town".
Model MakeModel(const std::string& name, int size)
{
    if (name == "square")
        return MakeSquare();
    if (name == "box")
        return MakeBox();
    if (name == "samples")
        return MakeSamples({.more_materials = size - 1});
    if (name == "yard")
        return MakeYard();
    if (name == "house")
        return MakeHouse();
    if (name == "town")
        return MakeTown(size);
    return ReadModel(name);
}

} // namespace peers
