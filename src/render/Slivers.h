#pragma once
// Edges are drawn within the triangles beside them, and get lost in flat ones.

#include "core/TriangulatorTess.h"

// Gives a face with this unit normal and these loops triangles that are no flatter than they must
// be, over the same corners and perhaps one point inside.
void AvoidSlivers(FaceTriangulation& face, const Vector3d& normal,
                  std::span<const TriangulatorTess::Loop> loops, bool may_add_point);
