#include "geometry/GroupGeometry.h"

#include "geometry/AbstractGeometry.h"
#include "geometry/FreeLater.h"
#include "geometry/Geometry.h"
#include "geometry/IModelFeed.h"

GroupPath::~GroupPath()
{
    FreeLater(std::move(above));
}

GroupGeometry::GroupGeometry(std::weak_ptr<Geometry> geometry,
                             std::shared_ptr<GroupDefinition> gdef, const Matrix4x4d& matrix,
                             std::shared_ptr<SourceMaterial> material, bool no_casts_shadows,
                             bool no_receives_shadows, bool edges_hidden)
    : gdef(std::move(gdef)), geometry(std::move(geometry)), material(std::move(material))
{
    SetFlag(F_NO_CASTS_SHADOWS, no_casts_shadows);
    SetFlag(F_NO_RECEIVES_SHADOWS, no_receives_shadows);
    SetFlag(F_EDGES_HIDDEN, edges_hidden);
    SetMatrix(matrix);
}

GroupGeometry::~GroupGeometry()
{
    for (auto& child : children)
        FreeLater(std::move(child));
}

const Matrix4x4d& GroupGeometry::inverse_original() const
{
    if (is_identity())
        return Matrix4x4d::identity;
    return _inverse.Get([&] { return Matrix4x4d::Inverse(_matrix); });
}

void GroupGeometry::SetMatrix(const Matrix4x4d& matrix)
{
    _matrix = matrix;
    SetFlag(F_IS_IDENTITY, angle == 0 && matrix == Matrix4x4d::identity);
    _inverse.Forget();
}

void GroupGeometry::UpdateMatrix()
{
    if (auto above = Parent())
        SetMatrix(above->matrix() * GetRotatedGDefMatrix());
}

void GroupGeometry::Th_SetOrientationAngle(float new_angle)
{
    auto above = Parent();
    if (!above)
        return;
    angle = new_angle;
    // The inverse is renewed too: the placement around this group may have turned.
    SetMatrix(above->matrix() * gdef->RotateMatrixBy(new_angle));
}

float GroupGeometry::RoughEstimateOfDistanceSqr(engine::Vector3 origin) const
{
    const auto to_origin = static_cast<engine::Vector3>(_matrix.MultiplyPoint({0, 0, 0})) - origin;
    return glm::dot(to_origin, to_origin);
}

std::shared_ptr<const AbstractGeometryList> GroupGeometry::RenderedGeometries() const
{
    static const auto none = std::make_shared<const AbstractGeometryList>();
    auto geometries = rendered.Get()->geometries;
    return geometries ? geometries : none;
}

void GroupGeometry::Th_UpdateRenderedGeometries(
    std::shared_ptr<const AbstractGeometryList> geometries, IdentityToken version)
{
    has_rendered = geometries != nullptr;
    rendered.Set({std::move(geometries), version});
}

void GroupGeometry::Th_ForgetEdgesProfile()
{
    if (const int registration = std::exchange(rendered_geometries_profile, 0))
        if (auto owner = geometry.lock())
            owner->huge_sketch->Th_UnregisterEdgesProfile(registration);
}

std::vector<std::shared_ptr<GroupGeometry>> GroupGeometry::TakeApart()
{
    has_rendered = false;
    rendered_geometries_profile = 0;
    rendered.Set({});
    return std::exchange(children, {});
}
