#pragma once
// Collects flat shapes into one mesh. Each is built on both sides of its plane, a little apart,
// unless one side is enough.

#include <span>

#include "core/NotAlignedBounds.h"
#include "core/Vector3d.h"
#include "engine/gpu/Mesh.h"

class PolygonBuilder {
public:
    std::vector<engine::Vector3> vertices, normals;
    std::vector<uint32_t> triangles;
    bool singleSided = false;

    static float PolygonThickness(); // 0.2 mm in the world
    void AddConvexPolygon(std::span<const engine::Vector3> border, engine::Vector3 unit_normal);
    // With a material for the borders, these are drawn too.
    void AddBox(const NotAlignedBounds& box, engine::Ref<engine::Material> border_mat);
    // False: there is nothing to draw.
    bool BuildMesh(engine::Ref<engine::Material> mat,
                   engine::Ref<engine::Material> mat2 = {}) const;
    void ApplyToMesh(engine::Mesh& mesh) const;
};
