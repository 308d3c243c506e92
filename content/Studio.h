#pragma once

#include "engine/scene/SceneObject.h"

// The room in which models stand: free inside to 5 m on each side and 4 m up, with its floor at
// height 0, windows on two sides, and the light that falls into it.
void BuildStudio(engine::Ref<engine::Transform> studio);
