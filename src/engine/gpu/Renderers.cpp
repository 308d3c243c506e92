#include "engine/NotBuilt.h"
#include "engine/gpu/ColorBytes.h"
#include "engine/gpu/Lists.h"
#include "engine/gpu/Store.h"
#include "engine/scene/Template.h"

namespace engine {

ENGINE_COMPONENT(MeshHolder)
ENGINE_COMPONENT(Renderer)
ENGINE_COMPONENT(MeshRenderer)
ENGINE_COMPONENT(SkinnedRenderer)
ENGINE_COMPONENT(LineRenderer)

LiveList<Renderer>& AllRenderers()
{
    static auto* list = new LiveList<Renderer>; // outlives the last renderer
    return *list;
}

Renderer::Renderer()
{
    AllRenderers().Add(this);
}

Renderer::~Renderer()
{
    AllRenderers().Remove(this);
}

void Renderer::SetBlock(const Properties& block, int slot)
{
    auto found = std::find_if(blocks.begin(), blocks.end(),
                              [&](const auto& own) { return own.first == slot; });
    if (block.Empty()) {
        if (found != blocks.end())
            blocks.erase(found);
    } else if (found != blocks.end())
        found->second = block;
    else
        blocks.emplace_back(slot, block);
}

Bounds Renderer::WorldBounds() const
{
    return ShapeFor(nullptr).bounds;
}

Bounds Transformed(const Bounds& bounds, const Matrix4x4& matrix)
{
    const glm::mat3 turn(matrix);
    const glm::mat3 size(glm::abs(turn[0]), glm::abs(turn[1]), glm::abs(turn[2]));
    return {Vector3(matrix * Vector4(bounds.center, 1)), size * bounds.extents};
}

Renderer::Shape MeshRenderer::ShapeFor(const Camera*) const
{
    if (!holder)
        holder = object->Get<MeshHolder>();
    if (!holder || !holder->mesh)
        return {};
    Mesh& mesh = *holder->mesh;
    // Whoever never measured a mesh wants to see it all the same.
    if (mesh.bounds.extents == Vector3(0) && mesh.bounds.center == Vector3(0) &&
        !mesh.vertices.empty())
        mesh.ComputeBounds();
    const Matrix4x4& place = transform->LocalToWorld();
    return {&mesh, place, Transformed(mesh.bounds, place)};
}

Renderer::Shape SkinnedRenderer::ShapeFor(const Camera*) const
{
    throw NotBuilt("SkinnedRenderer");
}

Renderer::Shape LineRenderer::ShapeFor(const Camera* camera) const
{
    Bounds bounds = Bounds::FromMinMax(glm::min(start, end), glm::max(start, end));
    bounds.extents += Vector3(std::max(start_width, end_width) / 2);
    if (!camera)
        return {strip.Get(), Matrix4x4(1), bounds};

    if (!strip) {
        strip = Owned(Mesh::Create("Line"));
        strip->vertices.resize(4);
        strip->colors.resize(4);
        strip->uv = {{0, 0, 0, 0}, {0, 1, 0, 0}, {1, 1, 0, 0}, {1, 0, 0, 0}};
        strip->sub_meshes = {{Topology::Triangles, {0, 1, 2, 0, 2, 3}}};
    }
    const Camera::Viewpoint view = camera->View();
    const Vector3 eye = view.position, forward = view.rotation * Vector3(0, 0, 1);
    auto across = [&](Vector3 at) {
        const Vector3 view = camera->orthographic ? forward : at - eye;
        return Normalized(glm::cross(view, end - start));
    };
    const Vector3 at_start = across(start) * start_width * 0.5f,
                  at_end = across(end) * end_width * 0.5f;
    const std::vector<Vector3> corners{start - at_start, start + at_start, end + at_end,
                                       end - at_end};
    const auto first = ColorBytes(start_color), last = ColorBytes(end_color);
    if (strip->vertices != corners || strip->colors[0] != first || strip->colors[2] != last) {
        strip->vertices = corners;
        strip->colors = {first, first, last, last};
        strip->bounds = bounds;
        strip->VerticesChanged();
    }
    return {strip.Get(), Matrix4x4(1), bounds};
}

} // namespace engine
