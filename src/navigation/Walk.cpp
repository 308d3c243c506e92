// Going to a place at the speed of a walk: in jumps, since a smooth way makes people sick.

#include "core/MessageBox.h"
#include "engine/platform/Numbers.h"
#include "navigation/T_Teleport.h"
#include "navigation/Teleporting.h"

using namespace engine;

namespace {

struct WalkState {
    TaskHandle task;
    std::vector<unsigned> buttons_at_start;        // of each controller, pressed all along
    std::optional<T_Teleport::RunParameters> pace; // none: not read yet
    Vector3 position_delay_per_second{0};
    Timed::Time position_delay_end_time = Timed::Time::Zero;
};
RunState<WalkState> walking;

unsigned ButtonsOf(const Controller& ctrl)
{
    return unsigned(ctrl.triggerPressed()) | unsigned(ctrl.gripPressed()) << 1 |
           unsigned(ctrl.touchpadPressed()) << 2 | unsigned(ctrl.menuPressed()) << 3;
}

std::vector<unsigned> Buttons()
{
    std::vector<unsigned> buttons;
    for (auto& ctrl : Controller::GetControllers())
        buttons.push_back(ctrl ? ButtonsOf(*ctrl) : 0);
    return buttons;
}

bool AnyNewButtonPressed()
{
    const auto now = Buttons();
    for (size_t i = 0; i < now.size(); i++)
        if (now[i] & ~(i < walking->buttons_at_start.size() ? walking->buttons_at_start[i] : 0))
            return true;
    return false;
}

Task Walk(T_Teleport::RunParameters pace, Vector3 destination)
{
    co_await NextFrame();
    for (int jumps = 0;; jumps++) {
        // Worked out anew each time: the person's own steps count.
        Vector3 way = TeleportingRegular::ComputeCameraPositionDelta(destination);
        const float length = glm::length(way);
        const bool arrives = !(length > pace.stride);
        std::shared_ptr<TeleportingRegularOrStep> jump;
        if (arrives) {
            auto last = std::make_shared<TeleportingRegular>();
            last->destination_position = destination;
            jump = last;
        } else {
            auto step = std::make_shared<TeleportingStep>();
            way /= std::ceil(length / pace.stride);
            step->model_offset = way;
            jump = step;
        }
        jump->fadeout_time = 0;
        if (jumps > 0) // "go back" leads to where the walk began
            jump->KeepOldStateTeleportingBack();
        jump->Start();

        const Timed::Time next = Timed::time() + 1.0 / pace.frequency;
        walking->position_delay_per_second = way * pace.frequency;
        walking->position_delay_end_time = next;
        if (arrives)
            co_return;
        while (Timed::time() < next) {
            co_await NextFrame();
            if (AnyNewButtonPressed())
                co_return;
        }
    }
}

} // namespace

T_Teleport::RunParameters T_Teleport::GetRunParameters()
{
    auto read = [](const char* key) {
        const double number = ParseNumber(MessageBox::ReadRegistry(key, "")).value_or(0);
        return std::isfinite(number) ? float(number) : 0;
    };
    if (!walking->pace)
        walking->pace = {read("unity_running_stride"), read("unity_running_frequency")};
    return *walking->pace;
}

void T_Teleport::SetRunParameters(RunParameters chosen)
{
    walking->pace = chosen;
    MessageBox::WriteRegistry("unity_running_stride", NumberText(chosen.stride, 2));
    MessageBox::WriteRegistry("unity_running_frequency", NumberText(chosen.frequency, 2));
}

void T_Teleport::StartTeleportingTo(Vector3 global_dest_pt)
{
    const Transform& root = *model().transform;
    const Vector3 destination = root.PointToLocal(global_dest_pt);
    const RunParameters pace = GetRunParameters();
    HandActionStopWalking();
    if (pace.Walks() && std::abs(root.LocalScale().y - 1) <= 1e-5f) {
        walking->buttons_at_start = Buttons();
        walking->task = SceneLoader::StartCustomCoroutine(Walk(pace, destination));
        return;
    }
    auto there = std::make_shared<TeleportingRegular>();
    there->destination_position = destination;
    there->Start();
}

void T_Teleport::HandActionStopWalking()
{
    SceneLoader::StopCustomCoroutine(std::exchange(walking->task, {}));
}

Vector3 T_Teleport::GetPositionDelay()
{
    return walking->position_delay_per_second *
           std::max(walking->position_delay_end_time - Timed::time(), 0.0f);
}
