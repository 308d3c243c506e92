#include "tools/transform/WeightPoints.h"

#include <algorithm>

#include "engine/gpu/Camera.h"
#include "vrui/Pelmora.h"

using namespace engine;

void WeightPoints::Draw(std::vector<Point> points, Ref<Material> material)
{
    constexpr int CORNERS = 6;
    constexpr float EVERYWHERE = 500; // metres
    if (points.empty())
        return;
    const Vector3 forward = Pelmora::GetHeadTransform()->Forward();
    std::stable_sort(points.begin(), points.end(), [&](const Point& a, const Point& b) {
        return glm::dot(a.place, forward) > glm::dot(b.place, forward);
    });
    const int count = int(points.size());
    if (!buffer || buffer->Count() < count) {
        buffer = Owned(GpuBuffer::Create(count + count / 2 + 4, sizeof(Point), STORAGE));
        block.Set("MPoints", buffer.Get());
    }
    buffer->Write(points.data(), 0, count);
    DrawProcedural(Topology::Triangles, {.count = CORNERS * count},
                   {Vector3(0), Vector3(EVERYWHERE)}, material, {.block = &block});
}
