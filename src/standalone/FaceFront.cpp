#include "standalone/FaceFront.h"

#include <unordered_map>

namespace {

constexpr double STEEP = 0.5;    // how far normals rise: 30° off upright
constexpr double UPRIGHT = 0.05; // 3° off it

bool IsParallel(const Vector3d& normal, const Vector3d& other)
{
    constexpr double NEARLY = 0.99999; // cosine
    return std::abs(Vector3d::Dot(normal, other)) > NEARLY;
}

// What the neighbours say about a face's front; above zero: it is on the right side.
class Neighbours {
public:
    int all = 0, in_its_plane = 0, round_corners = 0;

    Neighbours(const VertexBVH& tree, const FaceDefinition& face) : normal(face.plane.normal)
    {
        OrderedSet<FaceRef> others;
        BBoxBuilder corners;
        for (const SymEdge& edge : face.EnumEdges())
            if (const BVHVertex* from = tree.TryGetVertex(edge.v1)) {
                corners.Add(engine::Vector3(edge.v1));
                sides.emplace(from, Side{tree.TryGetVertex(edge.v2), edge.v2 - edge.v1});
                for (auto& other : tree.GetFedefsAroundVertex<FaceDefinition>(edge.v1))
                    if (other.get() != &face)
                        others.insert(std::move(other));
            }
        // A neighbour may have thousands of corners, most of them elsewhere.
        const BBox here = corners.GetBBox(engine::Vector3(0.001f));
        auto vertex = [&](const Vector3d& corner) {
            return here.Contains(engine::Vector3(corner)) ? tree.TryGetVertex(corner) : nullptr;
        };
        for (const FaceRef& other : others)
            other->ForEachLoop([&](const FaceDefinition::Loop& loop) {
                const BVHVertex* from = vertex(loop[size_t(loop.Length() - 1)]);
                for (const Vector3d& corner : loop) {
                    const BVHVertex* to = vertex(corner);
                    Ask(*other, &loop == &other->loop, from, to, -1);
                    Ask(*other, &loop == &other->loop, to, from, 1);
                    from = to;
                }
            });
    }

    bool MeetItAllAround() const
    {
        return std::ranges::all_of(sides, [](const auto& entry) { return entry.second.is_met; });
    }

private:
    struct Side {
        const BVHVertex* to;
        Vector3d way;
        bool is_met = false;
    };
    const Vector3d normal;
    std::unordered_multimap<const BVHVertex*, Side> sides; // by where they begin

    // `alike`: 1 if both have their fronts on one side of the surface that they make, else -1.
    void Ask(const FaceDefinition& other, bool on_its_border, const BVHVertex* from,
             const BVHVertex* to, int alike)
    {
        const Vector3d& other_normal = other.plane.normal;
        for (auto [it, end] = sides.equal_range(from); it != end; ++it) {
            Side& side = it->second;
            if (side.to != to)
                continue;
            side.is_met = true;
            all += alike;
            if (IsParallel(normal, other_normal))
                in_its_plane += alike;
            else if (Vector3d::Dot(Vector3d::Cross(side.way, normal), other_normal) < 0)
                round_corners += alike;
            else if (on_its_border && other_normal.y > STEEP && std::abs(normal.y) < STEEP)
                round_corners -= alike; // it stands on that floor
            // Else it stands before another wall, which may belong to its body or not.
        }
    }
};

// ── What a body shows outside ──

class View;
struct Face;
struct FaceSide {
    Face* face = nullptr;
    bool front = false;

    FaceSide Other() const { return {face, !front}; }
    const View*& SeenIn() const;
};
struct Edge { // of one face
    SymEdge line;
    FaceSide next[2]; // what one sees across it from the face's back, and from its front
};
struct Face {
    FaceRef definition;
    std::vector<Edge> edges;
    const View* seen_in[2] = {}; // its back, its front; null: in none yet
};
const View*& FaceSide::SeenIn() const
{
    return face->seen_in[front];
}

// The faces around an edit, read when somebody comes near. Each is read once, and each edge is gone
// round once: a face may have thousands of edges, and an edge hundreds of faces.
class Surroundings {
public:
    explicit Surroundings(const VertexBVH& tree) : tree(tree) {}

