#pragma once
// What somebody sees through a camera. A headset's eyes see more than the camera between them: they
// look outwards.

#include "engine/gpu/Camera.h"

namespace engine {

// From the world into the camera's picture, or into those of both eyes. What is in none of them
// isn't seen.
std::vector<Matrix4x4> ViewsOf(const Camera& camera);

} // namespace engine
