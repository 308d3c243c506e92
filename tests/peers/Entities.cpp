/*
 * Writes entities as records in one flat array of doubles, which Payload returns as bytes. A
 * method that adds an entity takes the next id, opens the record with Begin, appends its fields
 * and closes it with End, which may add the length to the first value. Callers give points in
 * metres and the records hold inches. Edges are remembered by id and by their end points, so that
 * AddPolygon can share them between faces and Count can leave out those that a face uses.
 */
#include "peers/Entities.h"

#include <algorithm>
#include <cmath>
#include <cstring>
#include <numbers>
#include <stdexcept>

namespace peers {

namespace {

constexpr double INCHES = 39.37007874015748; // in a metre

enum Kind { EDGE = 1, GROUP = 3, IMAGE = 4, FACE = 5, TEXT = 6, MESH = 7, POLYLINE = 8 };

Point Cross(Point a, Point b)
{
    return {a.y * b.z - a.z * b.y, a.z * b.x - a.x * b.z, a.x * b.y - a.y * b.x};
}

double Length(Point a)
{
    return std::sqrt(a.x * a.x + a.y * a.y + a.z * a.z);
}

// Of any flat loop, also a hollow one.
Point Normal(const Loop& loop)
{
    // Adds up a fan of triangles from the first point; where the loop is hollow, some count
    // negatively and cancel out. A unit square taken anticlockwise sums to (0, 0, 2) and gives (0,
    // 0, 1). The loop must enclose some area, because the sum is divided by its length.
    Point sum;
    for (size_t i = 1; i + 1 < loop.size(); i++)
        sum = sum + Cross(loop[i] - loop[0], loop[i + 1] - loop[0]);
    return sum * (1 / Length(sum));
}

// A direction on an octahedron, in the headset's axes: 15 bits for x, 1 for "downwards", 1 unused,
// and 15 bits for its z, which is our y.
uint32_t Packed(Point normal)
{
    // Dividing by the sum of the absolute values puts the direction on the octahedron, where two
    // coordinates and a sign give the third. The lower bound keeps a zero vector from dividing by
    // zero.
    const double s =
        16380 / std::max(std::abs(normal.x) + std::abs(normal.y) + std::abs(normal.z), 1e-8);
    const auto x = static_cast<int32_t>(std::nearbyint(normal.x * s));
    const auto z = static_cast<int32_t>(std::nearbyint(normal.y * s));
    // x is shifted by 16384 to be positive, while the other one keeps its two's complement in the
    // top 15 bits. Straight up gives 0x4000, straight down 0xC000.
    return (normal.z < 0 ? 0x8000u : 0u) | (static_cast<uint32_t>(x + 16384) & 0x7fff) |
           static_cast<uint32_t>(z) << 17;
}

} // namespace

Placement Placement::At(Point where, double degrees, double scale)
{
    const double angle = degrees * std::numbers::pi / 180;
    // The matrix is stored column by column. Turning by 90 degrees at scale 2 sends X to (0, 2, 0)
    // and Y to (-2, 0, 0); the last column is the place in inches.
    const double c = std::cos(angle) * scale, s = std::sin(angle) * scale;
    return {{c, s, 0, 0, -s, c, 0, 0, 0, 0, scale, 0, where.x * INCHES, where.y * INCHES,
             where.z * INCHES, 1}};
}

Placement Placement::Upright() const
{
    Placement result = *this;
    for (int i = 0; i < 4; i++) { // its Y is now up, its Z looks south
        // Reads the unchanged matrix and writes to the copy, so neither assignment spoils the
        // other. The minus keeps the axes right-handed.
        result.m[4 + i] = m[8 + i];
        result.m[8 + i] = -m[4 + i];
    }
    return result;
}

Point Placement::Apply(Point p) const
{
    // Only the translation is in inches; the other columns have no unit, so metres go in and
    // metres come out.
    auto row = [&](int i) {
        return m[i] * p.x + m[4 + i] * p.y + m[8 + i] * p.z + m[12 + i] / INCHES;
    };
    return {row(0), row(1), row(2)};
}

Mapping MappingAlong(Point u, Point v, double size)
{
    // (u, v, q) of a point is affine in it: these are its values at one inch along each axis, with
    // q = 1 everywhere.
    constexpr double NONE = 1e300;
    // `size` is the length in metres over which the texture coordinate grows by 1: at 0.5 that is
    // 19.685 inches.
    const double per_inch = 1 / (size * INCHES);
    return {NONE,           NONE,           NONE, u.x * per_inch, v.x * per_inch, 1,
            u.y * per_inch, v.y * per_inch, 1,    u.z * per_inch, v.z * per_inch, 1};
}

void Entities::Begin(int kind_and_flags, int id)
{
    // End finds the first value again through this, so one record must be closed before the next
    // begins.
    record_start = values.size();
    Add(kind_and_flags);
    Add(id);
}

void Entities::End(bool inferable)
{
    // Kind and flags stay below 1024, so the length fits above them. A plain edge has 8 values,
    // its header included, and starts with 1 + 8 * 1024 = 8193. The length may be left out only
    // for records without optional parts.
    if (!(infer_length && inferable))
        values[record_start] += 1024.0 * static_cast<double>(values.size() - record_start);
}

void Entities::Enclose(Point p)
{
    if (!any_point)
        bounds = {p, p};
    any_point = true;
    bounds[0] = {std::min(bounds[0].x, p.x), std::min(bounds[0].y, p.y),
                 std::min(bounds[0].z, p.z)};
    bounds[1] = {std::max(bounds[1].x, p.x), std::max(bounds[1].y, p.y),
                 std::max(bounds[1].z, p.z)};
}

void Entities::AddPoint(Point p)
{
    // The bounds stay in metres, unlike the values added below.
    Enclose(p);
    Add(p.x * INCHES);
    Add(p.y * INCHES);
    Add(p.z * INCHES);
}

void Entities::AddDirection(Point d)
{
    Add(d.x);
    Add(d.y);
    Add(d.z);
}

int Entities::AddEdge(Point from, Point to, const EdgeLook& look)
{
    const int id = next_id++;
    Begin(EDGE | (look.hidden ? 0x20 : 0) | (look.not_standalone ? 0x40 : 0) |
              (look.soft ? 0x80 : 0) | (look.normals ? 0x100 : 0) | (look.extra ? 0x200 : 0),
          id);
    AddPoint(from);
    AddPoint(to);
    if (look.normals) {
        AddDirection((*look.normals)[0]);
        AddDirection((*look.normals)[1]);
    }
    if (look.extra)
        Add(*look.extra);
    End(!look.normals && !look.extra);
    // Hidden edges and those that don't stand alone are never counted as loose, whether a face
    // uses them or not.
    edges[id] = {!look.hidden && !look.not_standalone, false};
    edge_ids[{from, to}] = id;
    return id;
}

int Entities::AddFace(Point normal, const std::vector<std::vector<int>>& loops, const Side& front,
                      const Side& back, const std::vector<Point>& mesh,
                      const std::vector<int>& triangles)
{
    const int id = next_id++;
    Begin(FACE | (front.mapping ? 0x20 : 0) | (back.mapping ? 0x40 : 0), id);
    AddDirection(normal);
    Add(front.material);
    Add(back.material);
    for (const Side* side : {&front, &back})
        if (side->mapping)
            values.insert(values.end(), side->mapping->begin(), side->mapping->end());
    // Edge ids are whole numbers, so 0.5 can part two loops and 0 can end the list: {1, 2, 3} and
    // {-4, 5, 6} become 1 2 3 0.5 -4 5 6 0. A negative id means the edge is walked backwards.
    // Every edge must have been added before.
    for (size_t i = 0; i < loops.size(); i++) {
        if (i > 0)
            Add(0.5);
        for (int edge : loops[i]) {
            Add(edge);
            edges.at(std::abs(edge)).used = true;
        }
    }
    Add(0);
    if (!mesh.empty()) {
        Add(static_cast<double>(mesh.size()));
        Add(static_cast<double>(triangles.size() / 3));
        for (Point p : mesh)
            AddPoint(p);
        values.insert(values.end(), triangles.begin(), triangles.end());
    }
    End(mesh.empty());
    counts.faces++;
    return id;
}

int Entities::AddPolygon(const std::vector<Loop>& loops, const Side& front, const Side& back,
                         const EdgeLook& look)
{
    polygons.push_back({loops, front.material});
    std::vector<std::vector<int>> references;
    for (const Loop& loop : loops) {
        auto& loop_references = references.emplace_back();
        for (size_t i = 0; i < loop.size(); i++) {
            // An edge is shared only if both end points are exactly equal. A neighbouring face
            // usually walks it the other way and gets the negative id. `look` applies just to
            // edges that are new here.
            const Point from = loop[i], to = loop[(i + 1) % loop.size()];
            if (auto same = edge_ids.find({from, to}); same != edge_ids.end())
                loop_references.push_back(same->second);
            else if (auto back_way = edge_ids.find({to, from}); back_way != edge_ids.end())
                loop_references.push_back(-back_way->second);
            else
                loop_references.push_back(AddEdge(from, to, look));
        }
    }
    return AddFace(Normal(loops.at(0)), references, front, back);
}

int Entities::AddGroup(int definition, const Placement& place, const GroupLook& look)
{
    const int id = next_id++;
    Begin(GROUP | (look.component ? 0x20 : 0) | (look.animation ? 0x40 : 0) |
              (look.layer ? 0x80 : 0) | (look.locked ? 0x100 : 0) | (look.shadows ? 0x200 : 0),
          id);
    Add(definition);
    Add(look.material);
    values.insert(values.end(), place.m.begin(), place.m.end());
    bool whole = !look.layer && !look.shadows;
    if (const auto& animation = look.animation) {
        // The variables 0 to 2 are lengths and are converted, so 0.5 becomes 19.685; others stay
        // as given.
        const double unit = animation->variable < 3 ? INCHES : 1;
        Add(animation->variable);
        Add(0);
        Add(animation->minimum * unit);
        Add(animation->maximum * unit);
        // Layer and shadows are only read behind a whole animation.
        if (animation->speed || !whole) {
            // Without a speed of its own the animation gets 1, 0, 0, so that the layer and shadows
            // behind it land in their right places.
            for (double value : animation->speed.value_or(std::array{1.0, 0.0, 0.0}))
                Add(value);
            Add(static_cast<double>(animation->sequence.size()));
            for (double value : animation->sequence)
                Add(value * unit);
            whole = false;
        }
    }
    if (look.layer)
        Add(*look.layer);
    if (look.shadows)
        Add(*look.shadows);
    End(whole);
    placed.push_back({definition, place});
    counts.groups++;
    return id;
}

int Entities::AddImage(int material, const Placement& place, std::optional<int> layer,
                       std::optional<int> shadows)
{
    const int id = next_id++;
    Begin(IMAGE | (layer ? 0x80 : 0) | (shadows ? 0x200 : 0), id);
    Add(material);
    values.insert(values.end(), place.m.begin(), place.m.end());
    if (layer)
        Add(*layer);
    if (shadows)
        Add(*shadows);
    End(!layer && !shadows);
    counts.images++;
    return id;
}

int Entities::AddText(Point at, Point text_at, const std::u32string& text, Leader leader,
                      bool sound)
{
    // Indexed by the number of the Leader, so the entries must keep to that enum's order.
    constexpr int FLAGS[] = {0, 0x20, 0x20 | 0x80, 0x20 | 0x40};
    const int id = next_id++;
    Begin(TEXT | FLAGS[static_cast<int>(leader)] | (sound ? 0x100 : 0), id);
    AddPoint(at);
    AddPoint(text_at);
    Add(static_cast<double>(text.size()));
    for (char32_t letter : text)
        Add(letter);
    End();
    return id;
}

int Entities::AddMesh(const std::vector<MeshVertex>& vertices, int front, int back, bool textured)
{
    Bytes body;
    auto put = [&body](auto value) {
        const auto* bytes = reinterpret_cast<const uint8_t*>(&value);
        body.insert(body.end(), bytes, bytes + sizeof value);
    };
    // Each vertex is described first, by a letter and a size in bytes for each part, up to a 0.
    // These sizes must agree with what the loop below writes: 29 bytes, or 37 with texture.
    for (auto [tag, size] : {std::pair{'P', 24}, {'N', 4}, {'E', 1}}) {
        put(static_cast<uint8_t>(tag));
        put(static_cast<uint8_t>(size));
    }
    if (textured) {
        put(uint8_t{'T'});
        put(uint8_t{8});
    }
    put(uint8_t{0});
    put(static_cast<int32_t>(vertices.size()));
    for (const MeshVertex& vertex : vertices) {
        Enclose(vertex.at);
        for (double value : {vertex.at.x, vertex.at.y, vertex.at.z})
            put(value * INCHES);
        put(Packed(vertex.normal));
        put(static_cast<uint8_t>(vertex.edge));
        if (textured) {
            put(vertex.u);
            put(vertex.v);
        }
    }
    put(static_cast<int32_t>(front));
    put(static_cast<int32_t>(back));
    // Filled up to whole doubles: three vertices without texture take 106 bytes and become 112, or
    // 14 values.
    body.resize((body.size() + 7) / 8 * 8);

    const int id = next_id++;
    Begin(MESH, id);
    const size_t first = values.size();
    values.resize(first + body.size() / 8);
    // The bytes are only stored in the doubles' place and aren't numbers; copying them keeps every
    // bit.
    std::memcpy(values.data() + first, body.data(), body.size());
    End();
    // Every three vertices in a row form a triangle; there are no indices.
    counts.faces += static_cast<int>(vertices.size() / 3);
    return id;
}

int Entities::AddPolyline(const std::vector<Point>& points, bool chain)
{
    const int id = next_id++, count = static_cast<int>(points.size());
    Begin(POLYLINE, id);
    // The sign tells the two forms apart: five points in a chain make 4 edges, while six points
    // that aren't chained make 3 separate ones.
    Add(chain ? -count : count);
    for (Point p : points)
        AddPoint(p);
    End();
    counts.edges += chain ? std::max(0, count - 1) : count / 2;
    return id;
}

void Entities::AddRemovalList(const std::vector<int>& ids)
{
    // The list has no header to be recognised by, only its count and the ids, so it has to come
    // before any record.
    if (!values.empty())
        throw std::logic_error("the removal list comes first");
    Add(static_cast<double>(ids.size()));
    values.insert(values.end(), ids.begin(), ids.end());
}

Entities::Counts Entities::Count() const
{
    Counts all = counts;
    // An edge counts by itself only if it is loose and no face has used it, so those of a closed
    // box add nothing.
    for (const auto& [id, edge] : edges)
        all.edges += edge.loose && !edge.used;
    return all;
}

Bytes Entities::Payload() const
{
    Bytes bytes(values.size() * 8);
    if (!values.empty())
        std::memcpy(bytes.data(), values.data(), bytes.size());
    return bytes;
}

} // namespace peers
