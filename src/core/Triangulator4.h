#pragma once
// Triangulates drawn outlines with holes, for previews (faces of the model: TriangulatorTess). It
// may add points on the outlines, so callers take all points from it.

#include <cstddef>
#include <span>
#include <unordered_map>
#include <vector>

#include "engine/scene/Value.h"

class Triangulator4 {
public:
    explicit Triangulator4(std::span<const engine::Vector2> points) { AddLoop(points); }
    // std::invalid_argument for points that aren't finite.
    void AddLoop(std::span<const engine::Vector2> points);
    // The same: inside is what an odd number of loops surrounds.
    void AddHole(std::span<const engine::Vector2> points) { AddLoop(points); }

    // Three places in GetPoints for each triangle, clockwise with x to the right and y up.
    std::vector<int> Triangulate();
    const std::vector<engine::Vector2>& GetPoints() const { return m_points; }
    int GetPointIndex(engine::Vector2 pt); // adds the point if it is new

private:
    // An edge that isn't horizontal.
    struct Segment {
        engine::Vector2 top, bot;
        double XAt(double y) const; // exact at both ends
    };
    struct PointHash {
        size_t operator()(engine::Vector2 pt) const noexcept;
    };
    class Sweep;

    std::vector<engine::Vector2> m_points;
    std::unordered_map<engine::Vector2, int, PointHash> m_points2index;
    std::vector<Segment> m_segments;
};
