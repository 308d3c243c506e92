#include "tools/framework/ToolBase.h"

#include "core/Offered.h"
#include "core/RunState.h"
#include "link/NetworkConn.h"
#include "link/StatEvent.h"
#include "model/Model.h"
#include "tools/framework/ISnapping.h"
#include "tools/framework/LocalTool.h"
#include "tools/framework/TextOnController.h"
#include "tools/framework/ToolPopupMenu.h"
#include "tools/framework/ToolSelectionUI.h"
#include "vrui/Pelmora.h"
#include "vrui/PopupDialog.h"

using namespace engine;

ENGINE_COMPONENT(ToolBase)

namespace {

constexpr float DISTANCE_MOVEMENT_MIN = 0.05f; // metres of the hand that turn a press into a drag
constexpr float DISTANCE_MOVEMENT_TIME = 0.7f; // seconds that do the same
constexpr float DISTANCE_DBLCLICK_MIN = 0.02f;
constexpr double DOUBLE_CLICK_DELAY = 0.9;

enum Clicking {
    IDLE = 0,
    PRESSED = 1,           // a click or a drag: not yet decided
    DRAGGING = 2,          // until the trigger is released
    BETWEEN_CLICKS = 3,    // until the next press
    STARTED_OR_LOCKED = 4, // without a press
    WAITING_FOR_PRESS = 5
};

struct State {
    int clicking_status = IDLE;
    unsigned pressing_status = ~0u; // bit i is clear: hand i was there with its trigger up
    unsigned pressing_status_next_frame = ~0u;
    Ref<Controller> follow_ctrl;
    Ref<ToolBase> follow_tb, locked_using_tb;
    StatEvent clicking_stat_event;
    Timed::Time next_doubleclick_time, track_start_time;
    Vector3 doubleclick_origin{0}, initial_ctrl_position{0};
    Ref<Controller> doubleclick_ctrl;
    bool other_ctrl_is_teleporting = false;

    bool other_ctrl_can_teleport = false, other_ctrl_show_cross_pointer = false;
    std::optional<Vector3d> other_ctrl_cross_pointer_pos;
    bool called_laserfinder_raytrace = false;
    int called_custom_hint_and_input_point = 0;
    std::shared_ptr<IPick> called_find_closest;
    std::optional<bool> section_plane_pointer;
};
RunState<State> use;

ToolSelectionUI& Toolbox()
{
    return *SceneLoader::Get<ToolSelectionUI>();
}
unsigned Bit(const Controller& controller)
{
    return 1u << controller.index();
}

template <class F>
void WithSnapping(F call)
{
    if (auto snapping = Offered<ISnapping>())
        call(*snapping);
}

} // namespace

// --- State that snapping shares

Model& ToolBase::model()
{
    return *SceneLoader::Get<Model>();
}
std::shared_ptr<IPick>& ToolBase::called_find_closest()
{
    return use->called_find_closest;
}
int& ToolBase::called_custom_hint_and_input_point()
{
    return use->called_custom_hint_and_input_point;
}
bool& ToolBase::called_laserfinder_raytrace()
{
    return use->called_laserfinder_raytrace;
}
bool& ToolBase::other_ctrl_can_teleport()
{
    return use->other_ctrl_can_teleport;
}
bool& ToolBase::other_ctrl_show_cross_pointer()
{
    return use->other_ctrl_show_cross_pointer;
}
std::optional<Vector3d>& ToolBase::other_ctrl_cross_pointer_pos()
{
    return use->other_ctrl_cross_pointer_pos;
}
std::optional<bool>& ToolBase::default_section_plane_pointer_should_be_shown()
{
    return use->section_plane_pointer;
}

// --- Life

std::string ToolBase::GetStatToolName() const
{
    return TypeOf(*this).name;
}

bool ToolBase::WorksWithConnection() const
{
    return !EditToolMode().needs_connection ||
           SceneLoader::Get<NetworkConn>()->IsConnectedForEdits();
}

