#include "core/ConsoleScreen.h"

#include "core/RunState.h"
#include "core/SentrySdk.h"
#include "engine/platform/Preferences.h"
#include "engine/scene/Template.h"

using namespace engine;

ENGINE_COMPONENT(ConsoleScreen)

namespace {

struct Initialized {
    bool yes = false;
};
RunState<Initialized> initialized;

} // namespace

void ConsoleScreen::InitializeSentry()
{
    if (std::exchange(initialized->yes, true))
        return;
    SentrySdk::Initialize(Settings::Get("report_endpoint"), "280000", true);
}
