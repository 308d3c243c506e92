#include "tools/drawing/Sweep.h"

#include <array>
#include <cmath>

namespace {

constexpr double EPSILON = AffineSubspace::EPSILON;

// Where two opposite sides of the face meet.
std::optional<Vector3d> Crossing(const std::array<Vector3d, 4>& p)
{
    Subspace common = AffineSubspace::UnionOfPoints(p[0], p[1]);
    if (!AffineSubspace::TryIntersect(common, *AffineSubspace::UnionOfPoints(p[2], p[3])) ||
        common->Dimension() != 0)
        return std::nullopt;
    const Vector3d point = common->ProjectPointInside(p[0]);
    if (!point.IsBetweenPoints(p[0], p[1], EPSILON) || !point.IsBetweenPoints(p[2], p[3], EPSILON))
        return std::nullopt;
    return point;
}

} // namespace

double Sweep::Target::Fraction(const Vector3d& p) const
{
    const Vector3d along = follow_edge.v2 - follow_edge.v1;
    return Vector3d::Dot(p - follow_edge.v1, along) / along.sqrMagnitude();
}

std::optional<Vector3d> Sweep::ExtrudeVertex(const Target& path, const Vector3d& v, CapMode cap)
{
    const Vector3d& from = path.follow_edge.v1;
    const Vector3d along = path.follow_edge.v2 - from;
    switch (cap) {
    case CapMode::Parallel:
        return v + (path.limit_point - from);
    case CapMode::Flat: {
        const Vector3d direction = along.normalized();
        const double rise = Vector3d::Dot(path.target_plane.normal, direction);
        if (std::abs(rise) < EPSILON)
            return std::nullopt;
        const double height = path.target_plane.SignedDistanceToPoint(v);
        return std::abs(height) < EPSILON ? v : v - direction * (height / rise);
    }
    case CapMode::Turn: {
        const Vector3d middle = (from + path.limit_point) / 2;
        const double before = Vector3d::Dot(middle - v, along);
        return before > 0 ? v + along * (2 * before / along.sqrMagnitude()) : v;
    }
    }
    return std::nullopt;
}

std::vector<Sweep::ExtrudedEdge>
Sweep::GenerateNewFaces(std::vector<SymEdge> edges, std::span<const Target> path, CapMode cap_mode)
{
    std::vector<ExtrudedEdge> faces;
    for (const Target& piece : path) {
        const bool last = &piece == &path.back();
        const CapMode cap = last && !piece.force_snap_to_target_plane ? cap_mode : CapMode::Flat;
        std::vector<SymEdge> swept;
        for (const auto& [v1, v2] : edges) {
            const auto v3 = ExtrudeVertex(piece, v2, cap), v4 = ExtrudeVertex(piece, v1, cap);
            if (!v3 || !v4)
                continue;
            faces.push_back({v1, v2, *v3, *v4, last});
            swept.push_back({*v4, *v3});
        }
        edges = std::move(swept);
    }
    return faces;
}

bool Sweep::AdjustTargetPlaneForPoint(AffineSpace::Plane& plane, const Vector3d& p)
{
    const double beyond = plane.SignedDistanceToPoint(p);
    if (!(beyond > 0))
        return false;
    plane.distance -= beyond;
    return true;
}

std::vector<std::vector<Vector3d>> Sweep::SimplifiedFaces(const ExtrudedEdge& face)
{
    std::array<Vector3d, 4> p{face.v1, face.v2, face.v3, face.v4};
    std::vector<Vector3d> corners;
    for (size_t i = 0; i < 4; ++i)
        if (p[i] != p[(i + 3) % 4])
            corners.push_back(p[i]);
    if (corners.size() < 4)
        return {corners};
    for (int pair_of_sides = 0; pair_of_sides < 2; ++pair_of_sides) {
        if (const auto x = Crossing(p))
            return {{p[0], *x, p[3]}, {*x, p[1], p[2]}};
        std::rotate(p.begin(), p.begin() + 1, p.end());
    }
    return {corners};
}
