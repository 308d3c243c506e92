#include "standalone/FaceRegions.h"

#include <algorithm>
#include <map>
#include <numeric>
#include <optional>
#include <stdexcept>

#include "core/Vector2d.h"

namespace {

double Cross(Vector2d v, Vector2d w)
{
    return v.x * w.y - v.y * w.x;
}

// Looks at the plane so that the inner side of an edge is its left. Leaving out the axis on which
// the normal is longest keeps the other two coordinates exact.
class View {
public:
    explicit View(const Vector3d& normal)
    {
        int axis = std::abs(normal.x) > std::abs(normal.y) ? 0 : 1;
        if (std::abs(normal.z) > std::abs(normal[axis]))
            axis = 2;
        right = (axis + 1) % 3, up = (axis + 2) % 3;
        if (normal[axis] > 0)
            std::swap(right, up);
        area_scale = 1 / std::abs(normal[axis]);
    }
    Vector2d operator()(const Vector3d& point) const { return {point[right], point[up]}; }
    double area_scale; // from seen areas to those in the plane

private:
    int right, up;
};

// Whether the ray to the right of p meets the edge.
bool IsLeftOfEdge(Vector2d p, Vector2d a, Vector2d b)
{
    return (a.y > p.y) != (b.y > p.y) && (Cross(b - a, p - a) > 0) == (b.y > a.y);
}

// Rises with the angle, from 0 to 4, and is the same on every processor.
double AngleOrder(Vector2d v)
{
    const double total = std::abs(v.x) + std::abs(v.y);
    const double part = total > 0 ? v.y / total : 0;
    return v.x < 0 ? 2 - part : v.y < 0 ? 4 + part : part;
}

class Drawing {
public:
    Drawing(const Vector3d& normal, std::span<const Vector3d> corners,
            std::span<const DirectedEdge> edges)
        : edges(edges), view(normal), is_in(edges.size(), true)
    {
        for (const Vector3d& corner : corners)
            flat.push_back(view(corner));
        at_corner.resize(corners.size());
        for (int i = 0; i < int(edges.size()); i++) {
            at_corner.at(edges[i].from).push_back(i);
            at_corner.at(edges[i].to).push_back(i);
        }
    }

    std::vector<FaceRegion> Regions()
    {
        RemoveDeadEnds();
        FindNextEdges();
        FindPieces();
        Walk();
        PlaceHoles();
        return std::move(regions);
    }

private:
    struct Outline {
        std::vector<Vector2d> points;
        Vector2d min, max;
        int piece;
        double area;
    };
    struct Hole {
        std::vector<int> walk;
        int piece;
    };

    // A corner from which all edges lead to one and the same other corner.
    bool IsDeadEnd(int corner) const
    {
        int neighbour = -1;
        for (int edge : at_corner[corner])
            if (is_in[edge]) {
                const int other = edges[edge].from + edges[edge].to - corner;
                if (neighbour >= 0 && other != neighbour)
                    return false;
                neighbour = other;
            }
        return neighbour >= 0;
    }

    void RemoveDeadEnds()
    {
        std::vector<int> open(at_corner.size());
        std::iota(open.rbegin(), open.rend(), 0);
        while (!open.empty()) {
            const int corner = open.back();
            open.pop_back();
            if (!IsDeadEnd(corner))
                continue;
            for (int edge : at_corner[corner])
                if (is_in[edge]) {
                    is_in[edge] = false;
                    open.push_back(edges[edge].from + edges[edge].to - corner);
                }
        }
    }

