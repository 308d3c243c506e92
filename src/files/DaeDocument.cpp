/*
 * Turns a stream of records into a COLLADA file and a folder of pictures. Process takes them in
 * order: materials and notes, start_update, then entities, modelcomplete, textures and
 * texturescomplete. Geometry and images are written as they arrive, while names, placements and
 * materials stay in memory until WriteRest writes the tree, the components and the looks, which
 * refer back to the geometry by id. The seen marks set at modelcomplete decide which pictures are
 * saved and which materials are written, so the order of the records matters.
 */
#include "files/DaeDocument.h"

#include <fmt/chrono.h>
#include <fmt/format.h>

#include "engine/frame/Frame.h"
#include "engine/gpu/Texture.h"
#include "engine/platform/Numbers.h"
#include "render/TextureOps.h"

using engine::BadRecord;

namespace {

// As the desktop stores it, in metres.
std::array<double, 16> RowByRow(std::span<const double> stored)
{
    // The source holds columns one after the other, so its element 12 becomes element 3 here. Only
    // the shift, the last column's first three rows, is a length and gets scaled. The caller has
    // to bring at least 16 numbers.
    std::array<double, 16> rows;
    for (size_t i = 0; i < 4; i++)
        for (size_t j = 0; j < 4; j++)
            rows[4 * i + j] = stored[i + 4 * j] * (j == 3 && i < 3 ? QCommand::SCALE : 1);
    return rows;
}

// Fit for an XML name: letters of other alphabets go, since not every reader takes them.
std::string XmlName(const std::string& name, const std::string& kind, int number)
{
    auto is_letter = [](char c) { return (c >= 'A' && c <= 'Z') || (c >= 'a' && c <= 'z'); };
    std::string kept;
    for (char c : name)
        if (is_letter(c) || (c >= '0' && c <= '9') || c == '-' || c == '.' || c == '_')
            kept += c;
    // An XML name can't begin with a digit, a dash or a dot, and names may end up the same once
    // letters are dropped. So "2 Wände" of kind material and number 7 becomes material2Wnde_7.
    if (kept.empty() || !(is_letter(kept[0]) || kept[0] == '_'))
        kept = kind + kept;
    return kept + "_" + std::to_string(number);
}

std::string ColorText(double r, double g, double b, double a)
{
    return fmt::format("{:.6f} {:.6f} {:.6f} {:.6f}", r, g, b, a);
}

// What would end the path of an address.
std::string Reference(const std::string& folder, const std::string& file)
{
    std::string reference;
    // The percent sign has to go too, or "a%20b" would be read as an escaped space: it becomes
    // a%2520b.
    for (char c : folder + "/" + file)
        if (c == '#' || c == '%' || c == '?')
            reference += fmt::format("%{:02X}", c);
        else
            reference += c;
    return reference;
}

} // namespace

DaeDocument::DaeDocument(const engine::Path& file, engine::Path picture_folder,
                         std::string folder_name)
    : xml(file), picture_folder(std::move(picture_folder)), folder_name(std::move(folder_name))
{
}

void DaeDocument::Process(const QCommand& record)
{
    const std::string& cmd = record.cmd;
    if (cmd == "materials")
        return Materials(record);
    if (cmd == "material") {
        // The slot was made by the materials record, which must have come before; a name it didn't
        // list is refused.
        materials[size_t(MaterialIndex(record.name))].def = record.material_def;
        return;
    }
    if (cmd == "notes") {
        notes = record;
        return;
    }
    // Later start_update records do nothing, and unknown commands are passed over.
    if (cmd == "start_update" && !has_started) {
        StartDocument();
        return Strokes();
    }
    const bool is_content = cmd == "setentities" || cmd == "modelcomplete" || cmd == "texture" ||
                            cmd == "texturescomplete";
    if (is_content && !has_started)
        throw BadRecord("Invalid file format");
    if (cmd == "setentities")
        Entities(record);
    else if (cmd == "modelcomplete")
        PicturesInModel();
    else if (cmd == "texture")
        Texture(record);
    else if (cmd == "texturescomplete")
        WriteRest();
}

