/*
 * Measures vertices along the axes of a frame, where the box is a plain minimum and maximum, and
 * turns scaling of that box into matrices. Around() takes the points into the frame with the
 * inverse matrix. The centre and half size that it stores there, like the factors and the fixed
 * point of a scaling, count in the frame, and the frame's matrix brings them back to the model.
 * Scaled() and InModel() use the same scaling matrix, so the box and the geometry move alike.
 */
#include "tools/transform/ScaleBox.h"

#include <limits>

using namespace engine;

namespace {

Vector3d Times(const Vector3d& a, const Vector3d& b)
{
    return {a.x * b.x, a.y * b.y, a.z * b.z};
}

class Extent {
public:
    void Add(const Vector3d& point)
    {
        low = {std::min(low.x, point.x), std::min(low.y, point.y), std::min(low.z, point.z)};
        high = {std::max(high.x, point.x), std::max(high.y, point.y), std::max(high.z, point.z)};
    }
    // Without a point, low stays at plus and high at minus infinity. A single point makes them
    // equal: a box of size zero, but not an empty one.
    bool IsEmpty() const { return low.x > high.x; }
    Vector3d Center() const { return (low + high) / 2; }
    Vector3d HalfSize() const { return (high - low) / 2; }

    // All vertices of a group, and of what lies inside it.
    void Add(const GroupGeometry& top, const Matrix4x4d& to_frame,
             const Geometry::ReadAccess& access)
    {
        struct Placed {
            const GroupGeometry* group;
            Matrix4x4d matrix;
        };
        std::vector<Placed> left{{&top, to_frame * top.GetRotatedGDefMatrix()}};
        while (!left.empty()) {
            const Placed next = left.back();
            left.pop_back();
            // This skips the children too, so it counts on the bounds covering them. An extent
            // without points holds nothing, so the first group is gone through.
            if (Holds(access.ComputeBounds(*next.group->gdef->cdef), next.matrix))
                continue; // a forest costs little more than its outermost trees
            for (const auto& one : next.group->gdef->cdef->FacesEdges())
                one->ForEachVertex(
                    [&](const Vector3d& point) { Add(next.matrix.MultiplyPoint(point)); });
            for (const auto& child : next.group->children)
                left.push_back({child.get(), next.matrix * child->GetRotatedGDefMatrix()});
        }
    }

private:
    // Surely: the bounds are rounded to single precision.
    bool Holds(const Bounds& bounds, const Matrix4x4d& matrix) const
    {
        constexpr double ROUNDED = 1e-6;
        const Vector3d middle(bounds.center), half(bounds.extents);
        const double slack = ROUNDED * (middle.magnitude() + half.magnitude());
        for (double x : {-1, 1})
            for (double y : {-1, 1})
                for (double z : {-1, 1}) {
                    // The slack grows with the numbers, as rounding does: a middle 100 from the
                    // origin and half a diagonal of 10 give 0.00011 on each side.
                    const Vector3d corner = middle + Times({x, y, z}, half + Vector3d::one * slack);
                    const Vector3d placed = matrix.MultiplyPoint(corner);
                    if (!(placed.x >= low.x && placed.y >= low.y && placed.z >= low.z &&
                          placed.x <= high.x && placed.y <= high.y && placed.z <= high.z))
                        return false;
                }
        return true;
    }

    static constexpr double FAR = std::numeric_limits<double>::infinity();
    Vector3d low{FAR, FAR, FAR}, high{-FAR, -FAR, -FAR};
};

const GroupGeometry* GroupOf(const Picks::Select& item)
{
    const auto* group = item.IfGroup();
    return group && item.IsSubgroup(false) ? group->topggeom.get() : nullptr;
}

} // namespace

std::optional<ScaleBox> ScaleBox::Around(const std::vector<Picks::Pick>& items,
                                         const Matrix4x4d& model_axes,
                                         const Geometry::ReadAccess& access)
{
    const GroupGeometry* only = items.size() == 1 ? GroupOf(*items[0]) : nullptr;
    ScaleBox box;
    box.frame = Matrix4x4d::Orthogonalized(only ? only->matrix() : model_axes, 1e-10);
    box.inverse = Matrix4x4d::Inverse(box.frame);
    Extent extent;
    for (const auto& item : items)
        if (const GroupGeometry* group = GroupOf(*item))
            extent.Add(*group, box.inverse, access);
        else
            for (const Vector3d& point : item->EnumVertices())
                extent.Add(box.inverse.MultiplyPoint(point));
    if (extent.IsEmpty())
        return std::nullopt;
    box.center = extent.Center();
    box.half_size = extent.HalfSize();
    return box;
}

Vector3d ScaleBox::InFrame(const Handle& handle) const
{
    return center + Times(handle, half_size);
}

NotAlignedBounds ScaleBox::Bounds() const
{
    auto half_axis = [&](int axis) { return Vector3(Axis(axis) * half_size[axis]); };
    return {Vector3(ToModel(center)), half_axis(0), half_axis(1), half_axis(2)};
}

double ScaleBox::HalfDiagonal() const
{
    return frame.MultiplyVector(half_size).magnitude();
}

static Matrix4x4d Matrix(const ScaleBox::Scaling& scaling) // of the frame
{
    // The fixed point stays: with fixed 3 and factor 2 the translation is 3 * (1 - 2) = -3, so 3
    // stays at 3 and 7 goes to 11.
    return Matrix4x4d::GetTranslationScalingMatrix(
        Times(scaling.fixed, Vector3d::one - scaling.factors), scaling.factors);
}

ScaleBox ScaleBox::Scaled(const Scaling& scaling) const
{
    ScaleBox scaled = *this;
    scaled.center = Matrix(scaling).MultiplyPoint(center);
    // Mirroring makes it negative, so a handle keeps its corner: centre 5, half size 2, fixed 3
    // and factor -1 give centre 1 and half size -2, and handle 1 goes from 7 to -1.
    scaled.half_size = Times(half_size, scaling.factors);
    return scaled;
}

Matrix4x4d ScaleBox::InModel(const Scaling& scaling) const
{
    return frame * Matrix(scaling) * inverse;
}

std::vector<ScaleBox::Handle> ScaleBox::Handles(bool with_center)
{
    std::vector<Handle> handles;
    for (double z : {-1, 0, 1})
        for (double y : {-1, 0, 1})
            for (double x : {-1, 0, 1})
                if (with_center || x != 0 || y != 0 || z != 0)
                    handles.emplace_back(x, y, z);
    return handles;
}

std::optional<ScaleBox::Handle> ScaleBox::HandleNear(const Vector3d& point,
                                                     const Reach& reach) const
{
    std::optional<Handle> found;
    for (const Handle& one : Handles(reach.with_center)) {
        // Negating runs through the same list from its end. This decides between handles that
        // coincide: with half size 0 along x, the last match is 1 forwards but -1 backwards.
        const Handle handle = reach.backwards ? -one : one;
        if (Vector3d::Distance(point, InModel(handle)) < reach.distance)
            found = handle;
    }
    return found;
}
