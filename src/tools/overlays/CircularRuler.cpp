/*
 * Builds, places and snaps the ruler. GetRulerMesh makes a mesh at its first request and keeps it,
 * so objects of one variant share it; OnStart and the prefabs differ only in who asks. A
 * RulerOrientation gives OverlayRuler the rotation and, through its axis, the colour.
 * FindCommonPlaneToAlignTo draws nothing: it moves a pick.
 */
#include "tools/overlays/CircularRuler.h"

#include "core/RunState.h"
#include "tools/overlays/SelectionAssets.h"

using namespace engine;

ENGINE_COMPONENT(CircularRuler)

namespace {

struct Meshes {
    std::array<Owned<Mesh>, 2> ruler_meshes;
};
RunState<Meshes> meshes;

Vector3 OnCircle(int degrees, float radius)
{
    const float angle = glm::radians(float(degrees));
    return {radius * std::cos(angle), radius * std::sin(angle), 0};
}

// Expects the 72 points of the circle as vertices 0 to 71 and its lines in sub-mesh 0. MARK and
// LONG_MARK are factors of the circle's radius, whereas ARC is itself a radius.
void AddScale(Mesh& mesh)
{
    constexpr float MARK = 0.92f, LONG_MARK = 0.8f, ARC = 0.05f;
    auto& lines = mesh.sub_meshes[0].indices;
    auto add = [&](Vector3 point) {
        mesh.vertices.push_back(point);
        return uint32_t(mesh.vertices.size() - 1);
    };
    // Points lie 5 degrees apart, so each third one, at 15 degrees, gets a long mark. That one
    // ends at 0.8 * 0.075 = 0.06, the short ones at 0.069.
    for (uint32_t k = 0; k < 72; ++k)
        lines.insert(lines.end(), {k, add(mesh.vertices[k] * (k % 3 == 0 ? LONG_MARK : MARK))});
    for (int side : {1, -1}) { // two half discs
        uint32_t first = 0, last = 0;
        for (int degrees = 15; degrees <= 165; degrees += 5) {
            const uint32_t next = add(OnCircle(side * degrees, ARC));
            if (degrees == 15)
                first = next;
            else
                lines.insert(lines.end(), {last, next});
            last = next;
        }
        // The chord from 165 back to 15 degrees closes the outline.
        lines.insert(lines.end(), {first, last});
    }
}

} // namespace

Ref<Mesh> CircularRuler::GetRulerMesh(int mesh_variant)
{
    // A variant other than 0 or 1 throws here.
    Owned<Mesh>& kept = meshes->ruler_meshes.at(size_t(mesh_variant));
    if (kept)
        return kept.Get();
    kept = Owned(Mesh::Create("Ruler"));
    Mesh& mesh = *kept.Get();
    auto& circle = mesh.sub_meshes.emplace_back();
    circle.topology = Topology::Lines;
    for (uint32_t k = 0; k < 72; ++k) {
        mesh.vertices.push_back(OnCircle(5 * int(k), DEFAULT_SIZE));
        // The remainder joins point 71 to point 0.
        circle.indices.insert(circle.indices.end(), {k, (k + 1) % 72});
    }
    if (mesh_variant == 0)
        AddScale(mesh);
    mesh.ComputeBounds();
    mesh.Changed();
    return kept.Get();
}

void CircularRuler::OnStart()
{
    object->Get<MeshHolder>()->mesh = GetRulerMesh(meshVariant);
}

void CircularRuler::RulerOrientation::SetOrientation(const Vector3d& new_axis,
                                                     const Vector3d& new_start)
{
    constexpr double TOO_SHORT = 1e-10; // squared
    axis = new_axis.normalized();
    // Takes the first candidate that keeps some length once its part along the axis is removed.
    // With the axis along Y and a zero start, the second candidate is zero as well, and X is
    // taken. X is reached only when the axis is nearly along Y, where it lies in the plane.
    for (const Vector3d& along : {new_start, Vector3d(axis.z, 0, -axis.x), Vector3d(1, 0, 0)}) {
        const Vector3d flat = along - axis * Vector3d::Dot(along, axis);
        start = flat.normalized();
        if (Vector3d::Dot(flat, flat) >= TOO_SHORT)
            return;
    }
}
void CircularRuler::RulerOrientation::SetOrientation(Quaternion rot)
{
    axis = Vector3d(rot * Vector3(0, 0, 1));
    start = Vector3d(rot * Vector3(1, 0, 0));
}
Quaternion CircularRuler::RulerOrientation::GetRot() const
{
    // Z goes to the axis and Y to Upwards(), which leaves X on start: the inverse of
    // SetOrientation(rot).
    return Look(Vector3(axis), Vector3(Upwards()));
}

float CircularRuler::OverlayRuler(const Vector3d& center, const RulerOrientation& orientation,
                                  float real_radius, int mesh_variant,
                                  std::optional<Color> forced_color)
{
    const Color color = forced_color ? *forced_color
                                     : SelectionAssets::COLOR_FOR_ALIGNMENT[size_t(
                                           OverlayDrawing::AlignmentOfEdge(orientation.axis).code)];
    auto ruler = OverlayDrawing::OverlayPointer(
        center, orientation.GetRot(),
        SelectionAssets::Current().rulerPrefabs.at(size_t(mesh_variant)),
        SelectionAssets::GetMaterial(color));
    // Multiplies the scale that the pointer came with. If that is 4, a real radius of 0.15 doubles
    // it to 8, and the result is 8 * 0.075 = 0.6.
    const Vector3 size = ruler->transform->LocalScale() * (real_radius / DEFAULT_SIZE);
    ruler->transform->SetLocalScale(size);
    return size.y * DEFAULT_SIZE;
}

CircularRuler::PlaneRef
CircularRuler::FindCommonPlaneToAlignTo(std::span<const PlaneRef> snap_ruler_to_planes,
                                        IPick& closest, const PlaneRef& previous_plane)
{
    const Vector3d point = closest.GetPoint();
    const Subspace free = closest.GetSubspace();
    // Only planes nearer than this count, and each one accepted lowers the limit for the next; of
    // two at the same distance the earlier one stays.
    double best = SelectionAssets::Current().DistanceVertexMin();
    PlaneRef chosen;
    Vector3d target;
    auto attempt = [&](const PlaneRef& plane) {
        // A fresh copy for each plane, since the intersection narrows it.
        Subspace common = free;
        if (!plane || !AffineSubspace::TryIntersect(common, *plane))
            return;
        const Vector3d nearest = common->ProjectPointInside(point);
        const double distance = Vector3d::Distance(nearest, point);
        if (distance >= best)
            return;
        best = distance;
        chosen = plane;
        target = nearest;
    };
    // Tried first, and if it is within reach the others are not asked, so the snap doesn't jump
    // between planes at similar distances.
    attempt(previous_plane);
    if (!chosen)
        for (const PlaneRef& plane : snap_ruler_to_planes)
            if (plane != previous_plane)
                attempt(plane);
    // The pick moves once, after the choice, so that all planes are measured from the same point.
    if (chosen)
        closest.Adjust(target);
    return chosen;
}
