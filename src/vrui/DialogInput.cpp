#include "vrui/DialogInput.h"

#include "core/RunState.h"
#include "engine/NotBuilt.h"

using namespace engine;

ENGINE_COMPONENT(DialogInputModule)
ENGINE_COMPONENT(PopupDialogInputModule)
ENGINE_COMPONENT(PopupVRInputModule)

namespace {
RunState<std::vector<Ref<DialogInputModule>>> running; // the latest last
}

Ref<DialogInputModule> DialogInputModule::Current()
{
    return running->empty() ? Ref<DialogInputModule>() : running->back();
}
void DialogInputModule::OnEnabled()
{
    running->push_back(Ref(this));
}
void DialogInputModule::OnDisabled()
{
    std::erase(*running, Ref(this));
}

void PopupVRInputModule::OnFrame()
{
    throw NotBuilt("PopupVRInputModule");
}
