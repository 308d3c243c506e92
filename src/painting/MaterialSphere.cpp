#include "painting/MaterialSphere.h"

#include "core/RunState.h"
#include "painting/MaterialBaseContent.h"
#include "painting/MaterialPicture.h"

using namespace engine;

ENGINE_COMPONENT(MaterialFrame)
ENGINE_COMPONENT(MaterialSphere)
ENGINE_COMPONENT(MaterialSkmSquare)

namespace {

constexpr float RADIUS = 50; // canvas units, also half the side of a tile

Owned<Mesh> Enlarged(const Mesh& small)
{
    Owned<Mesh> large(Mesh::Create(small.name));
    large->vertices = small.vertices;
    for (Vector3& vertex : large->vertices)
        vertex *= RADIUS / MAT_SPHERE_RADIUS;
    large->normals = small.normals;
    large->uv = small.uv;
    large->sub_meshes = small.sub_meshes;
    return large;
}

// A square before the canvas, with walls behind it.
Owned<Mesh> MakeTile()
{
    constexpr float R = MAT_SPHERE_RADIUS, DEEP = 0.013f;
    Owned<Mesh> tile(Mesh::Create("Material tile"));
    auto add = [&](const std::array<Vector3, 4>& corners, const std::array<Vector2, 4>& uv) {
        const auto first = uint32_t(tile->vertices.size());
        const Vector3 normal =
            glm::normalize(glm::cross(corners[1] - corners[0], corners[2] - corners[0]));
        for (size_t i = 0; i < 4; ++i) {
            tile->vertices.push_back(corners[i]);
            tile->normals.push_back(normal);
            tile->uv.emplace_back(uv[i], 0, 0);
        }
        auto& indices = tile->sub_meshes[0].indices;
        indices.insert(indices.end(), {first, first + 1, first + 2, first, first + 2, first + 3});
    };
    tile->sub_meshes.resize(1);
    const std::array<Vector3, 4> square{{{-R, -R, 0}, {-R, R, 0}, {R, R, 0}, {R, -R, 0}}};
    add({square[0], square[1], square[2], square[3]}, {{{0, 0}, {0, 1}, {1, 1}, {1, 0}}});
    for (size_t i = 0; i < 4; ++i) {
        const Vector3 a = square[i], b = square[(i + 1) % 4], deep{0, 0, DEEP};
        add({b, a, a + deep, b + deep}, {{{0, 0}, {5, 0}, {5, 1}, {0, 1}}});
    }
    return tile;
}

struct Shapes {
    Owned<Mesh> sphere = Enlarged(*GetMatSphereMesh(false)), tile = Enlarged(*MakeTile().Get());
};
RunState<Shapes> shapes;

} // namespace

Ref<Mesh> MaterialSphere::Shape() const
{
    return shapes->sphere.Get();
}
Ref<Mesh> MaterialSkmSquare::Shape() const
{
    return shapes->tile.Get();
}

CanvasShape MaterialSphere::Build()
{
    return {Shape(), material, materialTexture ? materialTexture : Texture::White()};
}

bool MaterialSphere::Handles(PointerEvent kind) const
{
    using enum PointerEvent;
    return materialIndex >= 0 && (kind == Enter || kind == Exit || kind == Down || kind == Up);
}
void MaterialSphere::On(PointerEvent kind, Pointer&)
{
    switch (kind) {
    case PointerEvent::Enter:
        return Tell(EState::Entered);
    case PointerEvent::Exit:
        return Tell(EState::Left);
    case PointerEvent::Down:
        return Tell(EState::Pressed);
    case PointerEvent::Up:
        return Tell(EState::Clicked);
    default:
        return;
    }
}

void MaterialSphere::Tell(EState state)
{
    if (materialIndex < 0)
        return;
    const auto pages = object->Above<MaterialBaseContent>();
    if (!pages.empty())
        pages.front()->SetState(materialIndex, state);
}
