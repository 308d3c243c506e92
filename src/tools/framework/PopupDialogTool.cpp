/*
 * Turns the hover, press, drag and grip of a hand into the mouse-like calls of a dialog's canvas.
 * A Track for each hand holds the dialog that it is over and the one that it carries. A hover
 * marks the track, and LeavingTracker, which runs as an update event, wears that mark off and
 * sends Leave when no new one has come. The event removes itself once no hand needs it, so code
 * that sets either dialog in a track must call ActivateLeavingTracker afterwards.
 */
#include "tools/framework/PopupDialogTool.h"

#include "tools/framework/LocalTool.h"
#include "tools/framework/ToolSelectionUI.h"
#include "vrui/Pelmora.h"

using namespace engine;

ENGINE_COMPONENT(PopupDialogTool)

namespace {

// The order counts: tests elsewhere ask whether a value lies above NOT_OVER.
enum Activity { NOT_OVER = 0, HOVERING = 1, PRESSING = 2 };
struct Track { // of one hand
    int currently_active = NOT_OVER;
    Ref<PopupDialogCanvas> currently_gripping;
    Ref<PopupDialogTool> current_dialog_tool;
    TouchPadScroll touch_pad_scroll;
};
RunState<std::deque<Track>> tracks;

Track& TrackOf(const Controller& ctrl)
{
    return ctrl.GetAdditionalData(*tracks);
}

} // namespace

void AddDialogTool(PopupDialogCanvas& canvas)
{
    canvas.object->Add<PopupDialogTool>()->pdc = Ref(&canvas);
    // A collider that has a LocalTool already keeps it, with its priority. Colliders that are
    // added below the canvas after this call don't get one here.
    for (auto& collider : canvas.object->Below<Collider>(true))
        if (!collider->object->Get<LocalTool>())
            collider->object->Add<LocalTool>();
}

bool PopupDialogTool::HandleHover(Controller& controller)
{
    Track& track = TrackOf(controller);
    if (!track.current_dialog_tool || track.current_dialog_tool != Ref(this)) {
        // A hand that comes straight from another dialog leaves that one first, so its canvas gets
        // Leave before this one gets Enter. StopTracker also empties the track, hence the new
        // values are set after it.
        StopTracker(controller);
        pdc->Enter(controller);
        track.current_dialog_tool = Ref(this);
        track.touch_pad_scroll = {};
        ActivateLeavingTracker();
    }
    track.currently_active = HOVERING;
    pdc->MouseMove(controller, track.touch_pad_scroll.Handle(controller));
    CustomHint(controller, {.all_hints_disabled = true,
                            .create_custom_hint = pdc->GetCurrentHintCreator(controller)});
    if (!PressDown(controller))
        return false;
    // LeavingTracker lowers HOVERING only, so a press outlasts the frames of a drag, in which no
    // hover marks the hand.
    track.currently_active = PRESSING;
    pdc->MouseDown(controller);
    return true;
}

void PopupDialogTool::HandleDrag(Controller& follow, Ref<Controller>)
{
    // HandleAccept and HandleCancel are not told the hand; they take it from here.
    follow_ctrl = Ref(&follow);
    pdc->MouseMove(follow);
    CustomHint(follow, {.all_hints_disabled = true});
}

void PopupDialogTool::HandleAccept()
{
    auto ctrl = std::exchange(follow_ctrl, nullptr);
    if (!ctrl)
        return;
    // From here on the mark wears off again, unless a hover renews it.
    TrackOf(*ctrl).currently_active = HOVERING;
    pdc->MouseUp(*ctrl);
}

void PopupDialogTool::HandleCancel()
{
    // A cancelled press ends with Leave and without MouseUp; the next hover sends Enter anew.
    if (auto ctrl = std::exchange(follow_ctrl, nullptr))
        StopTracker(*ctrl);
}

ETouchpadHighlight PopupDialogTool::TouchpadHighlight(Controller& controller)
{
    return TrackOf(controller).currently_active > NOT_OVER ? ETouchpadHighlight::ScrollWheel
                                                           : ETouchpadHighlight::Plain;
}

bool PopupDialogTool::LocalToolGripDown(Controller& controller)
{
    Track& track = TrackOf(controller);
    // A grip that goes on is confirmed without a second GripDown, and without the test of bounds.
    if (track.currently_gripping && track.currently_gripping == pdc)
        return true;
    if (!pdc->IsInBoundsAndCloseEnough(controller))
        return false;
    // One hand at a time carries a dialog: a second hand that grips it takes it from the first.
    for (Track& other : *tracks)
        if (other.currently_gripping == pdc)
            other.currently_gripping = nullptr;
    track.currently_gripping = pdc;
    pdc->GripDown(controller);
    ActivateLeavingTracker();
    return true;
}

// ── Hands that leave, and dialogs that are carried ──

void PopupDialogTool::StopTracker(Controller& ctrl)
{
    Track& track = TrackOf(ctrl);
    track.currently_active = NOT_OVER;
    track.touch_pad_scroll = {};
    // The track is emptied before Leave is called, so whatever the canvas does in return finds the
    // hand outside already.
    auto tool = std::exchange(track.current_dialog_tool, nullptr);
    if (tool && tool->pdc)
        tool->pdc->Leave(ctrl);
}

void PopupDialogTool::StopAllTrackers()
{
    for (auto& ctrl : Controllers(Pelmora::GetControllers()))
        if (ctrl)
            StopTracker(*ctrl);
}

void PopupDialogTool::ActivateLeavingTracker()
{
    SceneLoader::Get<ToolSelectionUI>()->SetUpdateEvent(UpdateEventNum::POPUPDLGTOOL,
                                                        LeavingTracker);
}

// A hover marks its hand anew in each frame. Whoever isn't marked has left.
void PopupDialogTool::LeavingTracker(const Controllers&)
{
    bool needed = false;
    for (auto& ctrl : Controllers(Pelmora::GetControllers())) {
        if (!ctrl)
            continue;
        Track& track = TrackOf(*ctrl);
        // The Id is asked, not the Ref itself: a Ref can have an Id and yet test false, as the
        // test of `carried` below allows for, and such an entry must still be cleared.
        if (track.current_dialog_tool.Id() != 0) {
            if (track.currently_active <= NOT_OVER || !ctrl->isReady()) {
                StopTracker(*ctrl);
            } else {
                // A hover sets 1 and this makes it 0. If the next hover sets 1 again, the hand
                // stays; if none comes, the next pass finds 0 and calls StopTracker.
                if (track.currently_active == HOVERING)
                    track.currently_active = NOT_OVER;
                needed = true;
            }
        }
        if (track.currently_gripping.Id() != 0) {
            auto carried = track.currently_gripping;
            if (carried && carried->object->Active() && ctrl->gripPressed()) {
                carried->GripDrag(*ctrl);
                needed = true;
            } else {
                track.currently_gripping = nullptr;
            }
        }
    }
    if (!needed)
        SceneLoader::Get<ToolSelectionUI>()->SetUpdateEvent(UpdateEventNum::POPUPDLGTOOL, {});
}

void PopupDialogTool::HandleScrollingFromAfar(Controller& ctrl, PopupDialogCanvas& pdc,
                                              Ref<SceneObject> target)
{
    pdc.MouseScroll(ctrl, TrackOf(ctrl).touch_pad_scroll.Handle(ctrl), target);
}