    Face& Read(const FaceRef& definition)
    {
        const auto [entry, is_new] = faces.try_emplace(definition.get());
        Face& face = entry->second;
        if (!is_new)
            return face;
        face.definition = definition;
        definition->ForEachVertexAndEdge(
            [&](const Vector3d& corner) { return tree[corner].Position(); },
            [&](const Vector3d&, const Vector3d& from, const Vector3d&, const Vector3d& to) {
                face.edges.push_back({{from, to}});
            });
        for (Edge& edge : face.edges)
            around.emplace(edge.line, std::pair(&face, &edge));
        return face;
    }

    // The next side round one of the face's edges. At a free edge it is the face's other one.
    FaceSide Next(const FaceSide& side, const Edge& edge)
    {
        if (!edge.next[0].face)
            GoRound(edge.line);
        return edge.next[side.front];
    }
    // Whether another face lies in the same plane beyond that edge.
    bool GoesOn(const Face& face, const Edge& edge) const
    {
        const auto [first, end] = around.equal_range(edge.line);
        return std::any_of(first, end, [&](const auto& entry) {
            const Face* other = entry.second.first;
            return other != &face && other->definition->plane.SameAs(face.definition->plane);
        });
    }

private:
    struct Spoke {
        double angle;
        Face* face;
        Edge* edge;
        bool looks_up; // its front: to where the angles grow
    };

    void GoRound(const SymEdge& line)
    {
        const auto at_start = tree[line.v1].GetFedefs(), at_end = tree[line.v2].GetFedefs();
        for (const FaceEdgeRef& fedef : at_start.size() < at_end.size() ? at_start : at_end)
            if (const auto face = AsKind<FaceDefinition>(fedef))
                Read(face);

        std::vector<Spoke> spokes;
        const Vector3d along = (line.v2 - line.v1).normalized();
        Vector3d ahead, upwards;
        for (auto [it, end] = around.equal_range(line); it != end; ++it) {
            const auto [face, edge] = it->second;
            const bool runs_back = edge->line.v1 != line.v1;
            const Vector3d inwards =
                Vector3d::Cross(runs_back ? -along : along, face->definition->plane.normal);
            if (spokes.empty()) {
                ahead = inwards;
                upwards = Vector3d::Cross(along, ahead);
            }
            const double angle =
                std::atan2(Vector3d::Dot(inwards, upwards), Vector3d::Dot(inwards, ahead));
            spokes.push_back({angle, face, edge, runs_back});
        }
        std::ranges::stable_sort(spokes, {}, &Spoke::angle);
        const Spoke* below = &spokes.back();
        for (const Spoke& spoke : spokes) { // the two sides that look at each other
            const FaceSide upper{below->face, below->looks_up}, lower{spoke.face, !spoke.looks_up};
            below->edge->next[upper.front] = lower;
            spoke.edge->next[lower.front] = upper;
            below = &spoke;
        }
    }

    const VertexBVH& tree;
    std::unordered_map<const FaceDefinition*, Face> faces;
    std::unordered_multimap<SymEdge, std::pair<Face*, Edge*>> around;
};

// All that one sees from one side of a face.
class View {
public:
    const FaceSide start;
    bool meets_another = false;  // there is a way round the face
    bool ends_at_ground = false; // as if each house had a floor

