#include "content/tools/drawing/Pointers.h"

#include "content/vrui/Solids.h"

using namespace engine;

namespace {

constexpr float THICKNESS = 0.0013f, MIDDLE = 0.036f; // of the wire; of the sign, above the tip
const Vector3 TOWARDS_HAND{-15, 0, 0};
const std::vector<Vector2> TIP{{0, 0}, {0.0022f, 0.007f}, {0.0022f, 0.007f}, {0, 0.007f}};
const std::vector<Vector2> STEM{{0, 0.007f},       {0.0013f, 0.007f}, {0.0013f, 0.007f},
                                {0.0013f, 0.023f}, {0.0013f, 0.023f}, {0, 0.023f}};

Vector2 OnCircle(float radius, float angle)
{
    const float turn = glm::radians(angle);
    return {radius * std::cos(turn), radius * std::sin(turn)};
}

void AddRod(Solids& solids, Vector2 from, Vector2 to)
{
    const Vector2 along = glm::normalize(to - from), beside(-along.y, along.x);
    from -= along * THICKNESS; // so that corners close
    to += along * THICKNESS;
    auto ring = [&](Vector2 at, float radius) {
        std::vector<Vector3> points;
        for (int i = 0; i < 8; ++i) {
            const float turn = glm::radians(45.0f * float(i));
            const Vector2 in_plane = at + beside * (radius * std::cos(turn));
            points.push_back({in_plane, radius * std::sin(turn)});
        }
        return points;
    };
    solids.AddSkin({ring(from, 0), ring(from, THICKNESS), ring(from, THICKNESS),
                    ring(to, THICKNESS), ring(to, THICKNESS), ring(to, 0)});
}

Ref<Transform> AddWires(SceneObject& root, const std::vector<pointers::Wire>& wires,
                        const char* material)
{
    Solids solids;
    for (const pointers::Wire& wire : wires)
        for (size_t i = 1; i < wire.size(); ++i)
            AddRod(solids, wire[i - 1], wire[i]);
    auto sign = SceneObject::Create("Sign", root.transform);
    sign->Add<MeshHolder>()->mesh = solids.Finish("Sign");
    sign->Add<MeshRenderer>()->materials = {Resource<Material>(material)};
    return sign->transform;
}

} // namespace

pointers::Wire pointers::Polygon(int corners, float radius, float first_angle)
{
    Wire wire;
    for (int i = 0; i <= corners; ++i)
        wire.push_back(OnCircle(radius, first_angle + 360 * float(i) / float(corners)));
    return wire;
}

pointers::Wire pointers::Arc(Vector2 middle, float radius, float from, float to)
{
    constexpr int STEPS = 12;
    Wire wire;
    for (int i = 0; i <= STEPS; ++i)
        wire.push_back(middle + OnCircle(radius, from + (to - from) * float(i) / STEPS));
    return wire;
}

pointers::Wire pointers::Rectangle(float x, float y)
{
    return {{-x, -y}, {x, -y}, {x, y}, {-x, y}, {-x, -y}};
}

pointers::Wire pointers::Turned(Wire wire, float angle)
{
    const float c = std::cos(glm::radians(angle)), s = std::sin(glm::radians(angle));
    for (Vector2& point : wire)
        point = {c * point.x - s * point.y, s * point.x + c * point.y};
    return wire;
}

void pointers::AddTurned(SceneObject& parent, const char* name, const std::vector<Vector2>& outline,
                         const char* material, Vector3 angles)
{
    auto part = SceneObject::Create(name, parent.transform);
    Solids solids;
    solids.AddTurned(outline, Placed(Vector3(0), angles), 12);
    part->Add<MeshHolder>()->mesh = solids.Finish(name);
    part->Add<MeshRenderer>()->materials = {Resource<Material>(material)};
}

void pointers::AddFlat(SceneObject& root, const std::vector<Wire>& wires, const char* material)
{
    AddWires(root, wires, material);
}

void pointers::AddSign(SceneObject& root, const std::vector<Wire>& wires, const char* material)
{
    AddTurned(root, "Tip", TIP, "Pointers/Black", TOWARDS_HAND);
    AddTurned(root, "Stem", STEM, material, TOWARDS_HAND);
    const Ref<Transform> sign = AddWires(root, wires, material);
    sign->SetLocalPosition(Euler(TOWARDS_HAND) * Vector3(0, MIDDLE, 0));
    sign->SetLocalRotation(Euler(TOWARDS_HAND));
}
