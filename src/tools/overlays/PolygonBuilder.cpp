#include "tools/overlays/PolygonBuilder.h"

#include "core/Offered.h"
#include "render/IModelRoot.h"
#include "tools/overlays/OverlayDrawing.h"

using namespace engine;

float PolygonBuilder::PolygonThickness()
{
    return 0.0002f / Offered<IModelRoot>()->RootTransform()->LocalScale().y;
}

void PolygonBuilder::AddConvexPolygon(std::span<const Vector3> border, Vector3 n)
{
    if (border.empty())
        return;
    const Vector3 shift = n * PolygonThickness();
    const auto base = uint32_t(vertices.size());
    const uint32_t sides = singleSided ? 1 : 2;
    uint32_t kept = 0;
    Vector3 previous = border.back();
    for (const Vector3& point : border) {
        if (glm::dot(point - previous, point - previous) < 1e-10f)
            continue;
        previous = point;
        vertices.push_back(singleSided ? point : point + shift);
        normals.push_back(n);
        if (!singleSided) {
            vertices.push_back(point - shift);
            normals.push_back(-n);
        }
        ++kept;
    }
    for (uint32_t k = 2; k < kept; ++k) {
        const uint32_t a = base + sides * (k - 1), b = base + sides * k;
        triangles.insert(triangles.end(), {base, a, b});
        if (!singleSided)
            triangles.insert(triangles.end(), {base + 1, b + 1, a + 1});
    }
}

void PolygonBuilder::AddBox(const NotAlignedBounds& box, Ref<Material> border_mat)
{
    Vector3 dx = box.dx, dy = box.dy, dz = box.dz;
    const Vector3& c = box.center;
    for (int pass = 0; pass < 3; ++pass) {
        const Vector3 across = glm::cross(dx, dz);
        if (glm::dot(across, across) >= 1e-20f) {
            const Vector3 n = Normalized(across);
            const Vector3 faces[2][4] = {
                {c + dy - dz - dx, c + dy + dz - dx, c + dy + dz + dx, c + dy - dz + dx},
                {c - dy - dz - dx, c - dy - dz + dx, c - dy + dz + dx, c - dy + dz - dx}};
            for (int side : {0, 1}) {
                AddConvexPolygon(faces[side], side == 0 ? -n : n);
                if (!border_mat)
                    continue;
                std::vector<Vector3d> border;
                for (const Vector3& corner : faces[side])
                    border.emplace_back(corner);
                OverlayDrawing::OverlayLoop(border, border_mat);
            }
        }
        std::tie(dx, dy, dz) = std::tuple(dy, dz, dx);
    }
}

bool PolygonBuilder::BuildMesh(Ref<Material> mat, Ref<Material> mat2) const
{
    if (triangles.empty())
        return false;
    ApplyToMesh(OverlayDrawing::OverlayMesh(mat, mat2));
    return true;
}
void PolygonBuilder::ApplyToMesh(Mesh& mesh) const
{
    mesh.vertices = vertices;
    mesh.normals = normals;
    mesh.sub_meshes = {{Topology::Triangles, triangles}};
    mesh.ComputeBounds();
    mesh.Changed();
}
