#include "tools/transform/WeightPoints.h"

#include <algorithm>

#include "engine/gpu/Camera.h"
#include "vrui/Pelmora.h"

using namespace engine;

void WeightPoints::Draw(std::span<const Point> points, Ref<Material> material)
{
    constexpr int CORNERS = 6;
    constexpr float EVERYWHERE = 500; // metres
    if (points.empty())
        return;
    const Vector3 forward = Pelmora::GetHeadTransform()->Forward();
    order.clear();
    for (const Point& point : points)
        order.emplace_back(-glm::dot(point.place, forward), uint32_t(order.size()));
    std::sort(order.begin(), order.end());
    sorted.clear();
    for (const auto& [depth, number] : order)
        sorted.push_back(points[number]);
    const int count = int(sorted.size());
    if (!buffer || buffer->Count() < count) {
        buffer = Owned(GpuBuffer::Create(count + count / 2 + 4, sizeof(Point), STORAGE));
        block.Set("MPoints", buffer.Get());
    }
    buffer->Write(sorted.data(), 0, count);
    DrawProcedural(Topology::Triangles, {.count = CORNERS * count},
                   {Vector3(0), Vector3(EVERYWHERE)}, material, {.block = &block});
}
