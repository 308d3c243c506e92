/*
 * Builds stroke ribbons whose width, direction and visibility all sit in the texture coordinates,
 * so a line can be hidden without touching its triangles. AddBrokenLine appends vertex pairs and
 * six indices a segment, and HideBrokenLine and GetSkeletonLine depend on exactly that layout.
 * MakeMesh has to follow the adding, since it computes the bounds and announces the change. The
 * segment leaves rebuild their ends from their box and three flags, and the searches measure
 * against both box and line.
 */
#include "tools/overlays/NoteRibbons.h"

#include "core/Offered.h"
#include "render/IModelRoot.h"
#include "render/MaterialCache.h"
#include "tools/overlays/SelectionAssets.h"

using namespace engine;

// ── Materials and objects ──

static bool IsDeleteColor(Color c)
{
    const Color gray = NoteRibbons::DELETE_COLOR;
    const Vector4 difference(c.r - gray.r, c.g - gray.g, c.b - gray.b, c.a - gray.a);
    // A squared distance, so colours that differ by less than about 0.00001 still count as the
    // same.
    return glm::dot(difference, difference) < 1e-10f;
}

static Ref<Material> BaseMaterial()
{
    return SelectionAssets::Current().looks.noteMaterial;
}

float NoteRibbons::CurrentNoteScale()
{
    // The inverse of the model's scale: at a scale of 0.5 a new stroke is enlarged by 2.
    return 1 / Offered<IModelRoot>()->RootTransform()->LocalScale().y;
}

Ref<Material> NoteRibbons::GetNoteMaterial(Color color)
{
    struct Cache {
        MaterialCache materials{BaseMaterial(), [](Material& copy, Color c) {
                                    copy.Set("_Color", c);
                                    if (IsDeleteColor(c))
                                        copy.Set("_ZShift", -1.0f); // over the strokes
                                }};
    };
    static RunState<Cache> cache;
    return cache->materials.Get(color);
}

bool NoteRibbons::IsNoteMaterial(const Material& material)
{
    const Ref<Material> base = BaseMaterial();
    // Compares shaders rather than materials, so a note material of any colour passes.
    return base && material.shader == base->shader;
}

Ref<SceneObject> NoteRibbons::CreateRendererLine(Ref<Mesh> mesh, Color color, Ref<Transform> parent)
{
    auto line = SceneObject::Create("Strokes", parent);
    line->Add<MeshHolder>()->mesh = mesh;
    auto renderer = line->Add<MeshRenderer>();
    renderer->receive_shadows = false;
    renderer->materials = {GetNoteMaterial(color)};
    return line;
}

// ── Ribbons ──

using Ribbons = NoteRibbons::BrokenLineRenderer;

Ribbons::BrokenLineRenderer(Ref<Mesh> mesh) : mesh(mesh)
{
    mesh->vertices.clear();
    mesh->uv.clear();
    mesh->sub_meshes.assign(1, {});
}

static Vector3 TangentAt(std::span<const Vector3> points, size_t i, float width)
{
    Vector3 tangent = points[std::min(i + 1, points.size() - 1)] - points[i > 0 ? i - 1 : 0];
    float length = glm::length(tangent);
    // Neighbours that coincide give no direction; a fixed one avoids dividing by zero.
    if (length < 1e-6f) {
        tangent = {0, 1, 0};
        length = 1;
    }
    return width > 0 ? tangent * (width / length) : tangent;
}

int Ribbons::AddBrokenLine(std::span<const Vector3> points, float scale_adjustment,
                           int keep_only_segment)
{
    if (points.size() < 2)
        return -1;
    const float width = DEFAULT_SCALE * scale_adjustment;
    const float kind = width > 0 ? 1.0f : -1.0f; // below 0: only the direction counts
    size_t from = 0, to = points.size() - 1;
    // The caller keeps the segment below points.size() - 1. Segment 2 takes points 2 and 3, while
    // TangentAt still sees their neighbours.
    if (keep_only_segment >= 0) {
        from = size_t(keep_only_segment);
        to = from + 1;
    }
    const uint32_t first = uint32_t(VertexCount());
    for (size_t i = from; i <= to; ++i) {
        const Vector3 tangent = TangentAt(points, i, width);
        mesh->vertices.insert(mesh->vertices.end(), 2, points[i]);
        mesh->uv.insert(mesh->uv.end(), {Vector4(-tangent, kind), Vector4(tangent, kind / 2)});
    }
    auto& triangles = mesh->sub_meshes[0].indices;
    // Starts at this line's own first vertex, so nothing joins it to the line before. Three points
    // from vertex 4 give 4, 5, 7, 4, 7, 6 and then 6, 7, 9, 6, 9, 8.
    for (uint32_t a = first; a + 2 < VertexCount(); a += 2)
        triangles.insert(triangles.end(), {a, a + 1, a + 3, a, a + 3, a + 2});
    return int(first);
}

