#pragma once
// Where the picture lies on a face, for COLLADA: the desktop's axes, metres.

#include <span>

#include "core/Matrix4x4d.h"
#include "core/Vector2d.h"

namespace dae {

// Of the model's own definition, whose default positions follow the frame in which it is edited.
struct EditFrame {
    Matrix4x4d to = Matrix4x4d::identity, back = Matrix4x4d::identity;
};

// Leads from a point to its texture coordinates. `stored`: the 12 numbers of a model file, or none
// for a side without a position.
Matrix4x4d TextureMatrix(std::span<const double> stored, const Vector3d& normal,
                         const EditFrame& frame);
Vector2d TextureCoordinates(const Matrix4x4d& texture, const Vector3d& point);

} // namespace dae
