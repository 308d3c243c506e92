#pragma once
// Where a picture lies on a face.

#include <optional>

#include "geometry/FaceDefinition.h"
#include "geometry/GroupGeometry.h"

// From a point of the face's definition to (u, v, q); none: the side has no mapping, or one that
// isn't finite. Without a mapping of its own, a side takes the front's. Sets
// `needs_default_position` when the mapping has only a default position, which is known once the
// group is open. Any thread, under the geometry's read lock.
std::optional<engine::Matrix4x4> MakeUVQMatrixTex(const FaceDefinition& face, const FaceUV* uv,
                                                  const GroupGeometry& ggeom,
                                                  bool& needs_default_position);

// For a picture that nobody has laid on the face: upright and in its own size, from the
// definition's origin on.
std::optional<engine::Matrix4x4> DefaultUVQMatrixTex(const FaceDefinition& face);
