#include "core/ConsoleScreen.h"

#include "core/QuorvaneVersion.h"
#include "core/RunState.h"
#include "core/SentrySdk.h"
#include "engine/platform/Numbers.h"
#include "engine/platform/Preferences.h"
#include "engine/scene/Template.h"
#include "engine/ui/Controls.h"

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
    SentrySdk::Initialize(Settings::Get("report_endpoint"), NumberText(RB_VERSION_ID), true);
}

void ConsoleScreen::OnGui(ScreenGui& gui)
{
    const std::string message = SentrySdk::LastSentErrorMessage();
    if (message.empty())
        return;
    gui.Text({20, 20, 600, 200}, message);
    if (gui.Button({20, 230, 100, 30}, "Clear"))
        SentrySdk::ClearLastSentErrorMessage();
}
