#pragma once
// How a material shows on small things: on pointers, spheres and tiles. Main thread.

#include "engine/gpu/Mesh.h"
#include "geometry/SourceMaterial.h"

// Its texture, or the small picture of one from a library; none: it has a colour only.
engine::Ref<engine::Texture> CurrentPicture(const SourceMaterial& material);

// A sphere of 5.4 cm around which a texture runs twice. Its normals point inwards. The double-sided
// one has two parts: the inside, then the outside with normals of its own, for what lets light
// through. Both are shared.
constexpr float MAT_SPHERE_RADIUS = 0.027f;
engine::Ref<engine::Mesh> GetMatSphereMesh(bool double_sided);
