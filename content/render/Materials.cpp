#include "render/Materials.h"

using namespace engine;

ENGINE_ASSET("Materials", [](Materials& m) { m.pbrBuilderShader = Resource<Shader>("PbrBuilder"); })
