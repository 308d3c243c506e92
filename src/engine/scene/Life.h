#pragma once
// Inside the engine: the functions behind objects and components.

#include "engine/scene/Registry.h"

namespace engine::inner {

struct Life {};

} // namespace engine::inner
