/*
 * Sweeps a ring of corner points along a path. The constructor works out a mitre plane at each
 * point, once; SetRadius may then be called again and again, and slides one ring from plane to
 * plane. Rings leaves out the extra sections of a closed path.
 */
#include "tools/drawing/Tube.h"

#include <cmath>
#include <numbers>

namespace {

constexpr double EPSILON = AffineSubspace::EPSILON;

} // namespace

Tube::Tube(const std::vector<Vector3d>& path)
    : closed(path.size() > 3 && Vector3d::Distance(path.front(), path.back()) < EPSILON)
{
    std::vector<Vector3d> points = path;
    // The path A B C A becomes C A B C A B, so both copies of A have neighbours on either side.
    if (closed) { // so that the joint where it closes is mitred, too
        points.insert(points.begin(), path[path.size() - 2]);
        points.push_back(path[1]);
    }
    Vector3d arriving;
    for (size_t i = 0; i < points.size(); ++i) {
        const Vector3d leaving =
            i + 1 < points.size() ? (points[i + 1] - points[i]).normalized() : Vector3d::zero;
        sections.push_back({points[i], arriving,
                            AffineSpace::Plane::FromPointAndNormal(points[i], arriving + leaving)});
        arriving = leaving;
    }
}

bool Tube::SetRadius(double radius, const Vector3d& towards, int sides)
{
    rings.clear();
    const Vector3d along = sections.at(1).edge_direction;
    Vector3d u = Vector3d::ProjectOnPlane(towards, along);
    if (u.magnitude() < EPSILON)
        return false;
    u *= radius / u.magnitude();
    const Vector3d w = Vector3d::Cross(along, u);
    Ring ring;
    for (int i = 0; i < sides; ++i) {
        const double angle = 2 * std::numbers::pi * i / sides;
        ring.push_back(sections[0].center + u * std::cos(angle) + w * std::sin(angle));
    }
    std::vector<Ring> found{ring};
    for (size_t i = 1; i < sections.size(); ++i) {
        const auto& [center, direction, plane] = sections[i];
        const double rise = Vector3d::Dot(plane.normal, direction);
        if (!(std::abs(rise) >= EPSILON)) // nor is it a number where the path turns back
            return false;
        // Moves along the piece, not square to the plane, so the sides stay straight. At a
        // right-angled bend rise is 0.707, and a point 0.5 off the plane moves 0.707.
        for (Vector3d& point : ring)
            point -= direction * (plane.SignedDistanceToPoint(point) / rise);
        found.push_back(ring);
    }
    // Stored at the very end, so a failure halfway leaves no rings.
    rings = std::move(found);
    return true;
}

std::span<const Tube::Ring> Tube::Rings() const
{
    const std::span<const Ring> all = rings;
    return closed && !all.empty() ? all.subspan(1, all.size() - 2) : all;
}
