/*
 * Finds the picture that stands for a material, and builds the two sphere meshes on which
 * materials are shown. Grid makes the triangles for the points in the order in which MakeSphere
 * adds them, so the two must change together.
 */
#include "painting/MaterialPicture.h"

#include "core/RunState.h"
#include "geometry/HSMaterial.h"

using namespace engine;

Ref<Texture> CurrentPicture(const SourceMaterial& material)
{
    if (!material.external_file_name.empty())
        return material.must_free_tex;
    const auto front = material.variants.Get()->front;
    return front && front->texture ? front->texture->texture : Ref<Texture>();
}

namespace {

// 32 steps of pi / 16 make the full circle, and 16 steps go from pole to pole. MakeSphere has
// these 16ths written out, so other counts need changes there.
constexpr int MERIDIANS = 33, PARALLELS = 17; // the last meridian is the first one again

std::vector<uint32_t> Grid(uint32_t vertices_a_point, uint32_t first, bool turned)
{
    std::vector<uint32_t> indices;
    for (uint32_t i = 0; i + 1 < MERIDIANS; ++i)
        for (uint32_t k = 0; k + 1 < PARALLELS; ++k) {
            // Points are numbered along a meridian first. For i = 1 and k = 2, c is 19 and right
            // is 36, which gives the triangles 19, 20, 37 and 19, 37, 36. `turned` reverses their
            // corners, so they face the other way.
            const uint32_t c = PARALLELS * i + k, right = c + PARALLELS;
            for (const std::array<uint32_t, 3>& corners :
                 {std::array{c, c + 1, right + 1}, {c, right + 1, right}})
                for (size_t corner = 0; corner < 3; ++corner)
                    indices.push_back(vertices_a_point * corners[turned ? 2 - corner : corner] +
                                      first);
        }
    return indices;
}

Owned<Mesh> MakeSphere(bool with_inside)
{
    Owned<Mesh> sphere(Mesh::Create("Material sphere"));
    for (int i = 0; i < MERIDIANS; ++i)
        for (int k = 0; k < PARALLELS; ++k) {
            // The remainder puts the last meridian exactly on the first. It still needs points of
            // its own, because u is 2 there and 0 at the first.
            const float longitude = float(i % (MERIDIANS - 1)) * glm::pi<float>() / 16,
                        latitude = float(k - PARALLELS / 2) * glm::pi<float>() / 16;
            const Vector3 out{std::cos(latitude) * std::cos(longitude), std::sin(latitude),
                              std::cos(latitude) * std::sin(longitude)};
            for (int side = 0; side < (with_inside ? 2 : 1); ++side) {
                sphere->vertices.push_back(MAT_SPHERE_RADIUS * out);
                sphere->normals.push_back(side == 0 ? -out : out);
                sphere->uv.emplace_back(float(i) / 16, float(k) / 16, 0, 0);
            }
        }
    // Every point has two vertices here, the inner one first. Point 19 is thus 38 for the inside
    // and 39 for the outside.
    if (with_inside)
        sphere->sub_meshes = {{Topology::Triangles, Grid(2, 0, true)},
                              {Topology::Triangles, Grid(2, 1, false)}};
    else
        sphere->sub_meshes = {{Topology::Triangles, Grid(1, 0, false)}};
    sphere->ComputeBounds();
    sphere->Changed();
    return sphere;
}

struct Spheres {
    Owned<Mesh> plain = MakeSphere(false), with_inside = MakeSphere(true);
};
RunState<Spheres> spheres;

} // namespace

Ref<Mesh> GetMatSphereMesh(bool double_sided)
{
    return double_sided ? spheres->with_inside.Get() : spheres->plain.Get();
}