// ── Materials are announced ──

void DaeDocument::Materials(const QCommand& record)
{
    materials.resize(record.names.size());
    // The position in the list is the number by which faces, groups and pictures name a material.
    // A name given twice leads to its last position.
    for (size_t i = 0; i < record.names.size(); i++)
        material_indices[record.names[i]] = int(i);
    if (record.transform.size() < 16)
        return;
    const auto rows = RowByRow(record.transform);
    for (int i = 0; i < 4; i++)
        for (int j = 0; j < 4; j++)
            edit_frame.to(i, j) = rows[size_t(4 * i + j)];
    edit_frame.back = Matrix4x4d::Inverse(edit_frame.to);
}

int DaeDocument::MaterialIndex(const std::string& name) const
{
    const auto found = material_indices.find(name);
    if (found == material_indices.end())
        throw BadRecord("no material is called \"" + name + "\"");
    return found->second;
}

// ── The document begins ──

void DaeDocument::StartDocument()
{
    has_started = true;
    xml.Start("COLLADA")
        .Attribute("xmlns", "http://www.collada.org/2005/11/COLLADASchema")
        .Attribute("version", "1.4.1");
    xml.Start("asset");
    xml.Start("contributor");
    xml.TextElement("authoring_tool", "Quorvane exporter 0.0.1");
    xml.End();
    const std::string now =
        fmt::format("{:%Y-%m-%dT%H:%M:%SZ}",
                    fmt::gmtime(std::chrono::system_clock::to_time_t(engine::Clock::Date())));
    xml.TextElement("created", now);
    xml.TextElement("modified", now);
    xml.Start("unit").Attribute("meter", "1.0").Attribute("name", "meter");
    xml.End();
    xml.TextElement("up_axis", "Z_UP");
    xml.End();
}

void DaeDocument::OpenLibrary(std::string_view name)
{
    // Elements that follow each other in the same library share one element. A call while
    // something is open inside the library would close the wrong element.
    if (library == name)
        return;
    CloseLibrary();
    xml.Start(name);
    library = name;
}

void DaeDocument::CloseLibrary()
{
    if (!library.empty())
        xml.End();
    library.clear();
}

// ── Geometry ──

void DaeDocument::Strokes()
{
    // Notes have to arrive before start_update, since this runs once, right after the start.
    if (!notes)
        return;
    dae::Geometry strokes;
    engine::ByteReader bytes(notes->rawdata);
    std::vector<double> points;
    while (bytes.Left() >= 3 * sizeof(float))
        for (int i = 0; i < 3; i++)
            points.push_back(bytes.Read<float>() * QCommand::SCALE);
    const int64_t total = int64_t(points.size() / 3);
    std::set<int> colors;
    int64_t first = 0;
    for (const QNoteLine& stroke : notes->notes) {
        const int count = std::max(0, stroke.n / 3);
        if (first + count > total)
            throw BadRecord("a stroke has fewer points than it says");
        // The colour itself becomes the material's code, marked with NOTE_MAT, by which
        // WriteEffect knows it again.
        const int color = int(stroke.color & 0xFFFFFF);
        for (int k = 0; k + 1 < count; k++)
            strokes.AddLine(dae::NOTE_MAT | color, int(first) + k, int(first) + k + 1);
        // A single point draws no line, so its colour needs no material, but its place in the
        // points is still used up.
        if (count > 1)
            colors.insert(color);
        first += count;
    }
    if (colors.empty())
        return;
    stroke_colors.assign(colors.begin(), colors.end());
    strokes.SetPoints(points);
    OpenLibrary("library_geometries");
    strokes.Write(xml, ids, "Notes");
}

void DaeDocument::Entities(const QCommand& record)
{
    Definition& definition = definitions[OfDefinition(record.id)];
    definition = {};
    definition.name = record.name;
    dae::Geometry geometry;
    // Definition 0 is the model itself, where WriteVisualScene begins; only its entities are read
    // with the edit frame, the others with a plain one.
    geometry.ReadEntities(record, record.id == 0 ? edit_frame : dae::EditFrame(),
                          int(materials.size()));
    AddGeometry(definition, geometry, "Faces" + std::to_string(record.id));
    ReadPlaced(record, definition);
}

