#include "tools/drawing/EdgePath.h"

#include <unordered_map>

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

std::vector<std::vector<SymEdge>> EdgePath::Lines(std::span<const SymEdge> edges)
{
    std::unordered_map<Vector3d, std::vector<size_t>> by_end;
    for (size_t i = 0; i < edges.size(); ++i)
        for (const Vector3d& end : {edges[i].v1, edges[i].v2})
            by_end[end].push_back(i);
    std::vector<std::vector<SymEdge>> lines;
    std::vector<bool> taken(edges.size());
    auto take = [&](size_t i, bool as_it_runs) {
        if (!taken[i])
            lines.back().push_back(as_it_runs ? edges[i] : edges[i].Reverse());
        taken[i] = true;
    };
    for (size_t first = 0; first < edges.size(); ++first) {
        if (taken[first])
            continue;
        lines.emplace_back();
        take(first, true);
        for (size_t k = 0; k < lines.back().size(); ++k) { // which grows
            const auto [v1, v2] = lines.back()[k];
            for (size_t next : by_end[v2])
                take(next, edges[next].v1 == v2);
            for (size_t next : by_end[v1])
                take(next, edges[next].v2 == v1);
        }
    }
    return lines;
}

double EdgePath::Length(const std::vector<Vector3d>& path)
{
    double length = 0;
    for (size_t i = 1; i < path.size(); ++i)
        length += Vector3d::Distance(path[i - 1], path[i]);
    return length;
}