    // Round each corner, what lies between an edge that leaves and the next one that arrives is
    // face. So each arriving edge goes on with the leaving one before it, like a closing bracket
    // with its opening one. Every edge thereby has one next edge and is the next of one.
    void FindNextEdges()
    {
        struct Spoke {
            double angle;
            bool leaves;
            int edge;
        };
        next.assign(edges.size(), -1);
        std::vector<Spoke> spokes;
        std::vector<int> opened;
        for (int corner = 0; corner < int(at_corner.size()); corner++) {
            spokes.clear();
            int balance = 0;
            for (int edge : at_corner[corner]) {
                if (!is_in[edge])
                    continue;
                const bool leaves = edges[edge].from == corner;
                const int other = leaves ? edges[edge].to : edges[edge].from;
                spokes.push_back({AngleOrder(flat[other] - flat[corner]), leaves, edge});
                balance += leaves ? 1 : -1;
            }
            if (balance != 0)
                throw std::invalid_argument("FaceRegions: these edges aren't closed loops");
            std::stable_sort(spokes.begin(), spokes.end(), [](const Spoke& a, const Spoke& b) {
                return a.angle != b.angle ? a.angle < b.angle : a.leaves < b.leaves;
            });
            opened.clear();
            for (int round = 0; round < 2; round++) // the first arrivals belong to the last leavers
                for (const Spoke& spoke : spokes) {
                    if (spoke.leaves && round == 0) {
                        opened.push_back(spoke.edge);
                    } else if (!spoke.leaves && next[spoke.edge] < 0 && !opened.empty()) {
                        next[spoke.edge] = opened.back();
                        opened.pop_back();
                    }
                }
        }
    }

    // What hangs together.
    void FindPieces()
    {
        piece_of.assign(at_corner.size(), -1);
        std::vector<int> open;
        for (int first = 0; first < int(at_corner.size()); first++) {
            if (piece_of[first] >= 0)
                continue;
            piece_of[first] = first;
            open.push_back(first);
            while (!open.empty()) {
                const int corner = open.back();
                open.pop_back();
                for (int edge : at_corner[corner]) {
                    const int other = edges[edge].from + edges[edge].to - corner;
                    if (is_in[edge] && piece_of[other] < 0) {
                        piece_of[other] = first;
                        open.push_back(other);
                    }
                }
            }
        }
    }

    // Round lines between the loops of an outline that crosses itself. It has no area, but rounding
    // may give it some.
    bool RunsThereAndBack(const std::vector<int>& walk) const
    {
        const DirectedEdge first = edges[walk[0]];
        if (std::none_of(walk.begin(), walk.end(), [&](int edge) {
                return edges[edge].from == first.to && edges[edge].to == first.from;
            }))
            return false;
        std::map<std::pair<int, int>, int> balance;
        for (int edge : walk) {
            const auto [from, to] = edges[edge];
            balance[std::minmax(from, to)] += from < to ? 1 : -1;
        }
        return std::all_of(balance.begin(), balance.end(),
                           [](const auto& both_ways) { return both_ways.second == 0; });
    }

    void Walk()
    {
        std::vector<bool> walked(edges.size());
        for (int first = 0; first < int(edges.size()); first++) {
            if (!is_in[first] || walked[first])
                continue;
            std::vector<int> walk;
            double area = 0;
            const Vector2d origin = flat[edges[first].from];
            for (int edge = first; !walked[edge]; edge = next[edge]) {
                walked[edge] = true;
                walk.push_back(edge);
                area += Cross(flat[edges[edge].from] - origin, flat[edges[edge].to] - origin) / 2;
            }
            const int piece = piece_of[edges[first].from];
            if (area > 0 && !RunsThereAndBack(walk)) {
                outlines.push_back(OutlineOf(walk, piece, area));
                regions.push_back({std::move(walk), {}, area * view.area_scale});
            } else {
                holes.push_back({std::move(walk), piece});
            }
        }
    }

    Outline OutlineOf(const std::vector<int>& walk, int piece, double area) const
    {
        Outline outline{{}, flat[edges[walk[0]].from], flat[edges[walk[0]].from], piece, area};
        for (int edge : walk) {
            const Vector2d p = flat[edges[edge].from];
            outline.points.push_back(p);
            outline.min = {std::min(outline.min.x, p.x), std::min(outline.min.y, p.y)};
            outline.max = {std::max(outline.max.x, p.x), std::max(outline.max.y, p.y)};
        }
        return outline;
    }

