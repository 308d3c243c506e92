/*
 * Turns edges and faces, or a single picture, into flat lists of corners and writes those as one
 * COLLADA mesh. Corners go into parallel arrays of positions, normals and texture coordinates.
 * Index lists grouped by material point into them, kept apart for sides without holes, sides with
 * holes, and lines. Edges are collected first and faces look them up by id, which also marks them
 * as used, so that what is left over can become lines. Writing changes none of this and comes
 * after everything has been added.
 */
#include "files/DaeGeometry.h"

#include <numeric>

#include <fmt/format.h>

using engine::BadRecord;

// Codes from NOTE_MAT up carry a colour in their low 24 bits: with the prefix "Material", NOTE_MAT
// + 0xFF8000 gives "MaterialNoteFF8000", while the plain index 7 gives "Material7".
std::string dae::MaterialName(int code, const std::string& prefix)
{
    switch (code) {
    case EDGE_MAT:
        return prefix + "Edge";
    case DEFAULT_FRONT_MAT:
        return prefix + "Default";
    // AddSides drops back sides with this code, so asking for its name is an error in the program,
    // not in the model file.
    case DEFAULT_BACK_MAT:
        throw std::logic_error("DefaultBack");
    }
    if (code >= NOTE_MAT)
        return fmt::format("{}Note{:06X}", prefix, code & 0xFFFFFF);
    return prefix + std::to_string(code);
}

// ── From the payload ──

void dae::Geometry::ReadEntities(const QCommand& setentities, const EditFrame& frame,
                                 int material_count)
{
    const std::span payload(setentities.rawdata.data(), setentities.rawdata.size());
    // Edges get a pass of their own because ReadLoop must find every edge a face names, wherever
    // it stands in the payload. Loose edges have to wait until all faces are read, since reading a
    // face is what marks its edges as used.
    ReadEdges(payload);
    QEntity entity(payload);
    for (size_t at = 0; at < payload.size();)
        if (entity.ParseNext(at) == QEntity::T_FACE)
            ReadFace(entity, frame, material_count);
    AddLooseEdges();
}

static Vector3d Direction(const QEntity& entity, int index)
{
    return {entity.ExtractDouble(index), entity.ExtractDouble(index + 1),
            entity.ExtractDouble(index + 2)};
}

void dae::Geometry::ReadEdges(std::span<const uint8_t> payload)
{
    QEntity entity(payload);
    for (size_t at = 0; at < payload.size();) {
        if (entity.ParseNext(at) != QEntity::T_EDGE)
            continue;
        // Only positions are scaled; the normals below are directions and keep their length.
        Edge edge{Direction(entity, 0) * QCommand::SCALE, Direction(entity, 3) * QCommand::SCALE};
        edge.hidden = entity.flags & QEntity::FL_EDGE_HIDDEN;
        edge.used_in_face = entity.flags & QEntity::FL_NOT_STANDALONE;
        edge.smooth = entity.flags & QEntity::FL_EDGE_SMOOTH;
        if (edge.smooth) {
            edge.normal1 = Direction(entity, 6);
            edge.normal2 = Direction(entity, 9);
        }
        // Holds an index, not a pointer, because the vector moves its edges as it grows. If an id
        // comes twice, faces get the later edge.
        edge_places[entity.id] = edges.size();
        edges.push_back(edge);
    }
}

void dae::Geometry::ReadFace(QEntity& entity, const EditFrame& frame, int material_count)
{
    const Vector3d normal = Direction(entity, 0).normalized();
    // An index outside the known materials falls back to the default of its side: with a
    // material_count of 3, codes 0 to 2 are kept, while -1 and 3 are replaced.
    auto material = [&](int index, int otherwise) {
        const int code = entity.ExtractInt(index);
        return code >= 0 && code < material_count ? code : otherwise;
    };
    const int front_mat = material(3, DEFAULT_FRONT_MAT), back_mat = material(4, DEFAULT_BACK_MAT);
    // The fields before this one are the normal (0 to 2) and the two material codes (3 and 4).
    int index = 5;
    const Matrix4x4d front =
        TextureMatrix(entity.ExtractUVs(index, QEntity::FL_FACE_UV1), normal, frame);
    const Matrix4x4d back =
        TextureMatrix(entity.ExtractUVs(index, QEntity::FL_FACE_UV2), normal, frame);
    std::vector<Loop> loops;
    size_t at = entity.GetFirstLoopPosition();
    for (bool done = false; !done;)
        loops.push_back(ReadLoop(entity.FaceNextLoop(at, done), normal, front, back));
    AddSides(loops, front_mat, back_mat);
}

