#pragma once

#include "engine/gpu/Mesh.h"

// The first thing that one sees: a cut stone of this radius, lighter in the middle of its faces.
engine::Ref<engine::Mesh> MakeDodecahedron(float radius);
