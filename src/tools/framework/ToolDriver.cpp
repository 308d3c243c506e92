#include "tools/framework/ToolDriver.h"

#include "core/Offered.h"
#include "core/RunState.h"
#include "link/NetworkConn.h"
#include "link/StatEvent.h"
#include "model/Model.h"
#include "tools/framework/ISnapping.h"
#include "tools/framework/LocalTool.h"
#include "tools/framework/PopupDialogTool.h"
#include "tools/framework/TextOnController.h"
#include "tools/framework/ToolPopupMenu.h"
#include "tools/framework/ToolSelectionUI.h"
#include "vrui/IModelSight.h"
#include "vrui/Pelmora.h"
#include "vrui/PopupDialogCanvas.h"
#include "vrui/SettingsDialog.h"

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
    bool other_ctrl_can_teleport = false; // in this frame, like the next two
    bool show_other_hand = false;         // where it would snap
    Color selection_color{0, 0, 0, 0};
    std::vector<Ref<SceneObject>> hidden_before_menu; // while it is open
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

PerUseBase::PerUseBase(ToolBase& tool)
{
    tool.found.push_back(this);
}

// Lets go of what a use has found when the scope ends, also by a failure.
struct ToolDriver::EndOfUse {
    Ref<ToolBase> tool;
    bool goes_on = false;
    ~EndOfUse()
    {
        if (tool && !goes_on)
            for (PerUseBase* one : tool->found)
                one->LetGo();
    }
};

// ── Life ──

bool ToolBase::HandleHover(Controller&)
{
    throw std::logic_error("a tool in the toolbox needs a hover");
}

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
void ToolDriver::InitializeAfterLoading()
{
    for (auto& tool : ToolBase::FindAllTools())
        Guarded([&] { tool->InitializeTool(); });
}

void ToolDriver::ActivateOverlays()
{
    use->clicking_status = IDLE;
    use->pressing_status = ~0u;
    WithSnapping([](ISnapping& snapping) {
        snapping.ClearInputPoints();
        snapping.ResetLock();
    });
    ToolBase::SetOverlays(std::make_unique<OverlayList>("Editing"));
    Toolbox().SetUpdateEvent(UpdateEventNum::TOOL, ControllersUpdate, true);
}
void ToolDriver::DeactivateOverlays()
{
    Toolbox().SetUpdateEvent(UpdateEventNum::TOOL, {});
    ToolBase::SetOverlays(nullptr);
    WithSnapping([](ISnapping& snapping) { snapping.ForgetHaptics(); });
    ToolPopupMenu::ClearHoverSelections(); // picks hold on to the model
    SwipeDetection::DeactivateOverlays();
}

Model& ToolBase::model()
{
    return *SceneLoader::Get<Model>();
}

Color& ToolBase::overlay_selection_color()
{
    return use->selection_color;
}

void ToolBase::SerializeOverlays(ISerialization& ser)
{
    if (OverlayList* overlays = GetOverlays())
        overlays->SerializeOverlays(ser);
    if (use->follow_tb)
        use->follow_tb->SerializeExtraOverlays(ser);
}

// ── One frame ──

void ToolDriver::ControllersUpdate(const Controllers& controllers)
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

    if (auto parent = ToolBase::GetOverlays()->GetParent(); !parent->ActiveSelf())
        parent->SetActive(true);
    ToolBase::BeginDrawing();
    RestSticks();
    ToolPopupMenu::ClearHoverSelections();
    for (auto& controller : controllers)
        ToolBase::CustomHint(*controller, {.others = true});
    s.selection_color =
        Toolbox().show_selection ? SelectionAssets::SELECTION_COLOR : Color{0, 0, 0, 0};
    WithSnapping([](ISnapping& snapping) { snapping.BeginFrame(); });

    if (s.clicking_status == IDLE) {
        ShowWhatIsDone();
        Hover(controllers);
    }
    if (s.clicking_status != IDLE)
        Use(controllers);
    WithSnapping([](ISnapping& snapping) { snapping.EndFrame(); });
    OtherCtrlTeleportAction(controllers);

    ToolBase::EndDrawing();
    for (auto& controller : controllers)
        SendCustomHint(*controller);
    if (s.clicking_status == IDLE)
        s.follow_tb = nullptr;
    WithSnapping([&s](ISnapping& snapping) {
        snapping.UpdateSelectionDisplay(s.selection_color, ToolBase::CurrentlyUsingSomeTool());
    });
    for (auto& controller : controllers)
        if (ToolBase::PressDown(*controller)) {
            s.next_doubleclick_time = Timed::time() + DOUBLE_CLICK_DELAY;
            s.doubleclick_origin = controller->position();
            s.doubleclick_ctrl = controller;
        }
}

