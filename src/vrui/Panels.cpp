#include "vrui/Panels.h"

using namespace engine;

ENGINE_COMPONENT(RoundedPanel)
ENGINE_COMPONENT(FitToText)

CanvasShape RoundedPanel::Build()
{
    constexpr int STEPS = 6; // of a quarter turn
    if (!shape.Get())
        shape = Owned(Mesh::Create("Rounded panel"));
    Mesh& mesh = *shape.Get();
    mesh.vertices.clear();
    auto rectangle = transform.As<RectTransform>();
    const Rect area = rectangle ? rectangle->Area() : Rect{};
    const float round = std::clamp(radius, 0.0f, std::min(area.width, area.height) / 2);
    const Vector2 middle(area.x + area.width / 2, area.y + area.height / 2);
    const Vector2 reach(area.width / 2 - round, area.height / 2 - round);
    mesh.vertices.emplace_back(middle, 0);
    for (int corner = 0; corner < 4; ++corner)
        for (int step = 0; step <= STEPS; ++step) { // clockwise, as it is seen
            const float turn = glm::radians(90 * (corner + float(step) / STEPS));
            const Vector2 out(std::sin(turn), std::cos(turn));
            const Vector2 side(corner < 2 ? 1 : -1, corner == 0 || corner == 3 ? 1 : -1);
            mesh.vertices.emplace_back(middle + side * reach + out * round, 0);
        }
    SubMesh fan;
    const auto count = uint32_t(mesh.vertices.size());
    for (uint32_t i = 1; i < count; ++i)
        fan.indices.insert(fan.indices.end(), {0, i, i + 1 == count ? 1 : i + 1});
    mesh.sub_meshes = {fan};
    return {shape.Get(), material, {}};
}

void FitToText::SizeAlong(int axis)
{
    auto texts = object->Below<Text>();
    auto rectangle = transform.As<RectTransform>();
    if (texts.empty() || !rectangle)
        return;
    const Vector2 wanted = texts[0]->Preferred({longest_line, 1e6f});
    rectangle->SetSize(axis, wanted[axis] + 2 * margin[axis]);
}
