#include "core/EndRun.h"

#include "core/BkgndThread.h"
#include "core/RunState.h"

void EndRun()
{
    BkgndThread::EndAll();
    run_state::TakeDownAll();
}