std::vector<Ref<ToolBase>> ToolBase::FindAllTools()
{
    return Toolbox().object->Below<ToolBase>(true);
}
void ToolBase::InitializeAfterLoading()
{
    for (auto& tool : FindAllTools())
        Guarded([&] { tool->InitializeTool(); });
}

void ToolBase::ActivateOverlays()
{
    use->clicking_status = IDLE;
    use->pressing_status = ~0u;
    WithSnapping([](ISnapping& snapping) {
        snapping.ClearInputPoints();
        snapping.ResetLock();
    });
    SetOverlays(std::make_unique<OverlayList>("Editing"));
    Toolbox().SetUpdateEvent(UpdateEventNum::TOOL, ControllersUpdate, true);
}
void ToolBase::DeactivateOverlays()
{
    Toolbox().SetUpdateEvent(UpdateEventNum::TOOL, {});
    SetOverlays(nullptr);
    SwipeDetection::DeactivateOverlays();
}

// --- One frame

void ToolBase::ControllersUpdate(const Controllers& controllers)
{
    State& s = *use;
    if (s.doubleclick_ctrl &&
        glm::distance(s.doubleclick_ctrl->position(), s.doubleclick_origin) > DISTANCE_DBLCLICK_MIN)
        s.doubleclick_ctrl = nullptr;
    s.other_ctrl_can_teleport = false;
    s.pressing_status_next_frame = ~0u;
    for (auto& controller : controllers)
        if (!controller->triggerPressed())
            s.pressing_status_next_frame &= ~Bit(*controller);
    // On every way out, or a press that made a tool fail would be new again in each frame.
    struct TakeOver {
        ~TakeOver() { use->pressing_status = use->pressing_status_next_frame; }
    } take_over;

    if (auto parent = GetOverlays()->GetParent(); !parent->ActiveSelf())
        parent->SetActive(true);
    BeginDrawing();
    RestSticks();
    ToolPopupMenu::ClearHoverSelections();
    for (auto& controller : controllers)
        CustomHint(*controller, "", true);
    WithSnapping([](ISnapping& snapping) { snapping.OverlayOpenedGroup(); });
    s.section_plane_pointer.reset();
    s.called_custom_hint_and_input_point = 0;

    if (s.clicking_status == IDLE)
        Hover(controllers);
    if (s.clicking_status != IDLE)
        Use(controllers);
    WithSnapping([](ISnapping& snapping) { snapping.AddOverlayExplicitGuidePoint(); });
    OtherCtrlTeleportAction(controllers);

    EndDrawing();
    for (auto& controller : controllers)
        SendCustomHint(*controller);
    if (s.clicking_status == IDLE)
        s.follow_tb = nullptr;
    WithSnapping([](ISnapping& snapping) {
        snapping.UpdateSelectionDisplay(Toolbox().show_selection ? SelectionAssets::SELECTION_COLOR
                                                                 : Color{0, 0, 0, 0},
                                        CurrentlyUsingSomeTool());
    });
    for (auto& controller : controllers)
        if (PressDown(*controller)) {
            s.next_doubleclick_time = Timed::time() + DOUBLE_CLICK_DELAY;
            s.doubleclick_origin = controller->position();
            s.doubleclick_ctrl = controller;
        }
}

void ToolBase::Hover(const Controllers& controllers)
{
    State& s = *use;
    s.called_laserfinder_raytrace = false;
    Ref<Controller> idle;
    std::shared_ptr<IPick> idle_pick;
    for (auto& controller : controllers) {
        auto tool = GetToolBaseForController(*controller);
        if (!tool)
            continue;
        if (!tool->WorksWithConnection()) {
            HandleHoverNotConnected(*controller);
            continue;
        }
        s.called_find_closest = nullptr;
        const int offered = s.called_custom_hint_and_input_point;
        if (tool->HandleHover(*controller)) {
            StartUsingTool(*tool, *controller, false);
            idle = nullptr;
            break;
        }
        if (offered == s.called_custom_hint_and_input_point) {
            idle = controller;
            idle_pick = s.called_find_closest;
        }
    }
    if (s.called_custom_hint_and_input_point > 0 && idle && !s.called_laserfinder_raytrace)
        WithSnapping(
            [&](ISnapping& snapping) { snapping.AddOtherInputPointsForHover(*idle, idle_pick); });
}