void DaeDocument::AddGeometry(Definition& definition, const dae::Geometry& geometry,
                              const std::string& id)
{
    // geometry_id stays empty then, which tells WriteInstance to write nothing.
    if (geometry.IsEmpty())
        return;
    OpenLibrary("library_geometries");
    definition.geometry_id = id;
    definition.has_texcoords = geometry.HasTextureCoordinates();
    definition.materials = geometry.Materials();
    geometry.Write(xml, ids, id);
}

void DaeDocument::ReadPlaced(const QCommand& record, Definition& definition)
{
    const std::span payload(record.rawdata.data(), record.rawdata.size());
    QEntity entity(payload);
    // ParseNext moves at on to the next entity, so the loop has no step of its own, and unwanted
    // kinds need only continue.
    for (size_t at = 0; at < payload.size();) {
        const int kind = entity.ParseNext(at);
        if (kind != QEntity::T_GROUP && kind != QEntity::T_IMAGE)
            continue;
        Placed placed;
        placed.id = entity.ExtractInt(0);
        if (kind == QEntity::T_GROUP) {
            placed.kind = entity.flags & QEntity::FL_GROUP_IS_COMPONENT ? Placed::Component
                                                                        : Placed::PlainGroup;
            placed.key = OfDefinition(placed.id);
            // A negative number here means no material of its own; WriteContent then hands down
            // the surrounding group's.
            placed.material = KnownMaterial(entity.ExtractInt(1));
            placed.matrix = RowByRow(entity.ExtractTransform(2));
        } else if (KnownMaterial(placed.id) >= 0) {
            placed.kind = Placed::Picture;
            placed.key = OfPicture(placed.id);
            placed.matrix = RowByRow(entity.ExtractTransform(1));
        } else {
            continue; // nothing to show
        }
        definition.placed.push_back(placed);
    }
}

void DaeDocument::PicturesInModel()
{
    // Gathered first, because the loop walks the very map to which the rectangles are added below.
    // The set also gives a picture placed many times a single rectangle.
    std::set<int> pictures;
    for (auto& [key, definition] : definitions) {
        // Codes below zero have no entry in materials.
        for (int code : definition.materials)
            if (code >= 0)
                materials[size_t(code)].seen = true;
        for (const Placed& placed : definition.placed)
            if (placed.kind == Placed::Picture)
                pictures.insert(placed.id);
            else if (placed.material >= 0)
                materials[size_t(placed.material)].seen = true;
    }
    for (int picture : pictures) {
        Material& material = materials[size_t(picture)];
        material.seen = true;
        dae::Geometry rectangle;
        rectangle.AddPicture(picture, material.def.width, material.def.height);
        AddGeometry(definitions[OfPicture(picture)], rectangle,
                    "FaceImg" + std::to_string(picture));
    }
    CloseLibrary();
}

// ── Pictures ──

