/*
 * Carries geometry across the boundary between an opened group's coordinates and the model's. The
 * static methods serve incoming content and leave it alone when the definition isn't open; the
 * array and length methods go the other way, through the inverse, for outgoing records. Update
 * must get two matrices that belong together, or what comes in would not go out at the same place.
 */
#include "geometry/NativeTransform.h"

#include "geometry/ComponentDefinition.h"
#include "geometry/TextDefinition.h"
#include "wire/KApplyGeometry.h"

void NativeTransform::Update(const Matrix4x4d& new_transform, const Matrix4x4d& new_inverse)
{
    transform = new_transform;
    inverse = new_inverse;
    negative_det = transform.NegativeDet();
}

void NativeTransform::Apply(const ComponentDefinition& cdef, FaceEdgeDefinition& fedef)
{
    if (auto& native = cdef.native_transform)
        fedef.TransformFaceEdge(native->transform, native->inverse, native->negative_det);
}

void NativeTransform::Apply(const ComponentDefinition& cdef, TextDefinition& tdef)
{
    if (auto& native = cdef.native_transform)
        tdef.TransformText(native->transform);
}

void NativeTransform::Apply(const ComponentDefinition& cdef, Matrix4x4d& matrix)
{
    if (auto& native = cdef.native_transform)
        matrix = native->transform * matrix;
}

void NativeTransform::ApplyReversed(const ComponentDefinition& cdef, Matrix4x4d& matrix)
{
    // The inverse goes on the right because it is the input of the matrix that changes: points
    // arrive in model coordinates and are led back before the matrix applies.
    if (auto& native = cdef.native_transform)
        matrix = matrix * native->inverse;
}

std::vector<double> NativeTransform::Point3a(const Vector3d& point) const
{
    return KApplyGeometry::Vec3a(inverse.MultiplyPoint(point));
}

std::vector<double> NativeTransform::Point3a(const std::vector<Vector3d>& points) const
{
    std::vector<double> flat(points.size() * 3);
    for (size_t i = 0; i < points.size(); i++)
        KApplyGeometry::CopyVec3(inverse.MultiplyPoint(points[i]), flat, i * 3);
    return flat;
}

std::vector<double> NativeTransform::Vector3a(const Vector3d& vector) const
{
    // A direction, so the distance between the two origins has no part in it.
    return KApplyGeometry::Vec3a(inverse.MultiplyVector(vector));
}

std::vector<double> NativeTransform::Vector3a(const std::vector<Vector3d>& vectors) const
{
    std::vector<double> flat(vectors.size() * 3);
    for (size_t i = 0; i < vectors.size(); i++)
        KApplyGeometry::CopyVec3(inverse.MultiplyVector(vectors[i]), flat, i * 3);
    return flat;
}

std::vector<double> NativeTransform::Matrix16a(const Matrix4x4d& matrix) const
{
    return KApplyGeometry::Matrix16a(inverse * matrix);
}

double NativeTransform::ScaleOfVec3a(const Vector3d& normal, double signed_distance) const
{
    // Dividing by the length of the normal lets it have any length but 0. In a group scaled by 2
    // the inverse halves it, so a distance of 10 becomes 5 before the change of units.
    const double stretch = inverse.MultiplyVector(normal).magnitude() / normal.magnitude();
    const double length = KApplyGeometry::Scale(signed_distance * stretch);
    return inverse.NegativeDet() ? -length : length;
}

double NativeTransform::Vector3aAlongAxis(const Vector3d& vector, int direction) const
{
    return KApplyGeometry::Scale(inverse.MultiplyVector(vector)[direction]);
}
