#pragma once
// Writes the content of one definition as the desktop does: edges, faces, groups and the rest as
// little-endian doubles. Points are given in metres on the desktop's axes (Z up) and written in
// inches. Each Add returns the entity's id.

#include <array>
#include <cstdint>
#include <map>
#include <optional>
#include <string>
#include <tuple>
#include <vector>

#include "peers/Frames.h"

namespace peers {

struct Point {
    double x = 0, y = 0, z = 0;
    friend Point operator+(Point a, Point b) { return {a.x + b.x, a.y + b.y, a.z + b.z}; }
    friend Point operator-(Point a, Point b) { return {a.x - b.x, a.y - b.y, a.z - b.z}; }
    friend Point operator*(Point a, double s) { return {a.x * s, a.y * s, a.z * s}; }
    auto operator<=>(const Point&) const = default;
};
using Loop = std::vector<Point>; // anticlockwise when seen from the front; holes clockwise

// Where a thing stands: 16 numbers, column after column, in inches.
struct Placement {
    std::array<double, 16> m{1, 0, 0, 0, 0, 1, 0, 0, 0, 0, 1, 0, 0, 0, 0, 1};
    static Placement At(Point where, double degrees = 0, double scale = 1); // turned about Z
    Placement Upright() const; // what lay on the ground now stands, facing south
    Point Apply(Point p) const;
};

// Texture coordinates over a side: four triples, as they are written.
using Mapping = std::array<double, 12>;
// Without a base point: one repetition of the texture is `size` metres long.
Mapping MappingAlong(Point u, Point v, double size);

struct EdgeLook {
    bool hidden = false, soft = false, not_standalone = false;
    std::optional<std::array<Point, 2>> normals; // smooth shading
    std::optional<int> extra; // 1: part of a curve; dash << 1; (colour + 1) << 16
};
struct Side {
    int material = -1; // index in "materials"; -1: the default one
    std::optional<Mapping> mapping;
};
struct Animation {
    int variable = 5; // X, Z, Y, RotX, RotZ, RotY
    double minimum = 0, maximum = 0;
    std::optional<std::array<double, 3>> speed; // and how it eases in and out
    std::vector<double> sequence;               // needs the speed
};
struct GroupLook {
    int material = -1;
    bool component = false, locked = false;
    std::optional<Animation> animation;
    std::optional<int> layer, shadows; // shadows: 1 casts none, 2 receives none
};
struct MeshVertex {
    Point at, normal;
    bool edge = false; // a line begins here
    float u = 0, v = 0;
};

class Entities {
public:
    // What the headset makes of this definition.
    struct Counts {
        int faces = 0, edges = 0, groups = 0, images = 0;
    };

    // Leave the length of the following records to the reader, where it can find it.
    bool infer_length = false;

    int AddEdge(Point from, Point to, const EdgeLook& look = {});
    // A face along given edges: +id, or -id backwards. `triangles` of its own `mesh` count points
    // from 1; a negative one begins a side that isn't drawn.
    int AddFace(Point normal, const std::vector<std::vector<int>>& loops, const Side& front = {},
                const Side& back = {}, const std::vector<Point>& mesh = {},
                const std::vector<int>& triangles = {});
    // The same between points. Edges are shared with the neighbours; `look` is for new ones.
    int AddPolygon(const std::vector<Loop>& loops, const Side& front = {}, const Side& back = {},
                   const EdgeLook& look = {});
    int AddGroup(int definition, const Placement& place, const GroupLook& look = {});
    int AddImage(int material, const Placement& place, std::optional<int> layer = {},
                 std::optional<int> shadows = {});
    enum class Leader { None, Plain, Dot, Arrow };
    int AddText(Point at, Point text_at, const std::u32string& text, Leader leader,
                bool sound = false);
    // Three vertices a triangle.
    int AddMesh(const std::vector<MeshVertex>& vertices, int front, int back,
                bool textured = false);
    int AddPolyline(const std::vector<Point>& points, bool chain);
    // Only what replaces entities of an existing definition begins with this.
    void AddRemovalList(const std::vector<int>& ids);

    Counts Count() const;
    struct Placed {
        int definition;
        Placement place;
    };
    const std::vector<Placed>& Groups() const { return placed; }
    struct Polygon {
        std::vector<Loop> loops; // the border, then holes
        int material = -1;       // of its front
    };
    const std::vector<Polygon>& Polygons() const { return polygons; }
    std::array<Point, 2> Bounds() const { return bounds; } // of own points; zero without
    void Enclose(Point point);
    Bytes Payload() const;
    int next_id = 1;

private:
    void Begin(int kind_and_flags, int id);
    void End(bool inferable = false);
    void Add(double value) { values.push_back(value); }
    void AddPoint(Point point);
    void AddDirection(Point direction);

    struct EdgeUse {
        bool loose = true;
        bool used = false;
    };
    std::vector<double> values;
    size_t record_start = 0;
    std::map<int, EdgeUse> edges;
    std::map<std::tuple<Point, Point>, int> edge_ids;
    std::vector<Placed> placed;
    std::vector<Polygon> polygons;
    Counts counts;
    std::array<Point, 2> bounds{};
    bool any_point = false;
};

} // namespace peers
