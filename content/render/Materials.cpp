#include "render/Materials.h"

ENGINE_ASSET("Materials", [](Materials&) {})
