#include "core/EndRun.h"

#include "core/BkgndThread.h"
#include "core/RunState.h"
#include "engine/frame/Steps.h"

static const bool HOOKED = engine::AddHook(engine::Hook::Shutdown, EndRun, -100);

void EndRun()
{
    BkgndThread::EndAll();
    run_state::TakeDownAll();
}
