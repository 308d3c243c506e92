#pragma once
// Moves what is selected, by any transform. Whatever hangs on it is stretched.

#include "standalone/C_MoveBase.h"

class C_Move : public C_MoveBase {
public:
    const Matrix4x4d transform;

    explicit C_Move(const Matrix4x4d& transform) : C_MoveBase("C_Move"), transform(transform) {}
    void UpdateGeometry(ContentEdit& cedit); // leaves selected what has moved
};
