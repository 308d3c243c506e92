#include "render/EdgeColors.h"

#include <mutex>

using namespace engine;

namespace {

constinit std::mutex lock;
std::array<Vector4, 256> edge_colors_array{}; // under the lock

} // namespace

Vector4 LinearColor(Color color)
{
    return {ToLinear(color.r), ToLinear(color.g), ToLinear(color.b), color.a};
}

void SetEdgeColorByIndex(std::uint8_t index, Color color)
{
    std::lock_guard hold(lock);
    edge_colors_array[index] = LinearColor(color);
}

std::array<Vector4, 256> EdgeColorsArray()
{
    std::lock_guard hold(lock);
    return edge_colors_array;
}
