// Whether loops are simple and apart: a line sweeps over them, and only neighbours on it are
// compared.

#include "core/Vector2d.h"
#include "standalone/C_MoveBase.h"

namespace {

struct Segment2D {
    Vector2d p1, p2; // from left to right
    int connected;   // the segment before it in its loop

    double Get_Y_At(double x) const { return p1.y + (x - p1.x) * (p2.y - p1.y) / (p2.x - p1.x); }
};

class Sweep {
public:
    // False: corners stand above each other, so slopes can't be told. Try another view.
    bool Begin(const std::vector<C_MoveBase::Polygon>& loops, const Vector3d& right,
               const Vector3d& up)
    {
        constexpr double LEAST_DISTANCE = 1e-10; // metres

        size_t count = 0;
        for (const auto& loop : loops)
            count += loop.size();
        segments.clear();
        corners.clear();
        segments.reserve(count);
        corners.reserve(count);
        for (const auto& loop : loops) {
            if (loop.empty())
                continue;
            auto flat = [&](const LoopVertex& vertex) {
                return Vector2d{Vector3d::Dot(right, vertex.v), Vector3d::Dot(up, vertex.v)};
            };
            const int first = int(segments.size()), last = first + int(loop.size()) - 1;
            Vector2d before = flat(loop.back());
            for (const LoopVertex& vertex : loop) {
                const Vector2d here = flat(vertex);
                const int segment = int(segments.size());
                corners.push_back({here.x, segment, segment == last ? first : segment + 1});
                segments.push_back({before, here, segment == first ? last : segment - 1});
                if (before.x > here.x)
                    std::swap(segments.back().p1, segments.back().p2);
                before = here;
            }
        }
        std::sort(corners.begin(), corners.end(),
                  [](const Corner& a, const Corner& b) { return a.x < b.x; });
        return std::adjacent_find(corners.begin(), corners.end(),
                                  [](const Corner& a, const Corner& b) {
                                      return b.x - a.x < LEAST_DISTANCE;
                                  }) == corners.end();
    }

    // At each corner, what ends there goes first.
    bool IsSimple()
    {
        active.clear();
        return std::all_of(corners.begin(), corners.end(), [&](const Corner& corner) {
            for (int segment : {corner.before, corner.after})
                if (segments[segment].p2.x == corner.x && !Leave(segment))
                    return false;
            for (int segment : {corner.before, corner.after})
                if (segments[segment].p1.x == corner.x && !Enter(segment))
                    return false;
            return true;
        });
    }

private:
    bool AreAdjacent(int a, int b) const
    {
        return segments[a].connected == b || segments[b].connected == a;
    }

    // Below 0: `a` runs below `b` where the line is.
    double HeightAbove(int a, int b) const
    {
        const Segment2D &s = segments[a], &t = segments[b];
        if (AreAdjacent(a, b)) {
            const double x = (s.p1.x + s.p2.x + t.p1.x + t.p2.x) / 4;
            return s.Get_Y_At(x) - t.Get_Y_At(x);
        }
        if (s.p1.x < t.p1.x)
            return s.Get_Y_At(t.p1.x) - t.p1.y;
        return s.p1.y - t.Get_Y_At(s.p1.x);
    }

    bool Meet(int a, int b) const
    {
        const Segment2D &s = segments[a], &t = segments[b];
        const double from = std::max(s.p1.x, t.p1.x), to = std::min(s.p2.x, t.p2.x);
        if (AreAdjacent(a, b) || from >= to)
            return false;
        auto side = [&](double x) {
            const double above = s.Get_Y_At(x) - t.Get_Y_At(x);
            return std::abs(above) < POINT_EPSILON ? 0 : above < 0 ? -1 : 1;
        };
        return side(from) == 0 || side(from) != side(to);
    }

    // Where it belongs among the active ones. As long as none of these cross, they are in order.
    size_t PlaceOf(int segment) const
    {
        size_t from = 0, to = active.size();
        while (from < to) {
            const size_t middle = (from + to) / 2;
            if (active[middle] != segment && HeightAbove(segment, active[middle]) > 0)
                from = middle + 1;
            else
                to = middle;
        }
        return from;
    }

    bool Enter(int segment)
    {
        const size_t place = PlaceOf(segment);
        if (place < active.size() &&
            (HeightAbove(segment, active[place]) == 0 || Meet(segment, active[place])))
            return false;
        if (place > 0 && Meet(segment, active[place - 1]))
            return false;
        active.insert(active.begin() + place, segment);
        return true;
    }

    bool Leave(int segment)
    {
        const size_t place = PlaceOf(segment);
        if (place >= active.size() || active[place] != segment)
            return false; // out of order: something has crossed
        if (place > 0 && place + 1 < active.size() && Meet(active[place - 1], active[place + 1]))
            return false;
        active.erase(active.begin() + place);
        return true;
    }

    struct Corner {
        double x;
        int before, after; // the segments that meet there
    };
    std::vector<Corner> corners; // from left to right
    std::vector<Segment2D> segments;
    std::vector<int> active; // from the lowest up
};

} // namespace

bool C_MoveBase::CheckDisjointSimplePolygons(const std::vector<Polygon>& loops,
                                             const Vector3d& normal)
{
    constexpr int VIEWS = 10;

    const Vector3d across = std::abs(normal.x) >= 0.5 ? Vector3d{normal.y, -normal.x, 0}
                                                      : Vector3d{0, normal.z, -normal.y};
    const Vector3d other = Vector3d::Cross(normal, across);
    const Vector3d up = Vector3d::Cross(normal, other);
    Sweep sweep;
    // Slanted views, each another one, and the same on every run. Too little slant brings corners
    // above each other too near.
    double part = 0.5;
    for (int view = 0; view < VIEWS; view++) {
        const double slant = 0.25 + 0.75 * part;
        if (sweep.Begin(loops, across + other * slant, up))
            return sweep.IsSimple();
        part = std::fmod(part + 0.6180339887498949, 1); // fills the range evenly
    }
    return false;
}
