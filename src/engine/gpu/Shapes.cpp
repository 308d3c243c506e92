// The meshes that every program has: Cube, Quad and Sphere, each one unit large.

#include "engine/gpu/Mesh.h"
#include "engine/scene/Template.h"

namespace engine {

namespace {

// Each side has four vertices of its own, so that sides sharing an edge keep separate normals. The
// cross product of `up` and `right` has to point along `normal`, or the triangles wind the other
// way round.
void AddSide(Mesh& mesh, Vector3 center, Vector3 right, Vector3 up, Vector3 normal)
{
    // For the second side of a cube this is 4, and the indices become 4, 5, 6, 4, 6, 7.
    const auto first = static_cast<uint32_t>(mesh.vertices.size());
    for (Vector2 corner : {Vector2(0, 0), Vector2(0, 1), Vector2(1, 1), Vector2(1, 0)}) {
        mesh.vertices.push_back(center + right * (corner.x - 0.5f) + up * (corner.y - 0.5f));
        mesh.normals.push_back(normal);
        mesh.uv.emplace_back(corner.x, corner.y, 0, 0);
    }
    for (uint32_t corner : {0, 1, 2, 0, 2, 3})
        mesh.sub_meshes[0].indices.push_back(first + corner);
}

void MakeCube(Mesh& mesh)
{
    for (int axis = 0; axis < 3; axis++)
        for (float sign : {-1.0f, 1.0f}) {
            Vector3 normal(0), up(0, 1, 0);
            normal[axis] = sign;
            // Along y the usual `up` is parallel to the normal, and the cross product for `right`
            // would be 0.
            if (axis == 1)
                up = Vector3(0, 0, 1);
            AddSide(mesh, normal * 0.5f, glm::cross(up, -normal), up, normal);
        }
}

void MakeSphere(Mesh& mesh)
{
    constexpr int AROUND = 32, UP = 16;
    // Column 32 repeats the places of column 0 with u = 1, so that the texture closes. 17 rows of
    // 33 make 561 vertices.
    for (int i = 0; i <= UP; i++)
        for (int k = 0; k <= AROUND; k++) {
            const float v = float(i) / UP, u = float(k) / AROUND;
            const float high = (v - 0.5f) * glm::pi<float>(), turn = u * 2 * glm::pi<float>();
            const Vector3 normal(std::cos(high) * std::cos(turn), std::sin(high),
                                 std::cos(high) * std::sin(turn));
            mesh.vertices.push_back(normal * 0.5f);
            mesh.normals.push_back(normal);
            mesh.uv.emplace_back(u, v, 0, 0);
        }
    for (uint32_t i = 0; i < UP; i++)
        for (uint32_t k = 0; k < AROUND; k++) {
            // b lies one row above a: the first cell gives 0, 33, 34 and 0, 34, 1.
            const uint32_t a = i * (AROUND + 1) + k, b = a + AROUND + 1;
            for (uint32_t corner : {a, b, b + 1, a, b + 1, a + 1})
                mesh.sub_meshes[0].indices.push_back(corner);
        }
}

Ref<Object> Load(std::string_view name)
{
    if (name != "Cube" && name != "Quad" && name != "Sphere")
        return {};
    Ref<Mesh> mesh = Mesh::Create(std::string(name));
    // AddSide and MakeSphere write to sub_meshes[0], so it has to exist first.
    mesh->sub_meshes.resize(1);
    if (name == "Cube")
        MakeCube(*mesh);
    else if (name == "Sphere")
        MakeSphere(*mesh);
    else
        AddSide(*mesh, Vector3(0), Vector3(1, 0, 0), Vector3(0, 1, 0), Vector3(0, 0, -1));
    mesh->ComputeBounds();
    return mesh;
}

const bool LOADED = AddResourceLoader(typeid(Mesh), Load);

} // namespace

} // namespace engine
