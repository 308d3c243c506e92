#pragma once
// Where a picture lies on a face. Any thread, under the geometry's read lock.

#include <optional>

#include "geometry/FaceDefinition.h"
#include "geometry/GroupGeometry.h"

// As the side itself says, else as the front does, else by default. None: the normal isn't finite.
std::shared_ptr<const FaceUV> PicturePosition(const FaceDefinition& face, bool on_front);

// Of front and back, to keep: what shows a picture has one. Then the back has one even if its
// picture comes later, or it would follow the front from now on.
using PicturePositions = std::pair<std::shared_ptr<const FaceUV>, std::shared_ptr<const FaceUV>>;
PicturePositions KeptPositions(const FaceDefinition& face);

// For a picture that nobody has laid on its side: legible, upright and in its own size, from the
// definition's origin on. `outwards`: the normal to which that side looks.
std::shared_ptr<const FaceUV> DefaultPosition(engine::Vector3 outwards);

// The picture's position as it is drawn, from a point of the face's definition to (u, v, q). Sets
// `needs_default_position` when the side has only a default position, which is known once the group
// is open.
std::optional<engine::Matrix4x4> MakeUVQMatrixTex(const FaceDefinition& face, bool on_front,
                                                  const GroupGeometry& ggeom,
                                                  bool& needs_default_position);