void DaeDocument::Texture(const QCommand& record)
{
    const int index = MaterialIndex(record.name);
    Material& material = materials[size_t(index)];
    if (!material.seen)
        return;
    // transparent is set only when a picture was saved, so having a value at all means that the
    // material has a picture.
    if (material.transparent)
        throw BadRecord("the material \"" + record.name + "\" has two pictures");
    std::vector<uint8_t> encoded;
    std::span<const uint8_t> file(record.rawdata.data(), record.rawdata.size());
    constexpr int NO_CLEAR_PIXELS = 255;
    // For a finished image file the record decides: 254 or less counts as transparent, 255
    // doesn't. For plain rows the pixels themselves are looked at below.
    bool transparent = record.undone_ops < NO_CLEAR_PIXELS;
    if (record.id_list.given && !record.id_list.empty()) {
        const auto image = TextureOps::LoadPlainRows(
            {record.id_list.at(0), record.id_list.at(1), record.id_list.at(2), file},
            std::numeric_limits<int>::max(), record.name);
        if (!image)
            return;
        transparent = TextureOps::HasTransparentPixels(*image);
        encoded = engine::EncodePng(*image);
        // encoded is declared outside this block since file only points to its bytes until they
        // are saved.
        file = encoded;
    }
    constexpr size_t SHORTEST = 3;
    // Too short to be a picture; the material keeps its plain colour, and file[0] below is sure to
    // exist.
    if (file.size() < SHORTEST)
        return;
    constexpr uint8_t JPEG = 255, PNG = 137; // their first bytes
    const std::string name = fmt::format("texture{}.{}", index,
                                         file[0] == JPEG  ? "jpg"
                                         : file[0] == PNG ? "png"
                                                          : "");
    std::filesystem::create_directories(picture_folder);
    engine::SaveFile(picture_folder / name, file);
    OpenLibrary("library_images");
    xml.Start("image").Attribute("id", dae::MaterialName(index, "Tex"));
    xml.TextElement("init_from", Reference(folder_name, name));
    xml.End();
    // Set last, so WriteEffect refers to an image only when its file and image element are there.
    material.transparent = transparent;
}

// ── The tree of groups ──

void DaeDocument::WriteRest()
{
    // The check comes before WriteContent, which would never end on a group inside itself. The
    // scene goes before the components because writing it fills pending_components.
    CloseLibrary();
    RefuseGroupsInsideThemselves();
    const std::string scene = WriteVisualScene();
    WriteComponents();
    WriteMaterials();
    xml.Start("scene");
    xml.Start("instance_visual_scene").Attribute("url", "#" + scene);
    xml.Finish();
    is_complete = true;
}

// In a damaged file: no reader could draw them. Components count, too, though each is written once.
void DaeDocument::RefuseGroupsInsideThemselves()
{
    // A stack of its own instead of recursion, so the depth of a file's groups can't use up the
    // call stack.
    struct Level {
        Definition* definition;
        size_t next = 0;
    };
    std::vector<Level> levels;
    auto enter = [&](Key key) {
        const auto found = definitions.find(key);
        if (found == definitions.end() || found->second.inside == Definition::Seen)
            return;
        // Open means that the walk is still inside this group. In 0, 1, 2, 1 the second 1 is met
        // while open and refused; a 1 placed twice side by side is Seen by then and skipped.
        if (std::exchange(found->second.inside, Definition::Open) == Definition::Open)
            throw BadRecord("the group \"" + found->second.name + "\" lies inside itself");
        levels.push_back({&found->second});
    };
    enter(OfDefinition(0));
    while (!levels.empty()) {
        Level& level = levels.back();
        if (level.next < level.definition->placed.size()) {
            // next is raised before enter runs, as enter may grow levels and leave the reference
            // level dangling.
            enter(level.definition->placed[level.next++].key);
            continue;
        }
        level.definition->inside = Definition::Seen;
        levels.pop_back();
    }
}

std::string DaeDocument::WriteVisualScene()
{
    const std::string id = ids.Next();
    xml.Start("library_visual_scenes");
    xml.Start("visual_scene").Attribute("id", id);
    xml.Start("node").Attribute("name", "Quorvane");
    WriteStrokesInstance();
    WriteContent(OfDefinition(0));
    xml.End();
    xml.End();
    xml.End();
    return id;
}

