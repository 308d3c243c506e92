/*
 * Collects flat shapes into one list of vertices, colours and triangles, and turns the list into a
 * mesh at the end. Each shape adds its own vertices and returns the sign, so that calls can be
 * chained; the round ones go through Strip. Vertices are white and carry only the fade in their
 * alpha.
 */
#include "content/navigation/Shapes.h"

using namespace engine;

namespace {
// A full circle takes 360 / 6 = 60 steps; it must divide 360, or discs and curtains would stay
// open.
constexpr int DEGREES_A_STEP = 6;

// 0 degrees is ahead, 90 is to the +X side, so angles run clockwise when seen from above.
Vector2 OnCircle(float degrees)
{
    return {std::sin(glm::radians(degrees)), std::cos(glm::radians(degrees))};
}
} // namespace

// Alpha must lie in 0 to 1, or the byte wraps; 0.35 gives 89.
uint32_t Sign::Add(Vector3 at, float alpha)
{
    vertices.push_back(at);
    colors.push_back({255, 255, 255, uint8_t(alpha * 255 + 0.5f)});
    return uint32_t(vertices.size() - 1);
}

// Joins each pair to the next with two triangles; fewer than two pairs add nothing.
void Sign::Strip(const std::vector<std::pair<uint32_t, uint32_t>>& rungs)
{
    for (size_t i = 0; i + 1 < rungs.size(); ++i) {
        const auto [a, b] = rungs[i];
        const auto [c, d] = rungs[i + 1];
        indices.insert(indices.end(), {a, b, c, c, b, d});
    }
}

Sign& Sign::Ring(float inner, float outer, float from, float to, float alpha)
{
    // Rounds down and stretches the steps to end exactly at the last angle: 70 degrees make 11
    // steps of about 6.4.
    const int steps = std::max(1, int((to - from) / DEGREES_A_STEP));
    std::vector<std::pair<uint32_t, uint32_t>> rungs;
    for (int i = 0; i <= steps; ++i) {
        const Vector2 way = OnCircle(from + (to - from) * float(i) / float(steps));
        const uint32_t near = Add({way.x * inner, 0, way.y * inner}, alpha);
        rungs.emplace_back(near, Add({way.x * outer, 0, way.y * outer}, alpha));
    }
    Strip(rungs);
    return *this;
}

Sign& Sign::Disc(Vector2 middle, Vector2 radii, float alpha, float rim_alpha, float turn)
{
    const uint32_t centre = Add({middle.x, 0, middle.y}, alpha);
    std::vector<std::pair<uint32_t, uint32_t>> rungs;
    const Vector2 axis = OnCircle(turn);
    for (int degrees = 0; degrees <= 360; degrees += DEGREES_A_STEP) {
        const Vector2 at = OnCircle(float(degrees)) * radii;
        const Vector2 turned(at.x * axis.y + at.y * axis.x, at.y * axis.y - at.x * axis.x);
        // With the centre on every rung, one triangle of each pair has no area and the other is
        // the slice.
        rungs.emplace_back(centre, Add({middle.x + turned.x, 0, middle.y + turned.y}, rim_alpha));
    }
    Strip(rungs);
    return *this;
}

// A fan from the first corner: four corners give 0 1 2 and 0 2 3.
Sign& Sign::Polygon(const std::vector<Vector2>& corners, float alpha)
{
    std::vector<uint32_t> added;
    for (Vector2 corner : corners)
        added.push_back(Add({corner.x, 0, corner.y}, alpha));
    for (size_t i = 1; i + 1 < added.size(); ++i)
        indices.insert(indices.end(), {added[0], added[i], added[i + 1]});
    return *this;
}

Sign& Sign::Curtain(float radius, float height, float alpha)
{
    std::vector<std::pair<uint32_t, uint32_t>> rungs;
    for (int degrees = 0; degrees <= 360; degrees += DEGREES_A_STEP) {
        const Vector2 at = OnCircle(float(degrees)) * radius;
        const uint32_t foot = Add({at.x, 0, at.y}, alpha);
        rungs.emplace_back(foot, Add({at.x, height, at.y}, 0));
    }
    Strip(rungs);
    return *this;
}

Ref<Mesh> Sign::Finish(const char* name)
{
    auto mesh = Mesh::Create(name);
    mesh->vertices = vertices;
    mesh->colors = colors;
    mesh->sub_meshes = {SubMesh{Topology::Triangles, indices}};
    mesh->ComputeBounds();
    mesh->Changed();
    return mesh;
}
