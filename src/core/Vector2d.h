#pragma once
// Coordinates on a plane in double precision: texture coordinates, outlines drawn on a face.

#include <cmath>
#include <stdexcept>
#include <string>

#include "engine/scene/Value.h"

struct Vector2d {
    double x = 0, y = 0;

    constexpr Vector2d() = default;
    constexpr Vector2d(double x, double y) : x(x), y(y) {}
    constexpr explicit Vector2d(engine::Vector2 v) : x(v.x), y(v.y) {}
    constexpr explicit operator engine::Vector2() const
    {
        return {static_cast<float>(x), static_cast<float>(y)};
    }

    constexpr double sqrMagnitude() const { return x * x + y * y; }
    double magnitude() const { return std::sqrt(sqrMagnitude()); }
    static constexpr double Dot(Vector2d v, Vector2d w) { return v.x * w.x + v.y * w.y; }
    static double Distance(Vector2d v, Vector2d w) { return (v - w).magnitude(); }
    static constexpr double Distance2(Vector2d v, Vector2d w) { return (v - w).sqrMagnitude(); }

    // 0, 1: x, y; any other index throws std::out_of_range.
    double operator[](int index) const
    {
        if (index != 0 && index != 1)
            throw std::out_of_range("Vector2d index");
        return index == 0 ? x : y;
    }

    std::string ToString() const; // "(1.00, 2.00)"

    constexpr Vector2d operator-() const { return {-x, -y}; }
    friend constexpr Vector2d operator+(Vector2d v, Vector2d w) { return {v.x + w.x, v.y + w.y}; }
    friend constexpr Vector2d operator-(Vector2d v, Vector2d w) { return {v.x - w.x, v.y - w.y}; }
    friend constexpr Vector2d operator*(Vector2d v, double s) { return {v.x * s, v.y * s}; }
    friend constexpr Vector2d operator*(double s, Vector2d v) { return v * s; }
    friend constexpr Vector2d operator/(Vector2d v, double s) { return {v.x / s, v.y / s}; }
    constexpr bool operator==(const Vector2d&) const = default;
};
