#include "content/Dodecahedron.h"

#include <cmath>

using namespace engine;

namespace {

// The middles of the twelve faces are the corners of an icosahedron.
std::vector<Vector3> FaceDirections()
{
    const float golden = (1 + std::sqrt(5.0f)) / 2;
    std::vector<Vector3> directions;
    for (float one : {-1.0f, 1.0f})
        for (float long_side : {-golden, golden}) {
            directions.push_back(Normalized({0, one, long_side}));
            directions.push_back(Normalized({one, long_side, 0}));
            directions.push_back(Normalized({long_side, 0, one}));
        }
    return directions;
}

std::array<uint8_t, 4> Shade(float light)
{
    auto byte = [light](float value) { return static_cast<uint8_t>(value * light); };
    return {byte(255), byte(190), byte(120), 255};
}

} // namespace

Ref<Mesh> MakeDodecahedron(float radius)
{
    constexpr int CORNERS = 5;
    constexpr float INNER = 0.794654f,
                    EDGE = 0.607062f; // of the radius: to a face, from it to a corner
    auto mesh = Mesh::Create("Dodecahedron");
    SubMesh triangles;
    const auto directions = FaceDirections();
    for (const Vector3& normal : directions) {
        // A corner lies on the side away from the edge's middle, which points to a neighbouring
        // face.
        Vector3 across(0);
        for (const Vector3& other : directions)
            if (other != normal && glm::dot(other, normal) > 0)
                across = other;
        const Vector3 u = -Normalized(across - glm::dot(across, normal) * normal);
        const Vector3 v = glm::cross(normal, u);
        const auto first = static_cast<uint32_t>(mesh->vertices.size());
        mesh->vertices.push_back(radius * INNER * normal);
        mesh->normals.push_back(normal);
        mesh->colors.push_back(Shade(1));
        for (int i = 0; i < CORNERS; ++i) {
            const float angle = glm::radians(360.0f * i / CORNERS);
            mesh->vertices.push_back(
                radius * (INNER * normal + EDGE * (std::cos(angle) * u + std::sin(angle) * v)));
            mesh->normals.push_back(normal);
            mesh->colors.push_back(Shade(0.55f));
            // (b − a) × (c − a) points to the visible side.
            triangles.indices.insert(triangles.indices.end(),
                                     {first, first + 1 + i, first + 1 + (i + 1) % CORNERS});
        }
    }
    mesh->sub_meshes = {triangles};
    mesh->ComputeBounds();
    mesh->Changed();
    return mesh;
}