void ToolBase::Use(const Controllers& controllers)
{
    State& s = *use;
    if (!s.follow_ctrl) {
        Toolbox().ToolCancel();
        return;
    }
    const Ref<ToolBase> tool = s.follow_tb;
    if (!tool)
        s.clicking_stat_event.TurnOff();
    const bool there =
        std::find(controllers.begin(), controllers.end(), s.follow_ctrl) != controllers.end();
    if (!there && tool && (s.clicking_status == PRESSED || s.clicking_status == DRAGGING)) {
        tool->Cancel(); // a hand that was lost while it pressed has not let go
        return;
    }
    TrackMovements(controllers, tool ? &*tool : nullptr);
    s.locked_using_tb = nullptr;
    const Ref<Controller> other = OtherController(s.follow_ctrl, controllers);

    if (s.clicking_status == IDLE) {
        LeaveClickMode();
        if (!tool)
            return;
        if (!there || !tool->WorksWithConnection()) {
            tool->Cancel();
            return;
        }
        const std::string name = tool->GetStatToolName();
        tool->HandleAccept();
        if (tool && tool->ContinueDragAfterAccept(*s.follow_ctrl, other))
            InitiateTracking(*tool, *s.follow_ctrl);
        else
            s.clicking_stat_event.Fire(name);
    }
    if (s.clicking_status != IDLE && tool) {
        if (tool->WorksWithConnection())
            Drag(*tool, other);
        else
            HandleHoverNotConnected(*s.follow_ctrl);
    }
}

void ToolBase::Drag(ToolBase& tool, Ref<Controller> other)
{
    State& s = *use;
    auto teleports = Offered<IOtherHandTeleports>();
    auto show_ring = [&](float alpha) {
        OverlayPointer(GetPos(*other), GetRot(*other), teleports->GetBlinkingTeleportRing(alpha));
    };
    if (!s.other_ctrl_is_teleporting)
        s.other_ctrl_can_teleport = teleports && other && s.clicking_status == BETWEEN_CLICKS &&
                                    model().TeleportingAllowed();
    else if (other)
        show_ring(1);
    s.other_ctrl_show_cross_pointer = true;
    s.other_ctrl_cross_pointer_pos.reset();
    tool.HandleDrag(*s.follow_ctrl, s.other_ctrl_is_teleporting ? Ref<Controller>() : other);
    if (s.other_ctrl_can_teleport)
        show_ring(0.5f);
    else if (s.other_ctrl_is_teleporting)
        s.other_ctrl_can_teleport = true;
    if (s.other_ctrl_show_cross_pointer && s.other_ctrl_cross_pointer_pos)
        OverlayPointer(*s.other_ctrl_cross_pointer_pos, {1, 0, 0, 0},
                       SelectionAssets::Current().crossPointerPrefab);
}