// With all groups inside, however deep they lie.
void DaeDocument::WriteContent(Key top)
{
    struct Level {
        Definition* definition;
        int group_material;
        size_t next = 0;
    };
    std::vector<Level> levels;
    // Writes the definition's own geometry and goes down into it. False means there is nothing to
    // go into, and the caller closes the node itself.
    auto enter = [&](Key key, int group_material) {
        const auto found = definitions.find(key);
        if (found == definitions.end())
            return false;
        WriteInstance(found->second, group_material);
        levels.push_back({&found->second, group_material});
        return true;
    };
    enter(top, -1);
    while (!levels.empty()) {
        Level& level = levels.back();
        if (level.next == level.definition->placed.size()) {
            // The node of the top level was opened by the caller, who also closes it; the others
            // were opened below.
            levels.pop_back();
            if (!levels.empty())
                xml.End(); // its node
            continue;
        }
        const Placed& placed = level.definition->placed[level.next++];
        const char* kind = placed.kind == Placed::Component ? "instance_"
                           : placed.kind == Placed::Picture ? "image_"
                                                            : "group_";
        xml.Start("node")
            .Attribute("id", ids.Next())
            .Attribute("name", kind + std::to_string(placed.id));
        xml.Start("matrix").Numbers(placed.matrix);
        xml.End();
        // A component is only referred to, so its content is in the file once however often it is
        // placed. One without a definition leaves an empty node.
        if (placed.kind == Placed::Component) {
            if (definitions.contains(placed.key)) {
                xml.Start("instance_node").Attribute("url", "#CDef" + std::to_string(placed.id));
                xml.End();
                pending_components.push_back(placed.key);
            }
            xml.End();
        } else if (!enter(placed.key,
                          placed.material >= 0 ? placed.material : level.group_material)) {
            xml.End();
        }
    }
}

void DaeDocument::WriteInstance(const Definition& definition, int group_material)
{
    if (definition.geometry_id.empty())
        return;
    xml.Start("instance_geometry").Attribute("url", "#" + definition.geometry_id);
    xml.Start("bind_material");
    xml.Start("technique_common");
    for (int code : definition.materials) {
        // Only faces with the default front take the group's material. The symbol stays what the
        // geometry was written with; just the target changes, so with group material 4 the default
        // symbol points to material 4.
        const int painted =
            code == dae::DEFAULT_FRONT_MAT && group_material >= 0 ? group_material : code;
        xml.Start("instance_material")
            .Attribute("symbol", dae::MaterialName(code, "Material"))
            .Attribute("target", "#" + dae::MaterialName(painted, "Mat"));
        // UVSET0 is the name that WriteEffect gives its textures; here it is tied to the
        // geometry's set 0.
        if (code != dae::EDGE_MAT && definition.has_texcoords) {
            xml.Start("bind_vertex_input")
                .Attribute("semantic", "UVSET0")
                .Attribute("input_semantic", "TEXCOORD")
                .Attribute("input_set", "0");
            xml.End();
        }
        xml.End();
    }
    xml.End();
    xml.End();
    xml.End();
}

void DaeDocument::WriteStrokesInstance()
{
    if (stroke_colors.empty())
        return;
    Definition strokes;
    strokes.geometry_id = "Notes";
    for (int color : stroke_colors)
        strokes.materials.insert(dae::NOTE_MAT | color);
    WriteInstance(strokes, -1);
}

void DaeDocument::WriteComponents()
{
    // Writing one component may add others to the list. is_in_library lets each be written once,
    // which also brings the loop to an end.
    while (!pending_components.empty()) {
        const Key key = pending_components.back();
        pending_components.pop_back();
        Definition& definition = definitions.at(key);
        if (std::exchange(definition.is_in_library, true))
            continue;
        OpenLibrary("library_nodes");
        // The upper half of the key holds the definition's number, so CDef7 here is what
        // WriteContent refers to for id 7.
        const int id = int(key >> 32);
        xml.Start("node")
            .Attribute("id", "CDef" + std::to_string(id))
            .Attribute("name", XmlName(definition.name, "component", id));
        WriteContent(key);
        xml.End();
    }
    CloseLibrary();
}

// ── How everything looks ──

