/*
 * Logs a warning at the first press and returns false for every hover, pressed or not.
 */
#include "tools/framework/UnbuiltTool.h"

#include "engine/frame/Log.h"

ENGINE_COMPONENT(UnbuiltTool)

bool UnbuiltTool::HandleHover(Controller& controller)
{
    if (!said && PressDown(controller)) {
        said = true;
        engine::Log::Warning("Not built yet: " + what);
    }
    return false;
}