    View(Surroundings& surroundings, const FaceSide& start)
        : start(start), surroundings(surroundings)
    {
        Add(start);
    }
    bool GoOn() // across one more edge; false: that was all
    {
        if (IsWhole())
            return false;
        const FaceSide side = sides[at];
        const Edge& border = side.face->edges[edge];
        const FaceSide next = surroundings.Next(side, border);
        if (!ends_at_ground || !LeadsBelow(side, border, next))
            Add(next);
        if (++edge == side.face->edges.size()) {
            edge = 0;
            at++;
        }
        return true;
    }
    // For a closed space. In a body one sees the backs of its own walls, but the fronts of those
    // that its neighbours had before; in a room only such fronts, and thin walls that divide it. So
    // corners tell: a back belongs to a body, unless that wall just ends at one that goes on; where
    // two fronts meet alone, one body goes round a room. The wall in which one began may belong to
    // either.
    bool IsInBody() const
    {
        double backs = 0; // metres of corners, more than of fronts
        for (const FaceSide& side : sides)
            for (const Edge& edge : side.face->edges) {
                const FaceSide next = surroundings.Next(side, edge);
                if (!IsCorner(side, next) || IsInFirstPlane(next))
                    continue;
                const double share = IsInFirstPlane(side) ? 1 : 0.5; // met from both walls
                const double length = (edge.line.v2 - edge.line.v1).magnitude() * share;
                const bool alone = next.face == surroundings.Next(side.Other(), edge).face;
                const bool just_ends =
                    surroundings.GoesOn(*side.face, edge) && !surroundings.GoesOn(*next.face, edge);
                if (next.front ? alone : !just_ends)
                    backs += next.front ? -length : length;
            }
        return backs > POINT_EPSILON;
    }
    // How far the body reaches that one is inside of, in metres; infinite: of none.
    double Room() const
    {
        if (!IsWhole())
            return INFINITY;
        BBoxBuilder all;
        for (const FaceSide& side : sides)
            all.Add(side.face->definition->GetBBox());
        const BBox limits = all.GetBBox();
        return Volume(Vector3d(limits.min)) < 0 ? glm::distance(limits.min, limits.max) : INFINITY;
    }
    bool Touches(const BBox& place) const
    {
        return std::ranges::any_of(sides, [&](const FaceSide& side) {
            return side.face->definition->GetBBox().Touches(place);
        });
    }

private:
    bool IsWhole() const { return at == sides.size(); }
    static bool IsUpright(const FaceSide& side)
    {
        return std::abs(side.face->definition->plane.normal.y) < UPRIGHT;
    }
    bool IsInFirstPlane(const FaceSide& side) const
    {
        return side.face->definition->plane.SameAs(start.face->definition->plane);
    }
    // Of two walls. Who began on a floor asks what meets its border instead: an attic may have no
    // such corners.
    bool IsCorner(const FaceSide& side, const FaceSide& next) const
    {
        const bool counts = LooksUp(start.face->definition) ? IsInFirstPlane(side)
                                                            : IsUpright(side) && IsUpright(next);
        return counts && !IsParallel(side.face->definition->plane.normal,
                                     next.face->definition->plane.normal);
    }
    // Whether one comes out under the ground there: round the foot of a wall without a floor, or
    // round the border of a floor. The one on which one began may be a roof that is left alone, so
    // round its border one comes to its back.
    bool LeadsBelow(const FaceSide& side, const Edge& edge, const FaceSide& next) const
    {
        const Vector3d way = edge.line.v2 - edge.line.v1;
        const double rise = Vector3d::Cross(way, side.face->definition->plane.normal).y;
        const bool is_foot = IsUpright(side) && rise > way.magnitude() / 2;
        const bool is_free = next.face == side.face;
        const bool is_ground = LooksUp(next.face->definition) && !next.front;
        return is_foot ? is_free || is_ground : is_free && is_ground && !IsInFirstPlane(side);
    }
    void Add(const FaceSide& side)
    {
        const View*& seen_in = side.SeenIn();
        if (!seen_in)
            sides.push_back(side);
        else if (seen_in != this)
            meets_another = true;
        seen_in = this;
    }
    // m³ of the body that one goes round; below zero: from inside. A floor at the origin's height
    // may be missing.
    double Volume(const Vector3d& origin) const
    {
        double volume = 0;
        for (const FaceSide& side : sides) {
            const FaceDefinition& face = *side.face->definition;
            const double height = Vector3d::Dot(face.plane.normal, face.loop[0] - origin);
            face.ForEachLoop([&](const FaceDefinition::Loop& loop) {
                volume += (side.front ? height : -height) * ContentEdit::SignedArea(face, loop) / 3;
            });
        }
        return volume;
    }

    Surroundings& surroundings;
    std::vector<FaceSide> sides;
    size_t at = 0, edge = 0; // which comes next
};

} // namespace

