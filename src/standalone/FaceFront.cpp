#include "standalone/FaceFront.h"

#include <unordered_map>

namespace {

constexpr double LEVEL = 0.999, STEEP = 0.5; // how far normals rise: 3° off level, 30° off upright
constexpr double IN_ONE_PLANE = 0.99999;     // cosine between normals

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

private:
    struct Side {
        const BVHVertex* to;
        Vector3d way;
    };
    const Vector3d normal;
    std::unordered_multimap<const BVHVertex*, Side> sides; // by where they begin

    // `alike`: 1 if both have their fronts on one side of the surface that they make, else -1.
    void Ask(const FaceDefinition& other, bool on_its_border, const BVHVertex* from,
             const BVHVertex* to, int alike)
    {
        const Vector3d& other_normal = other.plane.normal;
        for (auto [it, end] = sides.equal_range(from); it != end; ++it) {
            const Side& side = it->second;
            if (side.to != to)
                continue;
            all += alike;
            if (std::abs(Vector3d::Dot(normal, other_normal)) > IN_ONE_PLANE)
                in_its_plane += alike;
            else if (Vector3d::Dot(Vector3d::Cross(side.way, normal), other_normal) < 0)
                round_corners += alike;
            else if (on_its_border && other_normal.y > STEEP && std::abs(normal.y) < STEEP)
                round_corners -= alike; // it stands on that floor
            // Else it stands before another wall, which may belong to its body or not.
        }
    }
};

// Whether other faces meet it all around.
bool IsPartOfABody(const VertexBVH& tree, const FaceDefinition& face)
{
    const auto edges = face.EnumEdges();
    return std::all_of(edges.begin(), edges.end(), [&](const SymEdge& edge) {
        const auto at_start = tree.GetFedefsAroundVertex<FaceDefinition>(edge.v1);
        const auto at_end = tree.GetFedefsAroundVertex<FaceDefinition>(edge.v2);
        return std::any_of(at_start.begin(), at_start.end(), [&](const FaceRef& other) {
            return other.get() != &face &&
                   std::find(at_end.begin(), at_end.end(), other) != at_end.end();
        });
    });
}

} // namespace

bool ShowsItsBack(const VertexBVH& tree, const FaceDefinition& new_face)
{
    const Neighbours neighbours(tree, new_face);
    const double rise = new_face.plane.normal.y;
    if (neighbours.all != 0 && IsPartOfABody(tree, new_face))
        return neighbours.all < 0;
    if (neighbours.in_its_plane != 0)
        return neighbours.in_its_plane < 0;
    if (std::abs(rise) < LEVEL && neighbours.round_corners != 0)
        return neighbours.round_corners < 0;
    return rise < -POINT_EPSILON; // a wall alone stays as it was drawn
}

void TurnOutwards(ContentEdit& cedit, const FaceDefinition& new_face)
{
    const VertexBVH& tree = cedit.bvh_vertex_tree();
    OrderedSet<FaceRef> around; // each once: a wall may meet it at hundreds of edges
    for (const SymEdge& edge : new_face.EnumEdges())
        for (auto& face : tree.GetFedefsAroundEdge<FaceDefinition>(edge.v1, edge.v2))
            around.insert(std::move(face));
    for (const FaceRef& face : around)
        if (IsPartOfABody(tree, *face) && Neighbours(tree, *face).all < 0) {
            cedit.RemoveFaceEdgeDefinition(face);
            cedit.AddFaceEdgeDefinition(ContentEdit::Reverse(*face));
        }
}
