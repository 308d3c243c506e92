#pragma once
// Where the content of a definition stands: in its own frame, or, while it is open natively, in the
// model's coordinates.

#include "core/Matrix4x4d.h"

struct NativeFrame {
    // From the definition's own coordinates to those of its content now, and back.
    Matrix4x4d transform = Matrix4x4d::identity, inverse = Matrix4x4d::identity;

    bool IsOwn() const { return transform == Matrix4x4d::identity; }
    // The same matrix leads to the same frame, to the bit.
    bool operator==(const NativeFrame& other) const { return transform == other.transform; }
    Matrix4x4d To(const NativeFrame& other) const
    {
        return IsOwn() ? other.transform : other.IsOwn() ? inverse : other.transform * inverse;
    }
};