void ToolDriver::Hover(const Controllers& controllers)
{
    for (auto& controller : controllers) {
        auto tool = ToolBase::GetToolBaseForController(*controller);
        if (!tool)
            continue;
        if (!tool->WorksWithConnection()) {
            HandleHoverNotConnected(*controller);
            continue;
        }
        WithSnapping([&](ISnapping& snapping) { snapping.BeginHover(*controller); });
        if (tool->HandleHover(*controller)) {
            ToolBase::StartUsingTool(*tool, *controller, false);
            return;
        }
    }
    WithSnapping([](ISnapping& snapping) { snapping.EndHovers(); });
}

void ToolDriver::Use(const Controllers& controllers)
{
    State& s = *use;
    if (!s.follow_ctrl) {
        Toolbox().ToolCancel();
        return;
    }
    Ref<ToolBase> tool = s.follow_tb;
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
    const Ref<Controller> other = ToolBase::OtherController(s.follow_ctrl, controllers);

    if (s.clicking_status == IDLE) {
        LeaveClickMode();
        if (!tool)
            return;
        if (!there || !tool->WorksWithConnection()) {
            tool->Cancel();
            return;
        }
        Accept(*tool, other);
        tool = s.follow_tb; // it may have handed the press to another tool
    }
    if (s.clicking_status != IDLE && tool) {
        if (tool->WorksWithConnection())
            Drag(*tool, other);
        else
            HandleHoverNotConnected(*s.follow_ctrl);
    }
}

void ToolDriver::Accept(ToolBase& used, Ref<Controller> other)
{
    State& s = *use;
    const Ref<ToolBase> tool(&used);
    EndOfUse end{tool};
    const std::string name = tool->GetStatToolName();
    tool->HandleAccept();
    end.goes_on = tool && tool->ContinueDragAfterAccept(*s.follow_ctrl, other);
    if (end.goes_on)
        InitiateTracking(*tool, *s.follow_ctrl);
    else
        s.clicking_stat_event.Fire(name);
}

void ToolDriver::Drag(ToolBase& tool, Ref<Controller> other)
{
    State& s = *use;
    auto teleports = Offered<IOtherHandTeleports>();
    auto show_ring = [&](float alpha) {
        ToolBase::OverlayPointer(ToolBase::GetPos(*other), ToolBase::GetRot(*other),
                                 teleports->GetBlinkingTeleportRing(alpha));
    };
    if (!s.other_ctrl_is_teleporting)
        s.other_ctrl_can_teleport =
            teleports && other && s.clicking_status == BETWEEN_CLICKS && teleports->CanTeleport();
    else if (other)
        show_ring(1);
    s.show_other_hand = true;
    tool.HandleDrag(*s.follow_ctrl, s.other_ctrl_is_teleporting ? Ref<Controller>() : other);
    if (s.other_ctrl_can_teleport)
        show_ring(0.5f);
    else if (s.other_ctrl_is_teleporting)
        s.other_ctrl_can_teleport = true;
    WithSnapping([&s](ISnapping& snapping) { snapping.EndDrag(s.show_other_hand); });
}

