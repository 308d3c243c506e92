#include "standalone/NativeTransformEdit.h"

#include "core/CheckFinite.h"
#include "standalone/EditFailures.h"
#include "wire/QCommand.h"

namespace {

template <class T>
T Finite(const T& value)
{
    if (!CheckFinite::IsFinite(value))
        throw BadInternalState("a number of the edit isn't finite");
    return value;
}

} // namespace

NativeTransformEdit::NativeTransformEdit(const NativeTransform* nat)
{
    if (!nat)
        return;
    transform = nat->transform;
    inverse = nat->inverse;
}

::Vector3d NativeTransformEdit::Point3d(std::span<const double> v1) const
{
    return Finite(transform.MultiplyPoint(QCommand::Vec3d(v1)));
}

::Vector3d NativeTransformEdit::Vector3d(std::span<const double> v1) const
{
    return Finite(transform.MultiplyVector(QCommand::Vec3d(v1)));
}

std::vector<::Vector3d> NativeTransformEdit::Point3dList(std::span<const double> v_list) const
{
    if (v_list.size() % 3 != 0)
        throw engine::BadRecord("a list of points ends within a point");
    std::vector<::Vector3d> points = QCommand::Vec3dList(v_list);
    for (auto& point : points)
        point = Finite(transform.MultiplyPoint(point));
    return points;
}

std::vector<::Vector3d> NativeTransformEdit::FaceCorners(std::span<const double> v_list) const
{
    std::vector<::Vector3d> corners = Point3dList(v_list);
    if (inverse.NegativeDet())
        std::reverse(corners.begin(), corners.end());
    return corners;
}

Matrix4x4d NativeTransformEdit::Matrix(std::span<const double> mat) const
{
    return Finite(transform * QCommand::Matrix(mat));
}

double NativeTransformEdit::ScaleOfVec3d(const ::Vector3d& normal, double signed_distance) const
{
    const double stretch = inverse.MultiplyVector(normal).magnitude() / normal.magnitude();
    const double length = signed_distance * QCommand::SCALE / stretch;
    return Finite(inverse.NegativeDet() ? -length : length);
}
