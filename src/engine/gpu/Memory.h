#pragma once
// Large pieces of GPU memory, which take the system longer to find than a frame lasts.

#include "engine/gpu/Texture.h"

namespace engine {

class GpuBuffer;

// True once it has its memory. Until then another thread looks for it: ask again in the next frame.
// Whoever uses the thing at once waits.
bool HasMemory(GpuBuffer& buffer);
bool HasMemory(RenderTexture& target);

} // namespace engine
