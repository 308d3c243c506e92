#include "tools/drawing/EdgePath.h"

#include "core/Vector3Bag.h"

using engine::Vector3;

namespace {

// Takes edges out of `left` and follows them, as long as there is only one way on.
std::vector<Vector3d> Follow(const Vector3d& start, const Vector3Bag<SymEdge>& by_end,
                             EdgePath::Edges& left)
{
    std::vector<Vector3d> points{start};
    for (;;) {
        const Vector3d last = points.back();
        std::vector<SymEdge> ways = by_end.EnumValues(Vector3(last));
        std::erase_if(ways, [&](const SymEdge& edge) { return !left.contains(edge); });
        if (ways.size() != 1)
            return points;
        const auto& [v1, v2] = ways[0];
        left.erase(ways[0]);
        points.push_back(Vector3d::Distance2(last, v1) > Vector3d::Distance2(last, v2) ? v1 : v2);
    }
}

} // namespace

std::optional<SymEdge> EdgePath::NearestEdge(const Edges& edges, const Vector3d& to)
{
    std::optional<SymEdge> nearest;
    double least2 = std::numeric_limits<double>::infinity();
    for (const SymEdge& edge : edges)
        if (const double away2 = to.DistanceToSegment2(edge.v1, edge.v2); away2 < least2) {
            least2 = away2;
            nearest = edge;
        }
    return nearest;
}

std::vector<Vector3d> EdgePath::ThroughNearestEdge(const Edges& edges, const Vector3d& to)
{
    const auto first = NearestEdge(edges, to);
    if (!first)
        return {};
    Vector3Bag<SymEdge> by_end;
    for (const SymEdge& edge : edges) {
        by_end.Add(Vector3(edge.v1), edge);
        by_end.Add(Vector3(edge.v2), edge);
    }
    Edges left = edges;
    left.erase(*first);
    std::vector<Vector3d> path = Follow(first->v1, by_end, left);
    std::reverse(path.begin(), path.end());
    const std::vector<Vector3d> other_way = Follow(first->v2, by_end, left);
    path.insert(path.end(), other_way.begin(), other_way.end());
    if (Vector3d::Distance2(to, path.front()) > Vector3d::Distance2(to, path.back()))
        std::reverse(path.begin(), path.end());
    return path;
}

double EdgePath::Length(const std::vector<Vector3d>& path)
{
    double length = 0;
    for (size_t i = 1; i < path.size(); ++i)
        length += Vector3d::Distance(path[i - 1], path[i]);
    return length;
}
