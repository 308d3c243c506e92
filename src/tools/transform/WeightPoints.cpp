#include "tools/transform/WeightPoints.h"

#include <algorithm>
#include <numeric>

#include "engine/gpu/Camera.h"
#include "engine/platform/Numbers.h"
#include "vrui/Pelmora.h"

using namespace engine;

// Into so many slices of depth, which takes far less time than comparing the points.
void WeightPoints::Sort(std::span<const Point> points)
{
    constexpr int SLICES = 4096;
    const Vector3 forward = Pelmora::GetHeadTransform()->Forward();
    auto depth = [&](const Point& point) { return glm::dot(point.place, forward); };
    float nearest = depth(points[0]), farthest = nearest;
    for (const Point& point : points) {
        nearest = std::min(nearest, depth(point));
        farthest = std::max(farthest, depth(point));
    }
    const float scale = farthest > nearest ? (SLICES - 1) / (farthest - nearest) : 0;
    auto slice = [&](const Point& point) {
        return size_t(std::clamp(ToInt((farthest - depth(point)) * scale), 0, SLICES - 1));
    };
    std::array<size_t, SLICES + 1> begins{};
    for (const Point& point : points)
        ++begins[slice(point) + 1];
    std::partial_sum(begins.begin(), begins.end(), begins.begin());
    sorted.resize(points.size());
    for (const Point& point : points)
        sorted[begins[slice(point)]++] = point;
}

void WeightPoints::Draw(std::span<const Point> points, Ref<Material> material)
{
    constexpr int CORNERS = 6;
    constexpr float EVERYWHERE = 500; // metres
    if (points.empty())
        return;
    Sort(points);
    const int count = int(sorted.size());
    if (!buffer || buffer->Count() < count)
        buffer = Owned(GpuBuffer::Create(count + count / 2 + 4, sizeof(Point), STORAGE));
    buffer->Write(sorted.data(), 0, count);
    const int at_once = Gpu().max_buffer_texels; // points that a shader reaches: usually all
    for (int first = 0; first < count; first += at_once) {
        Properties block;
        block.Set("MPoints", BufferRange{buffer.Get(), first * int(sizeof(Point))});
        DrawProcedural(Topology::Triangles, {.count = CORNERS * std::min(count - first, at_once)},
                       {Vector3(0), Vector3(EVERYWHERE)}, material, {.block = &block});
    }
}
