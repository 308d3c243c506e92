/*
 * Keeps a table of 256 colours behind one mutex: SetEdgeColorByIndex stores an entry in linear
 * form, and EdgeColorsArray returns a copy, which later changes don't touch.
 */
#include "render/EdgeColors.h"

#include <mutex>

#include "core/RunState.h"
#include "engine/gpu/Shader.h"

using namespace engine;

namespace {

struct EdgeColorTable {
    std::mutex lock;
    // Entries that were never set are zero, alpha included.
    std::array<Vector4, 256> edge_colors_array{};
};
RunState<EdgeColorTable> table;

} // namespace

void SetEdgeColorByIndex(uint8_t index, Color color)
{
    std::lock_guard hold(table->lock);
    table->edge_colors_array[index] = LinearColor(color).linear;
}

std::array<Vector4, 256> EdgeColorsArray()
{
    std::lock_guard hold(table->lock);
    return table->edge_colors_array;
}