// Each entry names an edge; a negative one runs backwards. The corner is where the edge starts.
dae::Geometry::Loop dae::Geometry::ReadLoop(const std::vector<int>& edge_ids,
                                            const Vector3d& normal, const Matrix4x4d& front,
                                            const Matrix4x4d& back)
{
    const size_t length = edge_ids.size();
    if (length < 2)
        throw BadRecord("bogus loop");
    Loop loop(length);
    // The flat normal of the face is the starting value. It has to be set before the loop below,
    // where smooth edges overwrite it at both of their ends.
    for (Corner& corner : loop)
        corner.normal = normal;
    for (size_t k = 0; k < length; k++) {
        const int id = edge_ids[k];
        const auto found = edge_places.find(std::abs(id));
        if (found == edge_places.end())
            throw BadRecord("a face names the edge " + std::to_string(std::abs(id)) +
                            ", which isn't there");
        Edge& edge = edges[found->second];
        edge.used_in_face = true;
        loop[k].point = id > 0 ? edge.pos1 : edge.pos2;
        if (edge.smooth) {
            loop[k].normal = id > 0 ? edge.normal1 : edge.normal2;
            // The edge ends at the next corner, and the last edge ends at the first one: in a loop
            // of four, k = 3 sets corners 3 and 0. Where two smooth edges meet, the one handled
            // later wins; where a smooth edge meets a hard one, the smooth normal stays.
            loop[(k + 1) % length].normal = id > 0 ? edge.normal2 : edge.normal1;
        }
        loop[k].front = TextureCoordinates(front, loop[k].point);
        loop[k].back = TextureCoordinates(back, loop[k].point);
    }
    return loop;
}

void dae::Geometry::AddPicture(int material, double width, double height)
{
    const double w = width * QCommand::SCALE, h = height * QCommand::SCALE;
    const Vector3d down(0, 0, -1);
    // Seen from above the corners run clockwise, which matches the normal pointing down. So the
    // front of the picture faces the ground and its back faces up; both show the same material.
    const Loop corners{{{0, 0, 0}, down, {0, 0}, {0, 0}},
                       {{0, h, 0}, down, {0, 1}, {0, 1}},
                       {{w, h, 0}, down, {1, 1}, {1, 1}},
                       {{w, 0, 0}, down, {1, 0}, {1, 0}}};
    AddSides({corners}, material, material);
}

// ── Sides and lines ──

void dae::Geometry::AddSides(const std::vector<Loop>& loops, int front_mat, int back_mat)
{
    AddSide(loops, front_mat, false);
    if (back_mat != DEFAULT_BACK_MAT)
        AddSide(loops, back_mat, true);
}

void dae::Geometry::AddSide(const std::vector<Loop>& loops, int material, bool is_back)
{
    // A side with one loop fits a polylist, which needs just a count and its indices: a quad whose
    // first corner is 8 adds the count 4 and the indices 8 to 11. Sides with holes are kept as
    // polygons.
    if (loops.size() == 1) {
        Sides& sides = polylists[material];
        const int first = AddCorners(loops[0], is_back);
        for (int i = 0; i < int(loops[0].size()); i++)
            sides.corners.push_back(first + i);
        sides.counts.push_back(int(loops[0].size()));
        return;
    }
    Polygon polygon;
    for (const Loop& loop : loops) {
        std::vector<int> corners(loop.size());
        std::iota(corners.begin(), corners.end(), AddCorners(loop, is_back));
        if (!polygon.empty())
            std::reverse(corners.begin(), corners.end());
        polygon.push_back(std::move(corners));
    }
    polygons[material].push_back(std::move(polygon));
}

// Corners aren't shared between sides, as the normal and the texture coordinates differ from front
// to back. One index serves all three arrays, so they must grow together. With 24 numbers in
// positions, the next corner is number 8.
int dae::Geometry::AddCorners(const Loop& loop, bool is_back)
{
    const int first = int(positions.size() / 3);
    for (const Corner& corner : loop) {
        const Vector3d normal = is_back ? -corner.normal : corner.normal;
        const Vector2d texcoord = is_back ? corner.back : corner.front;
        positions.insert(positions.end(), {corner.point.x, corner.point.y, corner.point.z});
        normals.insert(normals.end(), {normal.x, normal.y, normal.z});
        texcoords.insert(texcoords.end(), {texcoord.x, texcoord.y});
    }
    return first;
}

