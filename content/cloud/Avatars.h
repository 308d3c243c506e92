#pragma once
// The figure of a person, for those who see others and for the preview of oneself.

#include "engine/scene/SceneObject.h"

// Adds all body shapes, of which the first shows. Their origin is between the eyes.
void AddBodyShapes(engine::Ref<engine::Transform> below);
// Headset and head, coloured by "_Color".
engine::Ref<engine::SceneObject> AddHead(engine::Ref<engine::Transform> below);
