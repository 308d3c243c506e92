#include "geometry/EdgeDefinition.h"

#include <array>

#include "geometry/Tolerance.h"

void EdgeDefinition::ForEachVertex(OnVertex callback) const
{
    callback(v1);
    callback(v2);
}

void EdgeDefinition::ForEachEdge(OnEdge callback, bool) const
{
    callback(AsEdge());
}

void EdgeDefinition::ForEachChain(OnChain callback) const
{
    callback(std::array{v1, v2}, false);
}

bool EdgeDefinition::ContainsVertex(const Vector3d& vertex) const
{
    return v1 == vertex || v2 == vertex;
}

bool EdgeDefinition::ContainsVertex(const BBox& bbox) const
{
    return bbox.Contains(static_cast<engine::Vector3>(v1)) ||
           bbox.Contains(static_cast<engine::Vector3>(v2));
}

bool EdgeDefinition::ContainsApproxEdge(const SymEdge& edge) const
{
    return EndsWithin(AsEdge(), edge, POINT_EPSILON2);
}

bool EdgeDefinition::ContainsApproxExtensionOfEdge(const SymEdge& edge) const
{
    return IsPieceOf(edge, AsEdge());
}

void EdgeDefinition::AddBounds(BoundsBuilder& builder) const
{
    builder.Add(static_cast<engine::Vector3>(v1));
    builder.Add(static_cast<engine::Vector3>(v2));
}

void EdgeDefinition::AddBounds(Vector3d& min, Vector3d& max) const
{
    GrowBox(min, max, v1);
    GrowBox(min, max, v2);
}

void EdgeDefinition::TransformFaceEdge(const Matrix4x4d& transform, const Matrix4x4d&, bool)
{
    v1 = transform.MultiplyPoint(v1);
    v2 = transform.MultiplyPoint(v2);
}
