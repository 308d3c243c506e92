#include "tools/transform/CenterEdges.h"

#include <unordered_set>

#include "core/MyVector3Extension.h"

using namespace engine;
using namespace MyVector3Extension;

static constexpr float NO_LENGTH2 = 1e-10f; // m²: shorter ones are points

struct CenterEdges::Segment : BVHNodeBase {
    const Vector3 a, b;
    explicit Segment(const SymEdge& edge)
        : BVHNodeBase(edge.GetBBox()), a(Vector3(edge.v1)), b(Vector3(edge.v2))
    {
    }
};

CenterEdges::CenterEdges(std::vector<SymEdge> edges)
{
    std::unordered_set<SymEdge> known;
    std::erase_if(edges, [&](const SymEdge& edge) { return !known.insert(edge).second; });
    BVH::ObjectsAdder(tree).AddObjects(
        int(edges.size()), [&](int i) { return std::make_shared<Segment>(edges[size_t(i)]); });
}

float CenterEdges::Distance(Vector3 point, float radius) const
{
    float nearest2 = std::numeric_limits<float>::infinity();
    tree.Locate(radius * radius, [&](const BVH::Child& node, float) {
        if (!node.IsLeaf())
            return node.bbox().SqrDistance(point);
        const auto& segment = node.As<const Segment>();
        const float distance2 = SqrDistanceFromPointToSegment(point, segment.a, segment.b);
        if (distance2 < radius * radius)
            nearest2 = std::min(nearest2, distance2);
        return distance2;
    });
    return std::sqrt(nearest2);
}

// The first one that is near ends the search.
bool CenterEdges::Any(const BBox& box, float radius,
                      FunctionRef<float(const Segment&)> distance2) const
{
    const float radius2 = radius * radius;
    bool found = false;
    tree.LocateSelect([&](const BVH::Child& node) -> std::optional<bool> {
        if (node.bbox().SqrDistance(box) >= radius2)
            return false;
        found = node.IsLeaf() && distance2(node.As<const Segment>()) < radius2;
        return found ? std::nullopt : std::optional(true);
    });
    return found;
}

bool CenterEdges::AreNear(Vector3 point, float radius) const
{
    return Any(BBox(point, point), radius, [&](const Segment& segment) {
        return SqrDistanceFromPointToSegment(point, segment.a, segment.b);
    });
}

bool CenterEdges::AreNear(Vector3 a, Vector3 b, float radius) const
{
    return Any(BBox::Union(a, b), radius, [&](const Segment& segment) {
        return SqrDistanceFromSegmentToSegment(a, b, segment.a, segment.b, NO_LENGTH2);
    });
}

bool CenterEdges::AreNear(Vector3 a, Vector3 b, Vector3 c, float radius) const
{
    const TriangleDistance triangle(a, b, c, NO_LENGTH2);
    const BBox box(glm::min(glm::min(a, b), c), glm::max(glm::max(a, b), c));
    return Any(box, radius, [&](const Segment& segment) {
        return triangle.SqrDistanceToSegment(segment.a, segment.b, NO_LENGTH2);
    });
}

bool CenterEdges::AreNearBetween(Vector3 a, Vector3 b, float radius) const
{
    return Any(BBox::Union(a, b), radius, [&](const Segment& segment) {
        return std::min({SqrDistanceFromPointToSegment(segment.a, a, b),
                         SqrDistanceFromPointToSegment(segment.b, a, b),
                         SqrDistanceFromMiddleOfSegmentToMiddleOfSegment(segment.a, segment.b, a, b,
                                                                         NO_LENGTH2)});
    });
}
