#include "core/EndRun.h"

#include "core/BkgndThread.h"
#include "core/RunState.h"
#include "engine/frame/Steps.h"

using namespace engine;

// What is posted may still open a connection, and what a connection brings may start a thread.
static const bool HOOKED = AddHook(Hook::Threads, BkgndThread::EndAll, -100) &&
                           AddHook(Hook::Threads, BkgndThread::EndAll, 100) &&
                           AddHook(Hook::Shutdown, run_state::TakeDownAll, -100);

void EndRun()
{
    RunHooks(Hook::Threads);
    run_state::TakeDownAll();
}
