#include "engine/gpu/Shader.h"
#include "engine/scene/Template.h"

using namespace engine;

ENGINE_MATERIAL("Sky/Default", "Sky", [](Material& m) { m.SetKeyword("CLOUDS", true); })
ENGINE_MATERIAL("Sky/Without clouds", "Sky", [](Material&) {})