void ToolBase::TrackMovements(const Controllers& controllers, ToolBase* tool)
{
    State& s = *use;
    int& status = s.clicking_status;
    if (s.locked_using_tb && tool && s.locked_using_tb.Id() == tool->Id()) {
        status = STARTED_OR_LOCKED;
        return;
    }
    const Controller& hand = *s.follow_ctrl;
    const bool held = hand.triggerPressed(), any_ends = tool && tool->DragClickBothControllers();
    auto any = [&](auto test) { return std::any_of(controllers.begin(), controllers.end(), test); };
    switch (status) {
    case PRESSED:
        if (!held)
            status = !tool || tool->AlwaysStopAfterTriggerRelease() ? IDLE : BETWEEN_CLICKS;
        else if (glm::distance(hand.position(), s.initial_ctrl_position) > DISTANCE_MOVEMENT_MIN ||
                 Timed::time() - s.track_start_time > DISTANCE_MOVEMENT_TIME)
            status = DRAGGING;
        break;
    case DRAGGING:
        if (!held || (any_ends && any([&](const Ref<Controller>& one) {
                          return one.Id() != hand.Id() && PressDown(*one);
                      })))
            status = IDLE;
        break;
    case BETWEEN_CLICKS:
        if (held ||
            (any_ends && any([](const Ref<Controller>& one) { return one->triggerPressed(); })))
            status = IDLE;
        break;
    case STARTED_OR_LOCKED:
        if (!any([](const Ref<Controller>& one) { return one->triggerPressed(); }))
            status = BETWEEN_CLICKS;
        break;
    case WAITING_FOR_PRESS:
        if (held)
            status = DRAGGING;
        break;
    }
}

// --- One use

void ToolBase::InitiateTracking(ToolBase& tool, Controller& controller)
{
    State& s = *use;
    s.follow_ctrl = &controller;
    s.follow_tb = &tool;
    s.track_start_time = Timed::time();
    s.initial_ctrl_position = controller.position();
    s.clicking_status = controller.triggerPressed() ? PRESSED : STARTED_OR_LOCKED;
    s.locked_using_tb = nullptr;
    WithSnapping([](ISnapping& snapping) { snapping.ResetLock(); });
}
void ToolBase::StartUsingTool(ToolBase& tool, Controller& controller,
                              bool wait_for_press_and_release)
{
    InitiateTracking(tool, controller);
    if (wait_for_press_and_release)
        use->clicking_status = WAITING_FOR_PRESS;
    use->clicking_stat_event.Rearm();
}

void ToolBase::Cancel()
{
    const Ref<ToolBase> self(this);
    const std::string name = GetStatToolName();
    LeaveClickMode();
    use->clicking_status = IDLE;
    HandleCancel();
    use->doubleclick_ctrl = nullptr;
    WithSnapping([](ISnapping& snapping) {
        snapping.ForgetCandidates();
        snapping.ResetLock();
    });
    use->clicking_stat_event.Fire(name + " cancelled");
}
void ToolBase::CancelFollowTool()
{
    if (auto tool = std::exchange(use->follow_tb, {}))
        tool->Cancel();
}
void ToolBase::LeaveClickMode()
{
    ShowAllGeometry();
    RemoveTextOnControllers();
    CancelOtherCtrlTeleport();
    PopupDialog::CloseExistingTemporaryDialog(); // a keypad for a use that is over
}

void ToolBase::ContinueLockingUsingTool()
{
    use->locked_using_tb = this;
}
void ToolBase::ContinueButSwitchFollowCtrl(Controller& controller)
{
    use->follow_ctrl = &controller;
}

Ref<ToolBase> ToolBase::GetCurrentlyUsedTool()
{
    return use->clicking_status != IDLE ? use->follow_tb : Ref<ToolBase>();
}
bool ToolBase::CurrentlyUsingThisTool() const
{
    return GetCurrentlyUsedTool().Id() == Id();
}
bool ToolBase::CurrentlyUsingThisToolWith(const Controller& controller) const
{
    return CurrentlyUsingThisTool() && use->follow_ctrl.Id() == controller.Id();
}
Ref<ToolBase> ToolBase::GetToolBaseForController(Controller& controller)
{
    if (auto used = GetCurrentlyUsedTool())
        return used;
    if (!controller.isTrackingWithSomeConfidence())
        return {};
    if (auto local = LocalTool::FromController(controller))
        if (auto tool = local->FetchLocalToolBase(controller))
            return tool;
    return Toolbox().GetToolController(controller).tool;
}
Ref<Controller> ToolBase::OtherController(Ref<Controller> followed, const Controllers& controllers)
{
    for (auto& controller : controllers)
        if (controller != followed)
            return controller;
    return {};
}

