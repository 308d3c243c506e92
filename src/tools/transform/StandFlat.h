#pragma once
// A simulation brings things to rest a hair off: a little askew, turned, and beside the vertical.
// People who let something fall expect it to stand flat below the place where they let go.
//
//     StandFlat(*body.transform, hull->vertices, body.CenterOfMass(), let_go);
//
// Main thread.

#include <span>

#include "engine/scene/SceneObject.h"

struct LetGo { // in the world
    engine::Vector3 centre{0};
    engine::Quaternion rotation{1, 0, 0, 0};
};
// Moves the body by a few millimetres at most, onto the model below it; the corners are in its own
// coordinates. What stands on an edge isn't turned.
void StandFlat(engine::Transform& body, std::span<const engine::Vector3> corners,
               engine::Vector3 centre, const LetGo& let_go);
