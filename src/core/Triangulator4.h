#pragma once
// Triangulates flat outlines with holes for previews of faces. It may add points on the outlines,
// so callers take all points from it.

#include <functional>
#include <span>
#include <unordered_map>
#include <vector>

#include "engine/scene/Value.h"

class Triangulator4 {
public:
    explicit Triangulator4(std::span<const engine::Vector2> points) { AddLoop(points); }
    void AddLoop(std::span<const engine::Vector2> points);
    // The same: inside is what an odd number of loops surrounds.
    void AddHole(std::span<const engine::Vector2> points) { AddLoop(points); }

    // Three places in GetPoints for each triangle, clockwise with x to the right and y up. Once.
    // std::out_of_range for a loop that isn't closed.
    std::vector<int> Triangulate();
    const std::vector<engine::Vector2>& GetPoints() const { return m_points; }

private:
    struct Segment {
        engine::Vector2 top, bot; // top moves down the edge while bands are emitted
        int opposite = -1;        // the segment that it bounds an unfinished trapezoid with
        bool pending = false;     // whether it is the left one of the two, with a trapezoid to emit
        float pending_y = 0;      // how far down that reaches
    };
    struct PointHash {
        std::size_t operator()(engine::Vector2 pt) const noexcept;
    };

    int GetPointIndex(engine::Vector2 pt);

    std::vector<engine::Vector2> m_points;
    std::unordered_map<engine::Vector2, int, PointHash> m_points2index;
    std::vector<Segment> m_segments;
};
