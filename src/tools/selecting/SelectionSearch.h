#pragma once
// What a box or a bubble selects of the opened group. Boxes stand along the model's axes, which
// people may have turned: coordinates along these axes end in `_ref`, all others are the model's.

#include "tools/selecting/PickedItems.h"

// The directions of the model's axes, as they were when a drag began. They meet in the model's
// origin, wherever people have put the axes.
class TrAxes {
public:
    TrAxes() = default;
    TrAxes(const Matrix4x4d& axes_transform, const Matrix4x4d& inverse)
        : to_model(axes_transform), to_ref(inverse)
    {
    }
    Vector3d Model2Ref(const Vector3d& p) const { return to_ref.MultiplyVector(p); }
    Vector3d Ref2Model(const Vector3d& r) const { return to_model.MultiplyVector(r); }
    engine::Matrix4x4 Model2Ref_Matrix3x3() const;

private:
    Matrix4x4d to_model = Matrix4x4d::identity, to_ref = Matrix4x4d::identity;
};

struct SelectionBox {
    Vector3d min_ref, max_ref;
    TrAxes axes;

    bool Contains(const Vector3d& p_ref) const;  // with its borders
    bool SameAs(const SelectionBox& other) const // of the same drag
    {
        return min_ref == other.min_ref && max_ref == other.max_ref;
    }
    BBox AroundIt() const;        // in the model
    Vector3d Corner(int k) const; // in the model; a bit for x, y and z: 1, 2, 4
};

// Any thread that holds the access.
struct SelectionSearch {
    // Of the opened group's children, along the axes of a drag. Worked out once, since it takes
    // each of them.
    struct GroupWithBounds {
        std::shared_ptr<GroupGeometry> group;
        engine::Bounds bounds_ref;
    };
    using ChildBounds = std::vector<GroupWithBounds>;
    static ChildBounds BoundsOfChildren(const Geometry::BVHAccess& access, const TrAxes& axes);

    // All that lies inside: edges, faces with all their corners, groups with their whole bounds.
    static PickedItems SelectByWindow(const Geometry::BVHAccess& access, const SelectionBox& box,
                                      const ChildBounds& children);
    // All that has an edge in it or a face through it. Of what lies in groups: the opened group's
    // child.
    static PickedItems SelectByTouch(const Geometry::BVHAccess& access, const SelectionBox& box);
    static PickedItems SelectByBubble(const Geometry::BVHAccess& access, engine::Vector3 center,
                                      float radius);

    // All in one frame; the box's borders count.
    static bool SegmentTouchesBox(const Vector3d& v1, const Vector3d& v2, const Vector3d& min,
                                  const Vector3d& max);
};
