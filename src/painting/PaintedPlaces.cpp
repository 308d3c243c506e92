#include "painting/PaintedPlaces.h"

#include "tools/overlays/OverlayDrawing.h"

using namespace engine;

namespace {

bool ShowTheSame(const GroupGeometry& one, const GroupGeometry& other)
{
    std::shared_ptr<const GroupGeometry> a = one.shared_from_this(), b = other.shared_from_this();
    for (; a && b; a = a->Parent(), b = b->Parent()) {
        if (a->gdef->cdef != b->gdef->cdef)
            return false;
        if (a->gdef->cdef->is_component_instance)
            return true;
        if (a->gdef != b->gdef)
            return false;
    }
    return false;
}

struct Triangles {
    std::vector<Vector3> corners; // three each
    void Add(Vector3 a, Vector3 b, Vector3 c) { corners.insert(corners.end(), {a, b, c}); }
};

void AddTriangles(PolygonBuilder& into, const std::vector<Vector3>& corners, Vector3 normal)
{
    const Vector3 shift = normal * PolygonBuilder::PolygonThickness();
    for (size_t i = 0; i + 2 < corners.size(); i += 3) {
        const Vector3 &a = corners[i], &b = corners[i + 1], &c = corners[i + 2];
        const bool turned = glm::dot(glm::cross(b - a, c - a), normal) < 0;
        const auto first = uint32_t(into.vertices.size());
        for (const Vector3& corner : {a, turned ? c : b, turned ? b : c}) {
            into.vertices.push_back(corner + shift);
            into.normals.push_back(normal);
        }
        into.triangles.insert(into.triangles.end(), {first, first + 1, first + 2});
    }
}

} // namespace

std::vector<std::shared_ptr<GroupGeometry>>
PaintedPlaces::Of(const std::shared_ptr<GroupGeometry>& group)
{
    std::vector<std::shared_ptr<GroupGeometry>> places{group};
    for (const auto& other : group->gdef->cdef->rendered_groups.All())
        if (other != group && ShowTheSame(*group, *other))
            places.push_back(other);
    return places;
}

std::vector<int> PaintedPlaces::PathFrom(const GroupGeometry& opened, const GroupGeometry& group)
{
    std::vector<int> ids;
    std::shared_ptr<const GroupGeometry> at = group.shared_from_this();
    for (auto around = at->Parent(); around && at.get() != &opened; around = at->Parent()) {
        ids.push_back(at->gdef->group_id);
        at = around;
    }
    std::ranges::reverse(ids);
    return ids;
}

Vector3 PaintedPlaces::FrontNormal(const AffineSpace::Plane& plane, const Matrix4x4d& place)
{
    const glm::mat3 turn = glm::transpose(glm::inverse(glm::mat3(static_cast<Matrix4x4>(place))));
    return Normalized(turn * Vector3(plane.normal));
}

void PaintedPlaces::Draw(PolygonBuilder& into, const FaceDefinition& face, bool front_side,
                         const std::vector<std::shared_ptr<GroupGeometry>>& places)
{
    Triangles triangles;
    OverlayDrawing::OverlayFace(triangles, face);
    const float side = front_side ? 1.0f : -1.0f;
    if (places.empty()) {
        AddTriangles(into, triangles.corners, Normalized(Vector3(face.plane.normal)) * side);
        return;
    }
    std::vector<Vector3> corners(triangles.corners.size());
    for (const auto& place : places) {
        if (place->visibility == GroupGeometry::Visibility::Hidden)
            continue;
        const auto matrix = static_cast<Matrix4x4>(place->matrix());
        std::ranges::transform(triangles.corners, corners.begin(), [&](const Vector3& corner) {
            return Vector3(matrix * Vector4(corner, 1));
        });
        AddTriangles(into, corners, FrontNormal(face.plane, place->matrix()) * side);
    }
}