void DaeDocument::WriteMaterials()
{
    // The two built-in looks are written whether used or not, as only entries of materials carry a
    // seen mark.
    std::vector<std::pair<int, std::string>> names{{dae::DEFAULT_FRONT_MAT, "default"},
                                                   {dae::EDGE_MAT, "edge"}};
    for (int i = 0; i < int(materials.size()); i++)
        if (materials[size_t(i)].seen)
            names.emplace_back(i, XmlName(materials[size_t(i)].def.display_name, "material", i));
    for (int color : stroke_colors)
        names.emplace_back(dae::NOTE_MAT | color, fmt::format("note_{:06X}", color));

    xml.Start("library_materials");
    for (auto& [code, name] : names) {
        xml.Start("material")
            .Attribute("id", dae::MaterialName(code, "Mat"))
            .Attribute("name", name);
        xml.Start("instance_effect").Attribute("url", "#" + dae::MaterialName(code, "Eff"));
        xml.End();
        xml.End();
    }
    xml.End();
    xml.Start("library_effects");
    for (auto& [code, name] : names)
        WriteEffect(code);
    xml.End();
}

void DaeDocument::WriteColor(std::string_view parent, std::string_view color)
{
    xml.Start(parent);
    xml.TextElement("color", color);
    xml.End();
}

void DaeDocument::WriteEffect(int code)
{
    // Three ranges: from NOTE_MAT on a stroke's colour, from 0 an index into materials, below 0
    // the built-in looks.
    const bool is_stroke = code >= dae::NOTE_MAT;
    const Material* material = code >= 0 && !is_stroke ? &materials[size_t(code)] : nullptr;
    const bool has_picture = material && material->transparent;
    xml.Start("effect").Attribute("id", dae::MaterialName(code, "Eff"));
    xml.Start("profile_COMMON");
    std::string sampler;
    if (has_picture) {
        // The texture names a sampler, the sampler a surface and the surface the image;
        // write_texture below relies on the sampler's id.
        const std::string surface = ids.Next();
        sampler = ids.Next();
        xml.Start("newparam").Attribute("sid", surface);
        xml.Start("surface").Attribute("type", "2D");
        xml.TextElement("init_from", dae::MaterialName(code, "Tex"));
        xml.End();
        xml.End();
        xml.Start("newparam").Attribute("sid", sampler);
        xml.Start("sampler2D");
        xml.TextElement("source", surface);
        xml.End();
        xml.End();
    }
    auto write_texture = [&] {
        xml.Start("texture").Attribute("texture", sampler).Attribute("texcoord", "UVSET0");
        xml.End();
    };
    auto write_number = [&](std::string_view element, double number) {
        xml.Start(element);
        xml.Start("float").Numbers(std::span(&number, 1));
        xml.End();
        xml.End();
    };

    xml.Start("technique").Attribute("sid", "COMMON");
    if (code == dae::EDGE_MAT || is_stroke) {
        const engine::Color color = is_stroke ? QCommand::ColRGB(uint32_t(code)) : engine::Color();
        xml.Start("constant");
        WriteColor("emission",
                   is_stroke ? fmt::format("{:.6f} {:.6f} {:.6f} 1", color.r, color.g, color.b)
                             : "0 0 0 1");
    } else {
        const engine::Color color =
            material ? QCommand::ColRGB(material->def.color) : engine::Color(1, 1, 1, 1);
        const double alpha = material ? double(material->def.alpha) : 1;
        constexpr double OPAQUE = 0.9995;
        xml.Start("lambert");
        if (has_picture) {
            xml.Start("diffuse");
            write_texture();
            xml.End();
        } else {
            WriteColor("diffuse", ColorText(color.r, color.g, color.b, alpha));
        }
        // A_ONE takes the opacity from the picture's alpha times transparency, so the material's
        // own alpha is multiplied in.
        if (has_picture && *material->transparent) {
            xml.Start("transparent").Attribute("opaque", "A_ONE");
            write_texture();
            xml.End();
            write_number("transparency", alpha);
        } else if (alpha <= OPAQUE) {
            // With RGB_ZERO a colour of 0 is opaque, so the opposite of alpha is written: 0.25
            // gives 0.75. Above 0.9995 the material counts as opaque and gets nothing.
            const double clear = 1 - alpha;
            xml.Start("transparent").Attribute("opaque", "RGB_ZERO");
            xml.TextElement("color", ColorText(clear, clear, clear, clear));
            xml.End();
            write_number("transparency", 1);
        }
    }
    xml.End();
    xml.End();
    xml.End();
    xml.End();
}
