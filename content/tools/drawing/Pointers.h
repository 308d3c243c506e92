#pragma once
// What stands at the point of a drawing tool: a black tip on the very point, a short stem, and
// above it a sign of wire that tells the tools apart at arm's length.

#include <vector>

#include "engine/scene/Template.h"
#include "tools/overlays/O_Pointer.h"

namespace pointers {

// Metres, beside and above the sign's middle; the last point of a closed one is the first again.
using Wire = std::vector<engine::Vector2>;
constexpr float REACH = 0.013f; // from a sign's middle to its border

Wire Polygon(int corners, float radius, float first_angle = 0); // degrees
Wire Rectangle(float half_width, float half_height);
Wire Arc(engine::Vector2 middle, float radius, float from, float to); // degrees
Wire Turned(Wire wire, float angle);                                  // degrees

// Lying in the plane across +Z, round the point.
void AddFlat(engine::SceneObject& root, const std::vector<Wire>& wires, const char* material);
// Standing above the point.
void AddSign(engine::SceneObject& root, const std::vector<Wire>& wires, const char* material);

// Turned around Y from an outline of (radius, height).
void AddTurned(engine::SceneObject& parent, const char* name,
               const std::vector<engine::Vector2>& outline, const char* material,
               engine::Vector3 angles);

} // namespace pointers

#define POINTER(path, id, ...)                                                                     \
    ENGINE_TEMPLATE(path, [](engine::SceneObject& root) {                                          \
        root.Add<O_Pointer>()->overlay_id = id;                                                    \
        __VA_ARGS__;                                                                               \
    })
