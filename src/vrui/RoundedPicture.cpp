/*
 * Paints a rectangle with round corners as a fan of triangles around its middle, and passes each
 * point's place and half the size on to the material through uv.
 */
#include "vrui/RoundedPicture.h"

#include "engine/ui/Painting.h"

using namespace engine;

ENGINE_COMPONENT(RoundedPicture)

void RoundedPicture::Paint(Painting& into)
{
    constexpr int STEPS = 6; // of a quarter turn
    const Color shown = Shown();
    auto rectangle = transform.As<RectTransform>();
    if (shown.a <= 0 || !rectangle)
        return;
    const Rect area = rectangle->Area();
    const Vector2 half(area.width / 2, area.height / 2);
    const Vector2 middle = Vector2(area.x, area.y) + half;
    // The radius can't exceed half the shorter side: at 100 by 40 a radius of 30 becomes 20, and
    // the short sides turn into half circles.
    const float round = std::clamp(radius, 0.0f, std::min(half.x, half.y));

    PaintRun& run = into.Run(material, texture);
    // Indices count from the run's start, so they are offset by the vertices it already holds.
    const auto first = uint32_t(run.vertices.size());
    auto add = [&](Vector2 from_middle) {
        PaintVertex vertex;
        vertex.position = Vector3(middle + from_middle, 0);
        vertex.color = shown;
        vertex.uv = Vector4(from_middle, half);
        run.vertices.push_back(vertex);
    };
    add({0, 0});
    for (int corner = 0; corner < 4; ++corner)
        for (int step = 0; step <= STEPS; ++step) { // clockwise, as it is seen
            const float turn = glm::radians(90 * (float(corner) + float(step) / STEPS));
            const Vector2 side(corner < 2 ? 1 : -1, corner == 0 || corner == 3 ? 1 : -1);
            add(side * (half - round) + Vector2(std::sin(turn), std::cos(turn)) * round);
        }
    const auto end = uint32_t(run.vertices.size());
    // Four corners of 7 points make 28 triangles; the last one returns to first + 1 to close the
    // outline.
    for (uint32_t i = first + 1; i < end; ++i)
        run.indices.insert(run.indices.end(), {first, i, i + 1 == end ? first + 1 : i + 1});
}