void Ribbons::MakeMesh()
{
    mesh->ComputeBounds();
    mesh->Changed();
}

void Ribbons::HideBrokenLine(size_t point_count, int first_vertex)
{
    if (first_vertex < 0 || mesh->uv.size() < size_t(first_vertex) + 2 * point_count)
        return;
    // Zeroes the fourth component too. It is at least 0.5 in size on a visible vertex, which is
    // how GetSkeletonLine tells the two apart.
    std::fill_n(mesh->uv.begin() + first_vertex, 2 * point_count, Vector4(0));
    mesh->VerticesChanged();
}

Ribbons::Skeleton Ribbons::GetSkeletonLine(const Mesh& mesh)
{
    Skeleton skeleton;
    if (mesh.sub_meshes.empty())
        return skeleton;
    std::unordered_map<uint32_t, uint32_t> places; // of the ribbon's vertices in the skeleton
    auto place = [&](uint32_t vertex) {
        auto [found, is_new] = places.try_emplace(vertex, uint32_t(skeleton.vertices.size()));
        if (is_new)
            skeleton.vertices.push_back(mesh.vertices.at(vertex));
        return found->second;
    };
    auto hidden = [&](uint32_t vertex) {
        return glm::dot(mesh.uv.at(vertex), mesh.uv.at(vertex)) < 1e-10f;
    };
    const auto& triangles = mesh.sub_meshes[0].indices;
    for (size_t quad = 0; quad + 6 <= triangles.size(); quad += 6) {
        // The first index of six is the even vertex at the segment's start, and the pair at its
        // end begins two later.
        const uint32_t start = triangles[quad], end = start + 2;
        if (hidden(start) || hidden(end))
            continue;
        skeleton.indices.push_back(place(start));
        skeleton.indices.push_back(place(end));
    }
    return skeleton;
}

// ── Segments ──

NoteRibbons::BVHNodeSegment::BVHNodeSegment(Vector3 pt1, Vector3 pt2)
    : BVHNodeBase(BBox::Union(pt1, pt2)), pt1_x_max(pt1.x > pt2.x), pt1_y_max(pt1.y > pt2.y),
      pt1_z_max(pt1.z > pt2.z)
{
}

// A flag says that pt1 had the larger coordinate on that axis. From (2, 0, 0) to (1, 5, 0) the box
// runs from (1, 0, 0) to (2, 5, 0), and swapping x alone restores both ends.
NoteRibbons::BVHNodeSegment::Segment NoteRibbons::BVHNodeSegment::GetSegment() const
{
    const BBox box = bbox();
    Vector3 pt1 = box.min, pt2 = box.max;
    if (pt1_x_max)
        std::swap(pt1.x, pt2.x);
    if (pt1_y_max)
        std::swap(pt1.y, pt2.y);
    if (pt1_z_max)
        std::swap(pt1.z, pt2.z);
    return {pt1, pt2};
}

static Vector3 ProjectOnLine(const NoteRibbons::BVHNodeSegment::Segment& line, Vector3 position)
{
    const Vector3 along = line.pt2 - line.pt1;
    const float length2 = glm::dot(along, along);
    if (!(length2 > 0))
        return line.pt1;
    return line.pt1 + along * (glm::dot(position - line.pt1, along) / length2);
}

Vector3 NoteRibbons::BVHNodeSegment::GetClosestPoint(Vector3 position) const
{
    const BBox box = bbox();
    // The segment is a diagonal of its box, so clamping a point of the line that lies beyond an
    // end gives that end.
    return glm::clamp(ProjectOnLine(GetSegment(), position), box.min, box.max);
}

float NoteRibbons::SqrDistance(const BVH::Child& node, Vector3 position)
{
    const float to_box = node.bbox().SqrDistance(position);
    if (!node.IsLeaf())
        return to_box;
    const auto& leaf = node.As<const BVHNodeSegment>();
    const Vector3 to_line = position - ProjectOnLine(leaf.GetSegment(), position);
    // The line is endless and the box is wider than the segment, so the larger distance is taken.
    // It never exceeds the true one.
    return std::max(to_box, glm::dot(to_line, to_line));
}
