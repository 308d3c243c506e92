#include "tools/transform/FlushFaces.h"

#include <algorithm>

#include "tools/framework/ToolBase.h"
#include "tools/snapping/ClosestFinder.h"
#include "tools/snapping/SnapCodes.h"

using namespace engine;

namespace {

constexpr double FOUND_WITHIN = 0.9832549075639546; // the cosine of 10.5°
constexpr float KEPT_WITHIN = 0.9738769792773336f;  // of 13.125°, so that it doesn't flicker
constexpr float SAME_DIRECTION2 = 1e-10f;

// Exact also for the smallest turns, which glm::rotation leaves out.
Quaternion TurnTo(const Vector3& from, const Vector3& to)
{
    return Quaternion(Quaterniond::FromToRotation(Vector3d(from), Vector3d(to)));
}

} // namespace

Vector3 FlushFaces::CentreOfSide(const NotAlignedBounds& box, const Near& side)
{
    return box.center + float(side.sign) * box.GetAxis(side.axis);
}

std::vector<FlushFaces::Near> FlushFaces::Search(const Geometry::BVHAccess& access,
                                                 const NotAlignedBounds& box, double snap_factor)
{
    std::vector<Near> near;
    for (int axis = 0; axis < 3; ++axis) {
        const Vector3d along = Vector3d(box.GetAxis(axis)).normalized();
        for (int sign : {-1, 1}) {
            Near side{axis, sign, nullptr};
            side.face =
                std::dynamic_pointer_cast<FaceGeometry>(ClosestFinder::SearchClosestGeometry(
                    access, CentreOfSide(box, side), SnapCodes::ONLY_FACE, snap_factor,
                    [&](const FaceGeometry& face) {
                        return std::abs(Vector3d::Dot(face.GetLocalPlane().normal, along)) >
                               FOUND_WITHIN;
                    }));
            if (side.face)
                near.push_back(std::move(side));
        }
    }
    return near;
}

bool FlushFaces::Adjust(Geometry& geometry, const NotAlignedBounds& box, const Vector3d& hand,
                        Matrix4x4& matrix, Ref<Material> outline)
{
    auto access = geometry.TryReadAccess();
    if (!access)
        return false; // it follows the hand for this frame
    const NotAlignedBounds carried(box, matrix);
    dispatcher.Schedule([found = found, geometry = geometry.shared_from_this(), carried,
                         snap_factor = SelectionAssets::Current().correction_model_scale_ctrl] {
        if (auto access = geometry->TryBVHAccess())
            found->Set(Search(*access, carried, snap_factor));
    });
    std::vector<Meeting> all;
    const auto sides = found->Get(); // the search may publish others meanwhile
    for (const Near& side : *sides) {
        const auto& plane = side.face->GetLocalPlane();
        all.push_back(
            {side, plane, plane.AbsoluteDistanceToPoint(Vector3d(CentreOfSide(carried, side)))});
    }
    if (all.empty()) {
        last_met = {};
        return false;
    }
    const std::vector<Meeting> met = Turn(std::move(all), box, hand, matrix);

    const NotAlignedBounds turned(box, matrix);
    Vector3d push;
    for (const Meeting& one : met) {
        const Vector3d centre(CentreOfSide(turned, one));
        push += one.plane.ProjectPointInside(centre) - centre;
    }
    matrix = glm::translate(Matrix4x4(1), Vector3(push)) * matrix;
    const NotAlignedBounds pushed(box, matrix);
    decltype(last_met) now_met;
    for (const Meeting& one : met) {
        Outline(one, pushed, outline);
        now_met[size_t(one.sign > 0 ? one.axis : one.axis + 3)] = one.face;
    }
    return std::exchange(last_met, now_met) != now_met;
}

// The nearest face turns the box as it needs, a second one only about the first one's normal.
std::vector<FlushFaces::Meeting> FlushFaces::Turn(std::vector<Meeting> all,
                                                  const NotAlignedBounds& box, const Vector3d& hand,
                                                  Matrix4x4& matrix)
{
    std::stable_sort(all.begin(), all.end(),
                     [](const Meeting& a, const Meeting& b) { return a.distance < b.distance; });
    const double reach = SelectionAssets::Current().DistanceVertexMin();
    std::vector<Meeting> met;
    std::optional<Vector3> keeps; // a later turn must leave this direction; none: any turn but none
    for (Meeting& one : all) {
        if (std::any_of(met.begin(), met.end(),
                        [&](const Meeting& other) { return other.axis == one.axis; }) ||
            one.distance > reach)
            continue;
        const Vector3 along = glm::normalize(NotAlignedBounds(box, matrix).GetAxis(one.axis));
        const Vector3 normal(one.plane.normal);
        const float cosine = glm::dot(along, normal);
        if (!(std::abs(cosine) >= KEPT_WITHIN))
            continue;
        const Vector3 target = cosine < 0 ? -normal : normal, off = along - target;
        Quaternion turn(1, 0, 0, 0);
        if (met.empty()) {
            turn = TurnTo(along, target);
            keeps = target;
        } else if (glm::dot(off, off) > SAME_DIRECTION2) {
            if (!keeps)
                continue;
            turn = TurnTo(along, target);
            const Vector3 moved = turn * *keeps - *keeps;
            if (glm::dot(moved, moved) > SAME_DIRECTION2)
                continue;
            keeps.reset();
        }
        matrix = glm::translate(Matrix4x4(1), Vector3(hand)) * glm::mat4_cast(turn) *
                 glm::translate(Matrix4x4(1), -Vector3(hand)) * matrix;
        met.push_back(std::move(one));
    }
    return met;
}

void FlushFaces::Outline(const Meeting& met, const NotAlignedBounds& box, Ref<Material> material)
{
    std::vector<Vector3d> covered = met.face->EnumVerticesBoundary();
    for (int axis = 0; axis < 3; ++axis) {
        if (axis == met.axis)
            continue;
        const Vector3d half(box.GetAxis(axis)), centre(box.center), along = half.normalized();
        covered = AffineSpace::Plane::FromPointAndNormal(centre + half, -along)
                      .BoundaryInHalfSpace(covered);
        covered = AffineSpace::Plane::FromPointAndNormal(centre - half, along)
                      .BoundaryInHalfSpace(covered);
    }
    if (covered.size() >= 3)
        ToolBase::OverlayPolygon(covered, met.plane, material);
}
