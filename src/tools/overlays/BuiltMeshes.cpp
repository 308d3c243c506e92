/*
 * Fills the mesh of an object when it starts. The axis and the crossing planes are each built
 * once, by the first component that needs them, and later ones point their holder at the same
 * mesh, so a change to it shows on all of them. AddEdgesToMesh instead alters the mesh that its
 * object already holds.
 */
#include "tools/overlays/BuiltMeshes.h"

#include <set>
#include <stdexcept>

#include "core/RunState.h"

using namespace engine;

ENGINE_COMPONENT(ReferentialAxis)
ENGINE_COMPONENT(AddEdgesToMesh)
ENGINE_COMPONENT(IntersectCmd)

namespace {
struct Meshes {
    Owned<Mesh> axis, planes;
};
RunState<Meshes> meshes;
} // namespace

void ReferentialAxis::OnStart()
{
    if (!meshes->axis) {
        meshes->axis = Owned(Mesh::Create("Axis"));
        Mesh& mesh = *meshes->axis.Get();
        mesh.vertices = {{0, 0, 0}, {0, 0, 0}, {0, 0, 1}, {0, 0, 1}};
        mesh.uv = {{1, 0, 0, 0}, {-1, 0, 0, 0}, {1, 0, 0, 0}, {-1, 0, 0, 0}};
        mesh.sub_meshes = {{Topology::Triangles, {0, 1, 3, 0, 3, 2}}};
        mesh.ComputeBounds();
        mesh.Changed();
    }
    object->Get<MeshHolder>()->mesh = meshes->axis.Get();
}

std::pair<uint32_t, uint32_t> AddEdgesToMesh::EdgeIndices(std::span<const uint32_t> triangles,
                                                          int i)
{
    // The test is for the last corner of the triangle, so an incomplete one at the end is refused
    // too: with 7 indices, i = 6 needs index 8 and throws.
    if (i < 0 || size_t(i / 3 * 3 + 2) >= triangles.size())
        throw std::out_of_range("a triangle has no such corner");
    const size_t first = size_t(i) / 3 * 3, corner = size_t(i) % 3;
    return {triangles[first + (corner + 1) % 3], triangles[first + (corner + 2) % 3]};
}

void AddEdgesToMesh::OnStart()
{
    Mesh& mesh = *object->Get<MeshHolder>()->mesh;
    const std::vector<uint32_t> triangles = mesh.sub_meshes.at(0).indices;
    std::set<std::pair<uint32_t, uint32_t>> directed;
    for (int i = 0; i < int(triangles.size()); ++i)
        directed.insert(EdgeIndices(triangles, i));
    SubMesh outline{Topology::Lines, {}};
    // Neighbours that wind alike run through their common edge in opposite directions. Triangles 0
    // 1 2 and 2 1 3 give (1, 2) and (2, 1), so both drop out and the four outer edges stay.
    // Corners are compared by index, so vertices that merely share a position count as a border.
    for (int i = 0; i < int(triangles.size()); ++i)
        if (const auto [a, b] = EdgeIndices(triangles, i); !directed.contains({b, a}))
            outline.indices.insert(outline.indices.end(), {a, b}); // no neighbour beyond it
    // Only the triangles are kept, which puts the outline at sub-mesh 1 whatever followed them
    // before.
    mesh.sub_meshes.resize(1);
    mesh.sub_meshes.push_back(std::move(outline));
    mesh.Changed();
    Destroy(Ref<AddEdgesToMesh>(this));
}

void IntersectCmd::OnStart()
{
    if (!meshes->planes) {
        meshes->planes = Owned(Mesh::Create("Crossing planes"));
        Mesh& mesh = *meshes->planes.Get();
        const std::vector<Vector3> sides{{-1, 0, 1}, {-1, 0, -1}, {2, 0, -1}, {2, 0, 1},
                                         {1, -1, 0}, {1, 1, 0},   {-2, 1, 0}, {-2, -1, 0}};
        for (int side = 0; side < 2; ++side) // front and back
            mesh.vertices.insert(mesh.vertices.end(), sides.begin(), sides.end());
        // The second half repeats the first with its winding reversed, on vertices of its own, so
        // that each side can have its own normals.
        mesh.sub_meshes = {{Topology::Triangles, {0, 1,  2, 0, 2,  3,  4,  5,  6,  4,  6,  7,
                                                  8, 10, 9, 8, 11, 10, 12, 14, 13, 12, 15, 14}}};
        // This comes before the line is added: its vertices belong to no triangle and get their
        // normals by hand, one for each vertex.
        mesh.ComputeNormals();
        SubMesh line{Topology::Lines, {}}; // four times, so that it shows on all sides
        for (float y : {0.01f, -0.01f})
            for (float z : {0.01f, -0.01f})
                for (float x : {-1.0f, 1.0f}) {
                    line.indices.push_back(uint32_t(mesh.vertices.size()));
                    mesh.vertices.emplace_back(x, y, z);
                    mesh.normals.emplace_back(0, 1, 0);
                }
        mesh.sub_meshes.push_back(std::move(line));
        mesh.ComputeBounds();
        mesh.Changed();
    }
    object->Get<MeshHolder>()->mesh = meshes->planes.Get();
}