void dae::Geometry::AddLooseEdges()
{
    // With no faces, normals and texcoords stay empty and Write leaves out their sources.
    const bool with_faces = !normals.empty();
    for (const Edge& edge : edges) {
        if (edge.hidden || edge.used_in_face)
            continue;
        const int first = int(positions.size() / 3);
        for (const Vector3d& point : {edge.pos1, edge.pos2}) {
            positions.insert(positions.end(), {point.x, point.y, point.z});
            if (!with_faces)
                continue;
            // They share the list of corners with the faces, so they need as many of everything.
            normals.insert(normals.end(), {0, 0, 1});
            texcoords.insert(texcoords.end(), {0, 0});
        }
        AddLine(EDGE_MAT, first, first + 1);
    }
}

void dae::Geometry::AddLine(int material, int from, int to)
{
    auto& corners = lines[material];
    corners.insert(corners.end(), {from, to});
}

// A material can occur in several of the lists; the set names it once.
std::set<int> dae::Geometry::Materials() const
{
    std::set<int> codes;
    for (auto& [code, sides] : polygons)
        codes.insert(code);
    for (auto& [code, sides] : polylists)
        codes.insert(code);
    for (auto& [code, corners] : lines)
        codes.insert(code);
    return codes;
}

// ── Into the document ──

std::string dae::Geometry::WriteSource(XmlWriter& xml, Ids& ids, std::span<const double> numbers,
                                       std::string_view components)
{
    // Each letter of `components` names one number of an entry, so their count is the stride: 24
    // numbers with "XYZ" make 8 entries. The id is returned without the "#" that references need.
    const std::string id = ids.Next(), array_id = ids.Next();
    xml.Start("source").Attribute("id", id);
    xml.Start("float_array").Attribute("id", array_id).Attribute("count", int64_t(numbers.size()));
    xml.Numbers(numbers);
    xml.End();
    xml.Start("technique_common");
    xml.Start("accessor")
        .Attribute("count", int64_t(numbers.size() / components.size()))
        .Attribute("source", "#" + array_id)
        .Attribute("stride", int64_t(components.size()));
    for (char component : components) {
        xml.Start("param").Attribute("name", std::string(1, component)).Attribute("type", "float");
        xml.End();
    }
    xml.End();
    xml.End();
    xml.End();
    return id;
}

void dae::Geometry::Write(XmlWriter& xml, Ids& ids, const std::string& id) const
{
    xml.Start("geometry").Attribute("id", id);
    xml.Start("mesh");
    std::vector<std::pair<std::string, std::string>> sources{
        {"POSITION", WriteSource(xml, ids, positions, "XYZ")}};
    if (!normals.empty())
        sources.emplace_back("NORMAL", WriteSource(xml, ids, normals, "XYZ"));
    if (!texcoords.empty())
        sources.emplace_back("TEXCOORD", WriteSource(xml, ids, texcoords, "ST"));
    // All sources are inputs of this one element, which is why the primitives below get by with a
    // single index per corner.
    const std::string vertices = ids.Next();
    xml.Start("vertices").Attribute("id", vertices);
    for (auto& [semantic, source] : sources) {
        xml.Start("input").Attribute("semantic", semantic).Attribute("source", "#" + source);
        xml.End();
    }
    xml.End();

    // Leaves the element open for its indices; the caller has to end it.
    auto start = [&](std::string_view element, size_t count, int material) {
        xml.Start(element)
            .Attribute("count", int64_t(count))
            .Attribute("material", MaterialName(material, "Material"));
        xml.Start("input")
            .Attribute("offset", "0")
            .Attribute("semantic", "VERTEX")
            .Attribute("source", "#" + vertices);
        xml.End();
    };
    auto indices = [&](std::string_view element, const std::vector<int>& numbers) {
        xml.Start(element).Numbers(numbers);
        xml.End();
    };
    // A material with both kinds of sides gets a polygons element here and a polylist below.
    for (auto& [material, faces] : polygons) {
        start("polygons", faces.size(), material);
        for (const Polygon& face : faces) {
            xml.Start("ph");
            indices("p", face[0]);
            for (size_t hole = 1; hole < face.size(); hole++)
                indices("h", face[hole]);
            xml.End();
        }
        xml.End();
    }
    for (auto& [material, sides] : polylists) {
        start("polylist", sides.counts.size(), material);
        indices("vcount", sides.counts);
        indices("p", sides.corners);
        xml.End();
    }
    for (auto& [material, corners] : lines) {
        // Corners are stored in pairs, so six indices are three lines.
        start("lines", corners.size() / 2, material);
        indices("p", corners);
        xml.End();
    }
    xml.End();
    xml.End();
}
