#pragma once
// When the desktop opens a group, it counts coordinates from that group's own origin. This converts
// between them and the model's coordinates: records of edits leave through it, entities that arrive
// for an opened definition come in through it.

#include <memory>
#include <vector>

#include "core/Matrix4x4d.h"
#include "core/Vector3d.h"

class ComponentDefinition;
class FaceEdgeDefinition;
class GroupGeometry;
class TextDefinition;

class NativeTransform {
public:
    // From the opened definition's coordinates to the model's, and back. Identity at first.
    Matrix4x4d transform = Matrix4x4d::identity;
    Matrix4x4d inverse = Matrix4x4d::identity;
    bool negative_det = false; // `transform` mirrors
    // The placed group through which the definition is open. It owns the definition, which owns
    // this.
    std::weak_ptr<GroupGeometry> owner;

    void Update(const Matrix4x4d& transform, const Matrix4x4d& inverse);

    // Geometry thread: from the definition's coordinates to the model's. They do nothing when the
    // definition isn't open.
    static void Apply(const ComponentDefinition& cdef, FaceEdgeDefinition& fedef);
    static void Apply(const ComponentDefinition& cdef, TextDefinition& tdef);
    static void Apply(const ComponentDefinition& cdef, Matrix4x4d& matrix);
    static void ApplyReversed(const ComponentDefinition& cdef, Matrix4x4d& matrix);

    // What records carry: the desktop's inches and axes, in the opened group's coordinates.
    std::vector<double> Point3a(const Vector3d& point) const;
    std::vector<double> Point3a(const std::vector<Vector3d>& points) const; // one flat list
    std::vector<double> Vector3a(const Vector3d& vector) const;
    std::vector<double> Vector3a(const std::vector<Vector3d>& vectors) const;
    std::vector<double> Matrix16a(const Matrix4x4d& matrix) const;
    // A signed length along a normal; its sign changes when the group is mirrored.
    double ScaleOfVec3a(const Vector3d& normal, double signed_distance) const;
    double Vector3aAlongAxis(const Vector3d& point, int direction) const; // 0 to 2, our axes
};
