#include "tools/snapping/SnapTest.h"

ENGINE_SCENE("Scene 1", BuildSnapTestScene)
