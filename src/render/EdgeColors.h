#pragma once
// What each EdgeColor looks like, for all models of the run. Any thread.

#include <array>

#include "engine/scene/Value.h"
#include "geometry/EdgeColor.h"

void SetEdgeColorByIndex(uint8_t index, engine::Color color);
std::array<engine::Vector4, 256> EdgeColorsArray(); // linear red, green, blue; alpha
