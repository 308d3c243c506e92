#pragma once
// What the tree tells about a component beside its type: what a person would see of it.

#include "engine/platform/Json.h"
#include "engine/scene/SceneObject.h"

void WriteFacts(engine::JsonWriter& out, engine::Component& component);
void WriteRectangle(engine::JsonWriter& out,
                    engine::Transform& place); // nothing for plain transforms
