#pragma once
// The box round things that are scaled, with a handle at each corner, at the middle of each edge
// and face, and at the centre. It stands along the axes of a frame: of the one group that it holds,
// or of the model.
//
// A handle is named by its place, such as (1, 0, -1): -1, 0 or 1 along each axis of the frame.

#include <optional>

#include "core/NotAlignedBounds.h"
#include "tools/snapping/Picks.h"

class ScaleBox {
public:
    using Handle = Vector3d;
    struct Scaling {
        Vector3d factors{1, 1, 1}; // along the frame's axes; negative ones mirror
        Vector3d fixed;            // the point that stays, in the frame
        bool IsNone() const { return factors == Vector3d::one; }
    };

    // The smallest that holds every vertex of these things; none: they have no vertices.
    static std::optional<ScaleBox> Around(const std::vector<Picks::Pick>& items,
                                          const Matrix4x4d& model_axes,
                                          const Geometry::ReadAccess& access);

    Vector3d InFrame(const Handle& handle) const; // where it is
    Vector3d InModel(const Handle& handle) const { return ToModel(InFrame(handle)); }
    Vector3d ToModel(const Vector3d& in_frame) const { return frame.MultiplyPoint(in_frame); }
    Vector3d Axis(int axis) const { return frame.MultiplyVector(Vector3d::FromAxis(axis)); }
    engine::Quaternion Rotation() const { return frame.ExtractRotation(); }
    NotAlignedBounds Bounds() const;
    double HalfDiagonal() const; // metres in the model

    ScaleBox Scaled(const Scaling& scaling) const;
    Matrix4x4d InModel(const Scaling& scaling) const; // the same as a matrix of the model

    // The last one within reach of a point of the model; `backwards` prefers the negative ones.
    struct Reach {
        double distance; // metres in the model
        bool with_center = false, backwards = false;
    };
    std::optional<Handle> HandleNear(const Vector3d& point, const Reach& reach) const;
    static std::vector<Handle> Handles(bool with_center); // along x first, then y

private:
    Matrix4x4d frame, inverse; // axes at right angles, perhaps of other lengths; no translation
    Vector3d center, half_size;
};
