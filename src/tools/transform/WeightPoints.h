#pragma once
// Dots in the room that show how strongly each corner of a sculpted surface follows the hand. The
// material's shader finds them as "MPoints", a buffer of places and weights, and draws six corners
// (two triangles) for each. Main thread.

#include <span>

#include "engine/gpu/Shader.h"

class WeightPoints {
public:
    struct Point {
        engine::Vector3 place; // in the world
        float weight;          // between 0 and 1
    };
    void Draw(std::span<const Point> points, engine::Ref<engine::Material> material);

private:
    void Sort(std::span<const Point> points);
    std::vector<Point> sorted;               // kept from frame to frame, like the buffer
    engine::Owned<engine::GpuBuffer> buffer; // made anew only to grow
};
