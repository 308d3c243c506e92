#pragma once
// 29 directions, spread over half a sphere, each with a frame for textures. A face without texture
// coordinates takes those of the nearest direction, so that neighbouring faces agree.

#include <array>

#include "engine/scene/Value.h"
#include "render/GpuLayouts.h"

struct DefaultNormal {
    engine::Vector3 normal, u, v;
};
const std::array<DefaultNormal, SharedTable::DEFAULT_NORMALS>& DefaultNormals();

int ClosestDefaultNormal(engine::Vector3 normal); // or its opposite
