#include "core/MeshMaker.h"

#include <numeric>

#include "core/AffineSubspace.h"

using namespace engine;

namespace {

constexpr double SAME = 0.002375f;        // points this near to a plane, line or point belong to it
constexpr float HALF_THICKNESS = 0.0025f; // metres

// The smallest subspace that holds all the points.
Subspace Span(const std::vector<Vector3>& points)
{
    Subspace span = std::make_shared<SinglePoint>(Vector3d(points.at(0)));
    for (size_t i = points.size(); --i > 0 && span->Dimension() < 3;) {
        const Vector3d point(points[i]);
        if (!(span->AbsoluteDistanceToPoint(point) < SAME))
            span = span->UnionPoint(point);
    }
    return span;
}

} // namespace

Ref<Mesh> MeshMaker::InflatedFromSetOfPoints(std::vector<Vector3> points)
{
    // Each round adds a dimension. Points that are too far out for the thickness to show in single
    // precision would never get there.
    for (int round = 0; round < 3; ++round) {
        const auto span = Span(points);
        if (span->Dimension() == 3)
            break;
        const Vector3 out = HALF_THICKNESS * Vector3(span->GrowRandomlyToPlane().normal);
        std::vector<Vector3> both_sides;
        for (const Vector3& point : points) {
            both_sides.push_back(point + out);
            both_sides.push_back(point - out);
        }
        points = std::move(both_sides);
    }
    for (size_t i = 0; points.size() % 3 != 0; ++i)
        points.push_back(Vector3(points[i]));

    auto mesh = Mesh::Create();
    SubMesh triangles;
    triangles.indices.resize(points.size());
    std::iota(triangles.indices.begin(), triangles.indices.end(), 0);
    mesh->vertices = std::move(points);
    mesh->sub_meshes = {std::move(triangles)};
    mesh->ComputeBounds();
    mesh->Changed();
    return mesh;
}
