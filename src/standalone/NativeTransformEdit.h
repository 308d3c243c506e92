#pragma once
// Takes the numbers of edit records into the edited definition: from the desktop's inches with Z
// up, counted from the opened group's own origin, to metres in the definition's coordinates.
//
// Throws BadInternalState for what isn't finite, and BadRecord for lists that are too short.

#include <optional>
#include <span>
#include <vector>

#include "geometry/NativeTransform.h"

class NativeTransformEdit {
public:
    NativeTransformEdit() = default;                          // nothing is open
    explicit NativeTransformEdit(const NativeTransform* nat); // of the definition; null: none

    ::Vector3d Point3d(std::span<const double> v1) const;
    ::Vector3d Vector3d(std::span<const double> v1) const; // a direction
    std::vector<::Vector3d> Point3dList(std::span<const double> v_list) const;
    // Of a face, round its front also in a mirrored group.
    std::vector<::Vector3d> FaceCorners(std::span<const double> v_list) const;
    Matrix4x4d Matrix(std::span<const double> mat) const; // 16 numbers
    // A distance along a face's normal, in metres. It turns its sign in a mirrored group.
    double ScaleOfVec3d(const ::Vector3d& normal, double signed_distance) const;

private:
    Matrix4x4d transform = Matrix4x4d::identity, inverse = Matrix4x4d::identity;
};
