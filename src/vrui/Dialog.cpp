#include "vrui/Dialog.h"

#include "engine/NotBuilt.h"

using namespace engine;

void Dialog::ScheduleRendering()
{
    throw NotBuilt("Dialog::ScheduleRendering");
}