// --- Presses

bool ToolBase::PressDown(const Controller& controller)
{
    return controller.triggerPressed() && !(use->pressing_status & Bit(controller));
}
bool ToolBase::PressDownDoubleClick(const Controller& controller)
{
    return use->doubleclick_ctrl.Id() == controller.Id() && controller.triggerPressed() &&
           Timed::time() < use->next_doubleclick_time;
}
void ToolBase::RepeatPressDownNextFrame(const Controller& controller)
{
    if (PressDown(controller))
        use->pressing_status_next_frame &= ~Bit(controller);
}

// --- Modal dialogs

void ToolBase::SuspendControllersUpdate(bool hide_editing_icons)
{
    if (auto texts = Offered<TextOnController>())
        texts->SetText(TextOnController::ToolOverride, std::nullopt); // hides what the tool says
    Toolbox().SetUpdateEventSuspended(true);
    if (hide_editing_icons && GetOverlays())
        GetOverlays()->GetParent()->SetActive(false);
}
void ToolBase::RestoreControllersUpdate()
{
    const Ref<ToolSelectionUI> toolbox = SceneLoader::Get<ToolSelectionUI>();
    if (!toolbox) // the program ends, and a dialog was open
        return;
    State& s = *use;
    toolbox->SetUpdateEventSuspended(false);
    if (auto texts = Offered<TextOnController>())
        texts->Deactivate(TextOnController::ToolOverride);
    if (GetOverlays())
        GetOverlays()->GetParent()->SetActive(true);
    s.pressing_status = ~0u; // a trigger held now is no new press
    // The press that ended in the dialog doesn't end the drag.
    if ((s.clicking_status == PRESSED || s.clicking_status == DRAGGING) && s.follow_tb &&
        s.follow_ctrl && !s.follow_ctrl->triggerPressed())
        s.clicking_status = BETWEEN_CLICKS;
}
bool ToolBase::ControllersUpdateWasSuspended()
{
    return Toolbox().GetUpdateEventSuspended();
}

// --- The other hand

void ToolBase::OtherCtrlTeleportAction(const Controllers& controllers)
{
    State& s = *use;
    const Ref<Controller> other = OtherController(s.follow_ctrl, controllers);
    auto teleports = Offered<IOtherHandTeleports>();
    if (s.other_ctrl_can_teleport && other && teleports) {
        if (!s.other_ctrl_is_teleporting) {
            if (!PressDown(*other))
                return;
            s.other_ctrl_is_teleporting = true;
            teleports->StartTeleport(*other);
        }
        if (!other->triggerPressed()) {
            teleports->AcceptTeleport();
            s.other_ctrl_is_teleporting = false;
            return;
        }
        if (teleports->HandleTeleport(*other))
            return;
    }
    CancelOtherCtrlTeleport();
}
void ToolBase::CancelOtherCtrlTeleport()
{
    if (std::exchange(use->other_ctrl_is_teleporting, false))
        if (auto teleports = Offered<IOtherHandTeleports>())
            teleports->CancelTeleport();
}

void ToolBase::HandleHoverNotConnected(Controller& controller)
{
    const NetworkConn& link = *SceneLoader::Get<NetworkConn>();
    OverlayPointer(GetPos(controller), GetRot(controller),
                   SelectionAssets::Current().cantUseToolPrefab);
    CustomHint(controller, link.IsViewingCloudModel() ? "cloud models cannot be edited"
                           : link.EditsAreDisabled()  ? "edits are turned off"
                                                      : "(not connected)");
    WithSnapping([](ISnapping& snapping) { snapping.ClearSelection(); });
}
