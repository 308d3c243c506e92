#pragma once
// Parts of the hand controller, for those who show it without a hand.

#include "engine/gpu/Mesh.h"

enum class ControllerPart { Body, Trigger, Grip, Stick, Toolbox, Menu };
engine::Ref<engine::Mesh> ControllerPartMesh(ControllerPart part); // of the right one, in its place
