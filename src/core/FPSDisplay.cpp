#include "core/FPSDisplay.h"

#include "core/RunState.h"
#include "engine/platform/Numbers.h"
#include "engine/scene/Template.h"

using namespace engine;

ENGINE_COMPONENT(FPSDisplay)

static RunState<std::string> current_fps;

const std::string& FPSDisplay::CurrentFps()
{
    return *current_fps;
}

void FPSDisplay::OnStart()
{
    object->Get<Canvas>()->SetEnabled(false);
}

void FPSDisplay::OnFrame()
{
    const auto now = Timed::unscaledTime();
    if (now >= next_time) {
        *current_fps = ticks > 1 ? NumberText(ticks) : "---";
        text->text = *current_fps + " FPS";
        ticks = 0;
        next_time = Timed::Time::Max(next_time + 1, now);
    }
    ++ticks;
}
