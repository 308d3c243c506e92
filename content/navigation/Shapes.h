#pragma once
// Flat signs that lie on floors and walls: seen from both sides, with a fade towards their rims.
// Lengths are metres; a sign lies in the XZ plane.

#include "engine/gpu/Mesh.h"

class Sign {
public:
    // Between two radii and two angles, in degrees.
    Sign& Ring(float inner, float outer, float from = 0, float to = 360, float alpha = 1);
    // Fades from its middle to its rim.
    Sign& Disc(engine::Vector2 middle, engine::Vector2 radii, float alpha, float rim_alpha,
               float turn = 0);
    Sign& Polygon(const std::vector<engine::Vector2>& corners, float alpha = 1); // convex
    // An upright skin round the middle that fades out upwards.
    Sign& Curtain(float radius, float height, float alpha);
    engine::Ref<engine::Mesh> Finish(const char* name);

private:
    uint32_t Add(engine::Vector3 at, float alpha);
    void Strip(const std::vector<std::pair<uint32_t, uint32_t>>& rungs);
    std::vector<engine::Vector3> vertices;
    std::vector<std::array<uint8_t, 4>> colors;
    std::vector<uint32_t> indices;
};
