#pragma once
// Whoever paints a face of a component paints it in all places of that component. This finds them,
// and draws one side of a face in all of them as one mesh.
//
// Main thread, under the geometry's read lock.

#include "geometry/FaceDefinition.h"
#include "geometry/Geometry.h"
#include "tools/overlays/PolygonBuilder.h"

struct PaintedPlaces {
    // All places that show the same faces. Those of a plain group differ from each other, unless a
    // component around them is the same.
    static std::vector<std::shared_ptr<GroupGeometry>>
    Of(const std::shared_ptr<GroupGeometry>& group);

    // From the opened group, excluded, to that one: how the desktop finds it.
    static std::vector<int> PathFrom(const GroupGeometry& opened, const GroupGeometry& group);

    // Of a face with that plane, placed so. Its front stays its front in a mirrored place.
    static engine::Vector3 FrontNormal(const AffineSpace::Plane& plane, const Matrix4x4d& place);

    // Without places: the face lies in the opened group, in the model's coordinates.
    static void Draw(PolygonBuilder& into, const FaceDefinition& face, bool front_side,
                     const std::vector<std::shared_ptr<GroupGeometry>>& places = {});
};