bool ShowsItsBack(const VertexBVH& tree, const FaceDefinition& new_face)
{
    const Neighbours neighbours(tree, new_face);
    const double rise = new_face.plane.normal.y;
    if (neighbours.all != 0 && neighbours.MeetItAllAround())
        return neighbours.all < 0;
    if (std::abs(rise) > LEVEL)
        return rise < 0;
    if (neighbours.in_its_plane != 0)
        return neighbours.in_its_plane < 0;
    if (neighbours.round_corners != 0)
        return neighbours.round_corners < 0;
    return rise < -POINT_EPSILON; // a wall alone stays as it was drawn
}

static constexpr int OF_A_ROOM = 1000; // one with more edges counts as outside

Space SpaceBefore(const VertexBVH& tree, const FaceRef& definition)
{
    Surroundings surroundings(tree);
    Face& face = surroundings.Read(definition);
    View before(surroundings, {&face, true});
    before.ends_at_ground = true;
    int edges = 0;
    while (edges < OF_A_ROOM && !face.seen_in[false] && before.GoOn())
        edges++;
    if (face.seen_in[false] || before.Room() == INFINITY)
        return Space::Open;
    return before.IsInBody() ? Space::Body : Space::Room;
}

bool LooksUp(const FaceRef& face)
{
    return face->plane.normal.y > LEVEL;
}

bool IsGround(const VertexBVH& tree, const FaceRef& definition)
{
    constexpr float NEAR = 0.001f; // metres

    const double rise = definition->plane.normal.y;
    if (std::abs(rise) < LEVEL)
        return false;
    Surroundings surroundings(tree);
    View below(surroundings, {&surroundings.Read(definition), rise < 0});
    for (int edges = 0; edges < OF_A_ROOM && below.GoOn(); edges++) {
    }
    BBox under = definition->GetBBox();
    under.max.y = under.min.y - NEAR;
    under.min.y = -INFINITY;
    return !below.Touches(under);
}

void TurnOutwards(ContentEdit& cedit, const FaceRef& new_face)
{
    constexpr int MOST_EDGES = 50000; // then it closes nothing, or more than hands have drawn

    Surroundings surroundings(cedit.bvh_vertex_tree());
    Face& face = surroundings.Read(new_face);
    View before(surroundings, {&face, true}), behind(surroundings, {&face, false});
    View *first = &before, *last = &behind;
    for (int edges = 0; first->GoOn(); edges++) { // by turns, since outside may be a town
        if (first->meets_another || edges == MOST_EDGES)
            return;
        std::swap(first, last);
    }
    const double first_room = first->Room();
    int more = first_room < INFINITY ? OF_A_ROOM : MOST_EDGES;
    while (more > 0 && last->GoOn())
        more--;
    const double last_room = last->Room();
    if (std::min(first_room, last_room) == INFINITY)
        return;
    // Of two rooms the smaller one is the body: a cupboard that stands in the other. Where bodies
    // poke into each other, one of the two may hold the outside of some, and its volume tells
    // nothing; but it reaches at least as far as they do.
    const View& inside = last_room < first_room ? *last : *first;

    // As far as it hangs together with the new face. The floor in a larger ground doesn't, nor does
    // a wall of the house on which the body stands.
    std::vector<FaceSide> shown{inside.start.Other()};
    std::unordered_set<const Face*> seen{&face};
    for (size_t i = 0; i < shown.size(); i++) {
        const FaceSide side = shown[i];
        for (const Edge& edge : side.face->edges) {
            const FaceSide next = surroundings.Next(side, edge);
            if (next.Other().SeenIn() == &inside && seen.insert(next.face).second)
                shown.push_back(next);
        }
    }
    // At 0 the room was too large to be seen whole.
    const bool may_divide_a_room = more == 0 || std::max(first_room, last_room) < INFINITY;
    if (may_divide_a_room && std::ranges::all_of(shown, [&](const FaceSide& side) {
            return IsParallel(side.face->definition->plane.normal, new_face->plane.normal);
        }))
        return; // a floor or a wall, which stays as it is
    for (const FaceSide& side : shown)
        if (!side.front) {
            cedit.RemoveFaceEdgeDefinition(side.face->definition);
            cedit.AddFaceEdgeDefinition(ContentEdit::Reverse(*side.face->definition));
        }
}
