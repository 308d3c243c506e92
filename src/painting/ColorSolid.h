#pragma once
// The mesh of VRColorPicker. Its lists of corners never change, so a drag only moves vertices.

#include "engine/gpu/Mesh.h"

namespace color_solid {

constexpr float CENTRAL_HOLE = 0.3f; // radius, around the greys on the axis

float Radius(float value); // of the solid without its hole, at that height

// The sub-meshes: the inside, the outside below the current brightness, the lid on it, thin lines,
// and the line to the colour that a distant hand gets. Texture coordinates are hue, saturation and
// value.
void FillIndices(engine::Mesh& mesh);
void FillVertices(engine::Mesh& mesh, engine::Vector3 marker, engine::Vector3 line_to);

} // namespace color_solid
