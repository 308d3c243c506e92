#pragma once
// What the tools share that move geometry: the materials "Transform/Moved", "Transform/Copied" and
// "Transform/Outlines", the mesh templates "Transform/Moved groups" and "Transform/Copied groups",
// the pointers "Transform/Turn" and "Transform/Scale" for the other hand, and solid arrows.
// Lengths are metres.

#include "engine/scene/Template.h"

namespace arrows {

struct Head {
    float radius = 0.0035f, length = 0.009f;
};
// From one point to another, with a tip there.
void AddStraight(engine::SceneObject& root, const char* material, engine::Vector3 from,
                 engine::Vector3 to, float thickness = 0.0022f, Head head = {});
// Round the centre, in the plane of X and Z, with a tip at both ends. 0° lies towards -Z.
void AddBent(engine::SceneObject& root, const char* material, engine::Vector3 centre, float radius,
             float degrees_each_way);

} // namespace arrows
