/*
 * Works out what each kind of renderer draws: a mesh, its place in the world and its bounds there.
 * Renderers enter a common list when made and leave it when destroyed, and ShapeFor is asked for
 * the shape, with a null camera when only bounds are wanted. Skinned meshes and lines are reshaped
 * on the CPU into meshes of their own, which are kept and changed only when their bones, ends,
 * colours or view do.
 */
#include <unordered_map>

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

namespace {

// The mesh of a skinned renderer as its bones stand now.
struct Posed {
    Owned<Mesh> mesh;
    Ref<Mesh> source;
    std::vector<Matrix4x4> turns; // by bone: from where its vertices rest to where they are
};
std::unordered_map<const Renderer*, Posed>& AllPosed() // main thread
{
    static auto* all = new std::unordered_map<const Renderer*, Posed>; // outlives the last renderer
    return *all;
}

} // namespace

Renderer::Renderer()
{
    AllRenderers().Add(this);
}

// The posed mesh is kept by address, so it has to go too: a later renderer at the same address
// would find it otherwise.
Renderer::~Renderer()
{
    AllRenderers().Remove(this);
    AllPosed().erase(this);
}

// Keeps a copy of the block, one for each slot. An empty block takes the slot's entry away.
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

// The box around a turned box. With absolute values in the matrix, each extent adds its full share
// to every axis: half sizes 1, 2, 3 after a quarter turn about z become 2, 1, 3.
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

namespace {

// Bones and bind poses stay behind, since Pose reads them from the source. The copy begins in the
// resting pose.
Owned<Mesh> CopyToPose(const Mesh& source)
{
    auto copy = Owned(Mesh::Create(source.name));
    copy->vertices = source.vertices;
    copy->normals = source.normals;
    copy->colors = source.colors;
    copy->uv = source.uv;
    copy->sub_meshes = source.sub_meshes;
    copy->Changed();
    return copy;
}

// Moves each vertex by the weighted sum of its bones' matrices, such as 0.75 of one and 0.25 of
// another. It starts from the source each time, so errors don't add up. Both meshes need equally
// many vertices, and the source a set of weights for each.
void Pose(const Mesh& source, const std::vector<Matrix4x4>& turns, Mesh& posed)
{
    for (size_t i = 0; i < posed.vertices.size(); ++i) {
        const BoneWeights& held = source.bones[i];
        Matrix4x4 turn(0);
        // An unused place with weight 0 is passed over, so its bone number needn't be a valid one.
        for (int k = 0; k < 4; ++k)
            if (held.weights[k] != 0)
                turn += turns.at(size_t(held.bones[size_t(k)])) * held.weights[k];
        posed.vertices[i] = Vector3(turn * Vector4(source.vertices[i], 1));
        if (i < posed.normals.size())
            posed.normals[i] = Normalized(glm::mat3(turn) * source.normals[i]);
    }
    posed.ComputeBounds();
    posed.VerticesChanged();
}

} // namespace

Renderer::Shape SkinnedRenderer::ShapeFor(const Camera*) const
{
    if (!mesh || mesh->bones.size() != mesh->vertices.size() ||
        mesh->bind_poses.size() != bones.size() ||
        !std::all_of(bones.begin(), bones.end(), [](const auto& bone) { return bool(bone); }))
        return {}; // it isn't whole yet
    std::vector<Matrix4x4> turns;
    // From the resting mesh to the bone, on to the world and back into this object's space. The
    // result is local, and the object's own matrix is applied when drawing.
    for (size_t i = 0; i < bones.size(); ++i)
        turns.push_back(transform->WorldToLocal() * bones[i]->LocalToWorld() * mesh->bind_poses[i]);
    Posed& posed = AllPosed()[this];
    // A new entry has no source, so the first test already holds and its missing mesh isn't
    // touched. The turns are emptied to have the fresh copy posed below.
    if (posed.source != mesh || posed.mesh->vertices.size() != mesh->vertices.size())
        posed = {CopyToPose(*mesh), mesh, {}};
    if (posed.turns != turns) {
        Pose(*mesh, turns, *posed.mesh.Get());
        posed.turns = std::move(turns);
    }
    const Matrix4x4& place = transform->LocalToWorld();
    return {posed.mesh.Get(), place, Transformed(posed.mesh->bounds, place)};
}

// Builds a flat strip that faces the camera, with corners in world space, hence the identity
// matrix. Without a camera only the bounds are up to date; the strip may be null or that of an
// earlier view.
Renderer::Shape LineRenderer::ShapeFor(const Camera* camera) const
{
    Bounds bounds = Bounds::FromMinMax(glm::min(start, end), glm::max(start, end));
    // Half the greater width on every side, as the strip may turn any way: widths 0.2 and 0.4 add
    // 0.2.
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
    // Square to both the line and the view. In perspective the view differs at each end; in an
    // orthographic camera it is the same everywhere.
    auto across = [&](Vector3 at) {
        const Vector3 view = camera->orthographic ? forward : at - eye;
        return Normalized(glm::cross(view, end - start));
    };
    const Vector3 at_start = across(start) * start_width * 0.5f,
                  at_end = across(end) * end_width * 0.5f;
    const std::vector<Vector3> corners{start - at_start, start + at_start, end + at_end,
                                       end - at_end};
    const auto first = ColorBytes(start_color), last = ColorBytes(end_color);
    // Corners 0 and 1 share the first colour, 2 and 3 the last, so two comparisons cover all four.
    // A line and camera at rest cause no upload.
    if (strip->vertices != corners || strip->colors[0] != first || strip->colors[2] != last) {
        strip->vertices = corners;
        strip->colors = {first, first, last, last};
        strip->bounds = bounds;
        strip->VerticesChanged();
    }
    return {strip.Get(), Matrix4x4(1), bounds};
}

} // namespace engine
