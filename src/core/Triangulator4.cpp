#include "core/Triangulator4.h"

#include <algorithm>
#include <cmath>
#include <functional>
#include <stdexcept>

using engine::Vector2;

size_t Triangulator4::PointHash::operator()(Vector2 pt) const noexcept
{
    std::hash<float> hash; // gives 0.0 and -0.0 the same value
    return hash(pt.x) * 0x9E3779B97F4A7C15 ^ hash(pt.y);
}

double Triangulator4::Segment::XAt(double y) const
{
    if (y == top.y)
        return top.x;
    return bot.x + (y - bot.y) / (double(top.y) - bot.y) * (double(top.x) - bot.x);
}

void Triangulator4::AddLoop(std::span<const Vector2> points)
{
    if (points.empty())
        return;
    Vector2 previous = points.back();
    for (Vector2 point : points) {
        if (!std::isfinite(point.x) || !std::isfinite(point.y))
            throw std::invalid_argument("an outline's corner isn't finite");
        m_points2index[point] = static_cast<int>(m_points.size());
        m_points.push_back(point);
        if (previous.y > point.y)
            m_segments.push_back({previous, point});
        else if (previous.y < point.y)
            m_segments.push_back({point, previous});
        previous = point;
    }
}

int Triangulator4::GetPointIndex(Vector2 pt)
{
    auto [place, is_new] = m_points2index.try_emplace(pt, static_cast<int>(m_points.size()));
    if (is_new)
        m_points.push_back(pt);
    return place->second;
}

// Goes down from corner to corner. Between two of them the outline cuts the plane into trapezoids,
// which lie between the first and second edge from the left, the third and fourth, and so on. As
// long as the same two edges bound one, it grows; it becomes triangles once that ends.
class Triangulator4::Sweep {
public:
    explicit Sweep(Triangulator4& owner) : owner(owner), waiting(owner.m_segments)
    {
        std::stable_sort(waiting.begin(), waiting.end(),
                         [](const Segment& a, const Segment& b) { return a.top.y < b.top.y; });
    }

    std::vector<int> Run()
    {
        while (!waiting.empty() || !active.empty()) {
            float next_y = waiting.empty() ? -INFINITY : waiting.back().top.y;
            for (const Edge& edge : active)
                next_y = std::max(next_y, edge.segment.bot.y);
            if (!active.empty())
                FillBand(next_y);
            y = next_y;
            for (Edge& edge : active)
                if (edge.segment.bot.y == y)
                    Close(edge.trapezoid);
            std::erase_if(active, [&](const Edge& edge) { return edge.segment.bot.y == y; });
            for (; !waiting.empty() && waiting.back().top.y == y; waiting.pop_back())
                active.push_back({waiting.back()});
        }
        return std::move(triangles);
    }

private:
    struct Trapezoid {
        Segment left, right;
        float top_y;
        bool open = true;
    };
    struct Edge {
        Segment segment;
        double x = 0;       // in the middle of the band, where no two edges meet
        int trapezoid = -1; // the last one that it bounded
        bool is_left = false;
    };

    // Finds out what is inside between the lines y and next_y.
    void FillBand(float next_y)
    {
        if (active.size() % 2 != 0)
            throw std::out_of_range("an outline isn't closed");
        for (Edge& edge : active)
            edge.x = edge.segment.XAt((double(y) + next_y) / 2);
        std::stable_sort(active.begin(), active.end(),
                         [](const Edge& a, const Edge& b) { return a.x < b.x; });
        for (size_t i = 0; i < active.size(); i += 2) {
            Edge &left = active[i], &right = active[i + 1];
            if (left.trapezoid >= 0 && left.trapezoid == right.trapezoid && left.is_left &&
                trapezoids[left.trapezoid].open)
                continue;
            Close(left.trapezoid);
            Close(right.trapezoid);
            left.trapezoid = right.trapezoid = static_cast<int>(trapezoids.size());
            left.is_left = true;
            right.is_left = false;
            trapezoids.push_back({left.segment, right.segment, y});
        }
    }

    // Cuts the trapezoid off at the line y.
    void Close(int trapezoid)
    {
        if (trapezoid < 0 || !trapezoids[trapezoid].open)
            return;
        Trapezoid& t = trapezoids[trapezoid];
        t.open = false;
        const Vector2 top_left = At(t.left, t.top_y), top_right = At(t.right, t.top_y),
                      bottom_left = At(t.left, y), bottom_right = At(t.right, y);
        const float width = top_right.x - top_left.x;
        if (width * width >= 9.9999994e-11f) // else it has a peak
            Emit(top_left, top_right, bottom_left);
        if (bottom_left.x != bottom_right.x)
            Emit(bottom_left, top_right, bottom_right);
    }

    static Vector2 At(const Segment& segment, float y)
    {
        return {static_cast<float>(segment.XAt(y)), y};
    }

    void Emit(Vector2 a, Vector2 b, Vector2 c)
    {
        for (Vector2 corner : {a, b, c})
            triangles.push_back(owner.GetPointIndex(corner));
    }

    Triangulator4& owner;
    std::vector<Segment> waiting; // the highest comes last
    std::vector<Edge> active;     // all that cross the band below y
    std::vector<Trapezoid> trapezoids;
    std::vector<int> triangles;
    float y = 0;
};

std::vector<int> Triangulator4::Triangulate()
{
    return Sweep(*this).Run();
}
