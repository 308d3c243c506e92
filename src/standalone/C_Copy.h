#pragma once
// Copies what is selected: once, or in a row, each copy one step further.

#include "standalone/C_Base.h"

class C_Copy : public C_Base {
public:
    const Matrix4x4d transform; // one step
    int ncopies = 1;

    explicit C_Copy(const Matrix4x4d& transform) : C_Base("C_Copy"), transform(transform) {}
    void UpdateGeometry(ContentEdit& cedit) const; // leaves a single copy selected, of more none

    // The identity, the transform, its square and so on. Each is one product of two before it.
    static std::vector<Matrix4x4d> PowersOfTransform(const Matrix4x4d& tr, int length);

    // ── Single copies; what they are is added to the selection, if there is one ──

    // A face that the transform flattens leaves its sides as edges.
    static void DuplicateFace(ContentEdit& cedit, const Matrix4x4d& transform, const FaceRef& fdef,
                              CSelection* csel1);
    static void DuplicateEdge(ContentEdit& cedit, const Matrix4x4d& transform, const SymEdge& edge,
                              CSelection* csel1);
    static void DuplicateGroup(ContentEdit& cedit, const Matrix4x4d& transform,
                               const GroupRef& gdef, CSelection* csel1);
    // An edge from p1 to p2, in the colour of the other one, and of a curve if that is.
    static void DrawLike(ContentEdit& cedit, const EdgeDefinition& like, const Vector3d& p1,
                         const Vector3d& p2, CSelection* csel1);
};