void ToolDriver::TrackMovements(const Controllers& controllers, ToolBase* tool)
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
                 (Timed::time() - s.track_start_time > DISTANCE_MOVEMENT_TIME &&
                  !(tool && tool->LongPressIsClick())))
            status = DRAGGING;
        break;
    case DRAGGING:
        if (!held || (any_ends && any([&](const Ref<Controller>& one) {
                          return one.Id() != hand.Id() && ToolBase::PressDown(*one);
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

// ── One use ──

void ToolDriver::InitiateTracking(ToolBase& tool, Controller& controller)
{
    State& s = *use;
    s.follow_ctrl = &controller;
    s.follow_tb = &tool;
    s.track_start_time = Timed::time();
    s.initial_ctrl_position = controller.position();
    s.clicking_status = controller.triggerPressed() ? PRESSED : STARTED_OR_LOCKED;
    s.locked_using_tb = nullptr;
    WithSnapping([](ISnapping& snapping) { snapping.ResetLock(); });
    if (!Ref(&tool).As<PopupDialogTool>()) // the settings let the model show
        PopupDialogsContainer::ReplaceMaterialWithTransparent<SettingsDialog>(true);
}
void ToolBase::StartUsingTool(ToolBase& tool, Controller& controller,
                              bool wait_for_press_and_release)
{
    ToolDriver::InitiateTracking(tool, controller);
    if (wait_for_press_and_release)
        use->clicking_status = WAITING_FOR_PRESS;
    use->clicking_stat_event.Rearm();
}

void ToolBase::Cancel()
{
    const Ref<ToolBase> self(this);
    const std::string name = GetStatToolName();
    ToolDriver::LeaveClickMode();
    use->clicking_status = IDLE;
    const ToolDriver::EndOfUse end{self};
    HandleCancel();
    use->doubleclick_ctrl = nullptr;
    WithSnapping([](ISnapping& snapping) {
        snapping.ForgetCandidates();
        snapping.ResetLock();
    });
    use->clicking_stat_event.Fire(name + " cancelled");
}
void ToolDriver::CancelFollowTool()
{
    if (auto tool = std::exchange(use->follow_tb, {}))
        tool->Cancel();
}
void ToolDriver::LeaveClickMode()
{
    ShowUnlessKept();
    ToolBase::RemoveTextOnControllers();
    CancelOtherCtrlTeleport();
    if (auto open = PopupDialog::temporary_dialog(); open && !open->isMessage)
        PopupDialog::CloseExistingTemporaryDialog(); // a keypad for a use that is over
    PopupDialogsContainer::ReplaceMaterialWithTransparent<SettingsDialog>(false);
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

// ── Presses ──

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

// ── Modal dialogs ──

// As the eyes see them. What only reaches over the rim stays: names of sides tell what the menu's
// lines mean.
static bool IsOver(const RectTransform& menu, const O_TextHint& label)
{
    const auto corners = label.Corners();
    const Vector3 middle = (corners[0] + corners[2]) * 0.5f;
    return WayToPanel(menu, Pelmora::GetHeadTransform()->Position(), middle).has_value();
}

// Pointers stand at the hand, as the menu does. Other lengths than those over it stay legible.
static void HideBeforeMenu()
{
    if (!ToolBase::GetOverlays())
        return;
    const auto own = ToolBase::GetOverlays()->GetParent(); // other people's go on changing
    auto hide = [](const Ref<SceneObject>& object) {
        object->SetActive(false);
        use->hidden_before_menu.push_back(object);
    };
    for (auto& pointer : own->Below<O_Pointer>())
        hide(pointer->object);
    const auto menu = PopupDialog::temporary_dialog()->Canvas()->transform.As<RectTransform>();
    for (auto& label : own->Below<O_TextHint>())
        if (IsOver(*menu, *label))
            hide(label->object);
}

void ToolDriver::SuspendControllersUpdate(bool hide_editing_icons)
{
    if (auto texts = Offered<TextOnController>())
        texts->SetText(TextOnController::ToolOverride, std::nullopt); // hides what the tool says
    Toolbox().SetUpdateEventSuspended(true);
    if (hide_editing_icons && ToolBase::GetOverlays())
        ToolBase::GetOverlays()->GetParent()->SetActive(false);
    else if (!hide_editing_icons)
        HideBeforeMenu();
}
void ToolDriver::RestoreControllersUpdate()
{
    const Ref<ToolSelectionUI> toolbox = SceneLoader::Get<ToolSelectionUI>();
    if (!toolbox) // the program ends, and a dialog was open
        return;
    State& s = *use;
    toolbox->SetUpdateEventSuspended(false);
    if (auto texts = Offered<TextOnController>())
        texts->Deactivate(TextOnController::ToolOverride);
    if (ToolBase::GetOverlays())
        ToolBase::GetOverlays()->GetParent()->SetActive(true);
    for (auto& hidden : std::exchange(s.hidden_before_menu, {}))
        if (hidden)
            hidden->SetActive(true);
    s.pressing_status = ~0u; // a trigger held now is no new press
    // The press that ended in the dialog doesn't end the drag. One on another dialog, which opened
    // this one, has ended: that dialog waits for the next press.
    if ((s.clicking_status == PRESSED || s.clicking_status == DRAGGING) && s.follow_tb &&
        !s.follow_tb.As<PopupDialogTool>() && s.follow_ctrl && !s.follow_ctrl->triggerPressed())
        s.clicking_status = BETWEEN_CLICKS;
}
bool ToolDriver::ControllersUpdateWasSuspended()
{
    return Toolbox().GetUpdateEventSuspended();
}

// ── The other hand ──

void ToolBase::OtherHandStays()
{
    use->other_ctrl_can_teleport = false;
}
void ToolBase::OtherHandIsBusy()
{
    use->other_ctrl_can_teleport = use->show_other_hand = false;
}

void ToolDriver::OtherCtrlTeleportAction(const Controllers& controllers)
{
    State& s = *use;
    const Ref<Controller> other = ToolBase::OtherController(s.follow_ctrl, controllers);
    auto teleports = Offered<IOtherHandTeleports>();
    if (s.other_ctrl_can_teleport && other && teleports) {
        if (!s.other_ctrl_is_teleporting) {
            if (!ToolBase::PressDown(*other))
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
void ToolDriver::CancelOtherCtrlTeleport()
{
    if (std::exchange(use->other_ctrl_is_teleporting, false))
        if (auto teleports = Offered<IOtherHandTeleports>())
            teleports->CancelTeleport();
}

void ToolDriver::HandleHoverNotConnected(Controller& controller)
{
    const NetworkConn& link = *SceneLoader::Get<NetworkConn>();
    ToolBase::OverlayPointer(ToolBase::GetPos(controller), ToolBase::GetRot(controller),
                             SelectionAssets::Current().cantUseToolPrefab);
    ToolBase::CustomHint(controller, link.IsViewingCloudModel() ? "cloud models cannot be edited"
                                     : link.EditsAreDisabled()  ? "edits are turned off"
                                                                : "(not connected)");
    WithSnapping([](ISnapping& snapping) { snapping.ClearSelection(); });
}
