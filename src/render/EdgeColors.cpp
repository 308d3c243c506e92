#include "render/EdgeColors.h"

#include <mutex>

#include "engine/gpu/Shader.h"

using namespace engine;

namespace {

constinit std::mutex lock;
std::array<Vector4, 256> edge_colors_array{}; // under the lock

} // namespace

void SetEdgeColorByIndex(std::uint8_t index, Color color)
{
    std::lock_guard hold(lock);
    edge_colors_array[index] = LinearColor(color).linear;
}

std::array<Vector4, 256> EdgeColorsArray()
{
    std::lock_guard hold(lock);
    return edge_colors_array;
}