    static bool IsInside(Vector2d p, const Outline& outline)
    {
        if (p.x < outline.min.x || p.y < outline.min.y || p.x > outline.max.x ||
            p.y > outline.max.y)
            return false;
        bool inside = false;
        Vector2d a = outline.points.back();
        for (const Vector2d& b : outline.points) {
            if (IsLeftOfEdge(p, a, b))
                inside = !inside;
            a = b;
        }
        return inside;
    }

    // Pieces don't touch, so any corner of a hole tells which outlines of other pieces are around
    // it, and none lies on one of them.
    void PlaceHoles()
    {
        for (Hole& hole : holes) {
            const Vector2d corner = flat[edges[hole.walk[0]].from];
            int smallest = -1;
            for (int i = 0; i < int(outlines.size()); i++)
                if (outlines[i].piece != hole.piece &&
                    (smallest < 0 || outlines[i].area < outlines[smallest].area) &&
                    IsInside(corner, outlines[i]))
                    smallest = i;
            if (smallest >= 0)
                regions[smallest].holes.push_back(std::move(hole.walk));
        }
    }

    std::span<const DirectedEdge> edges;
    const View view;
    std::vector<Vector2d> flat;
    std::vector<bool> is_in; // edges that are no dead ends
    std::vector<std::vector<int>> at_corner;
    std::vector<int> next, piece_of;
    std::vector<Outline> outlines; // of the regions
    std::vector<Hole> holes;
    std::vector<FaceRegion> regions;
};

} // namespace

std::vector<FaceRegion> FaceRegions(const Vector3d& normal, std::span<const Vector3d> corners,
                                    std::span<const DirectedEdge> edges)
{
    return Drawing(normal, corners, edges).Regions();
}

// ── Inside loops ──

bool LiesInside(const Vector3d& point, const Vector3d& normal, const PlaneLoops& loops)
{
    const View view(normal);
    const Vector2d p = view(point);
    bool inside = false;
    for (auto& loop : loops) {
        if (loop.empty())
            continue;
        Vector2d a = view(loop.back());
        for (const Vector3d& corner : loop) {
            const Vector2d b = view(corner);
            if (IsLeftOfEdge(p, a, b))
                inside = !inside;
            a = b;
        }
    }
    return inside;
}

// Crosses the loops between two corners, and takes the middle of the widest piece.
std::optional<Vector3d> PointInside(const Vector3d& normal, const PlaneLoops& loops)
{
    constexpr int TRIES = 8; // at the widest gaps between corners: one of them has room on its line

    const View view(normal);
    std::vector<double> heights;
    for (auto& loop : loops)
        for (const Vector3d& corner : loop)
            heights.push_back(view(corner).y);
    std::sort(heights.begin(), heights.end());
    std::vector<std::pair<double, double>> gaps; // how wide, and where its middle is
    for (size_t i = 1; i < heights.size(); i++)
        if (heights[i] > heights[i - 1])
            gaps.push_back({heights[i] - heights[i - 1], (heights[i] + heights[i - 1]) / 2});
    std::stable_sort(gaps.begin(), gaps.end(),
                     [](const auto& a, const auto& b) { return a.first > b.first; });
    if (gaps.size() > TRIES)
        gaps.resize(TRIES);

    std::optional<Vector3d> best;
    double best_room = 0;
    for (auto [gap, height] : gaps) {
        std::vector<std::pair<double, Vector3d>> crossings;
        for (auto& loop : loops)
            for (size_t i = 0; i < loop.size(); i++) {
                const Vector3d &a = loop[i], &b = loop[(i + 1) % loop.size()];
                const double from = view(a).y, to = view(b).y;
                if ((from > height) == (to > height))
                    continue;
                const Vector3d at = a + (b - a) * ((height - from) / (to - from));
                crossings.push_back({view(at).x, at});
            }
        std::stable_sort(crossings.begin(), crossings.end(),
                         [](const auto& a, const auto& b) { return a.first < b.first; });
        for (size_t i = 1; i < crossings.size(); i += 2) {
            const double room = std::min(gap, crossings[i].first - crossings[i - 1].first);
            if (room > best_room) {
                best_room = room;
                best = (crossings[i].second + crossings[i - 1].second) / 2;
            }
        }
    }
    return best;
}
