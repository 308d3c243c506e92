#pragma once
// Faces with many corners and holes for the tests and benchmarks of both triangulators.

#include <cmath>
#include <numbers>
#include <random>
#include <vector>

#include "core/Vector2d.h"
#include "core/Vector3d.h"

struct RandomFace {
    std::vector<std::vector<Vector2d>> loops; // the outline first; holes lie inside and don't touch
    double area = 0;

    // Star-shaped loops; the holes sit in the cells of a grid.
    RandomFace(std::mt19937& random, int holes, int corners)
    {
        const int cells = std::max(1, static_cast<int>(std::ceil(std::sqrt(holes))));
        // Eight corners or more, so that no edge cuts through the cells.
        const double radius = cells * std::numbers::sqrt2 / 2 * 1.4;
        Add(random, {cells / 2.0, cells / 2.0}, radius, 2 * radius, std::max(corners, 8));
        for (int i = 0; i < holes; ++i)
            Add(random, {i % cells + 0.5, i / cells + 0.5}, 0.1, 0.45, corners);
    }

private:
    static double Uniform(std::mt19937& random, double from, double to)
    {
        return from + (to - from) * (random() / 4294967296.0);
    }

    void Add(std::mt19937& random, Vector2d center, double inner, double outer, int corners)
    {
        std::vector<Vector2d> loop;
        for (int i = 0; i < corners; ++i) {
            const double angle = 2 * std::numbers::pi * (i + Uniform(random, 0, 0.9)) / corners;
            loop.push_back(center + Vector2d(std::cos(angle), std::sin(angle)) *
                                        Uniform(random, inner, outer));
        }
        double twice = 0;
        for (int i = 0; i < corners; ++i) {
            const Vector2d a = loop[i], b = loop[(i + 1) % corners];
            twice += a.x * b.y - a.y * b.x;
        }
        area += (loops.empty() ? 0.5 : -0.5) * std::abs(twice);
        loops.push_back(std::move(loop));
    }
};
