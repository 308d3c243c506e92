// How hands act on a world-space dialog: their tip is projected onto it.

#include "vrui/DialogPicture.h"

using namespace engine;

// The pointer lives from a hand's entering to its leaving; the handlers in between do nothing
// without it.
void Dialog::ListenToHands()
{
    IControllerTracker& tracker = Controller::HoverTracker(this);
    tracker.computePriority = [this](Controller& hand) { return GetPriority(hand); };
    tracker.onEnter.Add([this](Controller&) { pevent = std::make_shared<Pointer>(); });
    tracker.onMoveOver.Add([this](Controller& hand) { MouseMove(hand); });
    tracker.onLeave.Add([this](Controller&) {
        // Must come before the reset, since the Exit events need the pointer.
        UpdateHoveringTarget({});
        pevent.reset();
    });
    tracker.onTriggerDown.Add([this](Controller& hand) { MouseDown(hand); });
    tracker.onTriggerDrag.Add([this](Controller& hand) { MouseMove(hand); });
    tracker.onTriggerUp.Add([this](Controller& hand) { MouseUp(hand); });
    ListenToTouchpad(tracker);
}

// Touching and pressing both have handlers, so that the pad belongs to the dialog; one of them
// acts.
void Dialog::ListenToTouchpad(IControllerTracker& tracker)
{
    // The setting is read at each event, not when the handlers are added, so changing it takes
    // effect at once.
    auto act = [this](ControllerEvent& event, bool by_touch, void (Dialog::*what)(Controller&)) {
        event.Add([this, by_touch, what](Controller& hand) {
            if (touchpadTouchAct == by_touch)
                (this->*what)(hand);
        });
    };
    act(tracker.onTouchDown, true, &Dialog::MouseDown);
    act(tracker.onTouchDrag, true, &Dialog::MouseMove);
    act(tracker.onTouchUp, true, &Dialog::MouseUp);
    act(tracker.onTouchPressDown, false, &Dialog::MouseDown);
    act(tracker.onTouchPressDrag, false, &Dialog::MouseMove);
    act(tracker.onTouchPressUp, false, &Dialog::MouseUp);
    tracker.onTouchScroll.Add(
        [this](Controller& hand, Vector2 delta) { OnTouchScroll(hand, delta); });
}

// A hand before the dialog, on the side its forward axis points away from, adds its distance to
// the plane: 0.05 gives 100.05. Behind the plane it stays at 100.
float Dialog::GetPriority(Controller& controller) const
{
    constexpr float ON_A_DIALOG = 100;
    const Vector3 way = transform->Position() - controller.position();
    return ON_A_DIALOG + std::max(glm::dot(way, transform->Forward()), 0.0f);
}

Ref<Dialog::DialogRenderer> Dialog::OwnRenderer() const
{
    auto all = object->Below<DialogRenderer>();
    return all.empty() ? Ref<DialogRenderer>() : all[0];
}

// Gathers the hits of all renderers below the dialog before choosing, so a nested picture competes
// with the dialog's own.
std::optional<Hit> Dialog::HitAt(Vector3 point) const
{
    std::vector<Hit> results;
    for (auto& renderer : object->Below<DialogRenderer>())
        renderer->CustomRaycast(point, results);
    std::optional<Hit> best;
    for (const Hit& hit : results)
        if (!best || IsBetterHit(hit, *best))
            best = hit;
    return best;
}

// Stores the projected tip in the pointer and tells whether it is over an object. On a miss the
// pixel is already updated, but the previous hit remains unless out-of-bounds points are allowed.
bool Dialog::UpdateCurrentPoint(Vector3 point, bool allow_out_of_bounds)
{
    auto renderer = OwnRenderer();
    if (!renderer || !pevent)
        return false;
    pevent->pixel = renderer->ScreenPoint(point);
    std::optional<Hit> hit = HitAt(point);
    if (!hit && !allow_out_of_bounds)
        return false;
    if (!hit) {
        hit.emplace();
        hit->pixel = pevent->pixel;
    }
    const Vector3 normal = transform->Forward();
    hit->world_normal = normal;
    // Moves the point along the normal onto the plane: 0.03 before it, the dot product is -0.03,
    // and subtracting that share shifts the point forward by 0.03.
    hit->world_point = point - normal * glm::dot(point - transform->Position(), normal);
    pevent->hit = *hit;
    return bool(hit->object);
}

void Dialog::UpdateHoveringTarget(Ref<SceneObject> new_target)
{
    // This shared copy keeps the pointer alive even if leaving resets the member during an event.
    const auto pointer = pevent; // an event may make the hand leave
    if (!pointer || new_target == pointer->entered)
        return;
    auto& hovered = pointer->hovered;
    // Leaves from the innermost object outwards, up to the first one that also holds the new
    // target. Destroyed ones are removed silently.
    while (!hovered.empty()) {
        const Ref<SceneObject> last = hovered.back();
        if (last && new_target && new_target->transform->IsUnder(last->transform))
            break;
        hovered.pop_back();
        if (last)
            Send(last, PointerEvent::Exit, *pointer);
    }
    pointer->entered = new_target;
    if (new_target) {
        // The dialog's own object is the limit and gets no Enter itself.
        const Ref<SceneObject> limit = hovered.empty() ? object : hovered.back();
        std::vector<Ref<SceneObject>> entered;
        for (Ref<Transform> at = new_target->transform; at && at->object != limit;
             at = at->Parent())
            entered.push_back(at->object);
        // Backwards, so that outer objects are entered before inner ones. Each is recorded before
        // its event goes out.
        for (size_t i = entered.size(); i-- > 0;) {
            hovered.push_back(entered[i]);
            Send(entered[i], PointerEvent::Enter, *pointer);
        }
    }
    // Handlers may have changed how the objects look, and the picture is only redrawn on request.
    // An unchanged target returned early, so a resting hand causes no drawing.
    ScheduleRendering();
}

void Dialog::MouseMove(Controller& controller)
{
    const auto pointer = pevent;
    if (!pointer)
        return;
    // The hover target only changes while nothing is pressed; during a press, moves go to the
    // object being dragged.
    if (!current_pressed) {
        const bool hit = UpdateCurrentPoint(controller.position(), false);
        UpdateHoveringTarget(hit ? pointer->hit.object : Ref<SceneObject>());
    } else if (UpdateCurrentPoint(controller.position(), true) && pointer->dragged) {
        Send(pointer->dragged, PointerEvent::Drag, *pointer);
        ScheduleRendering();
    }
    UpdateCursor(controller);
}

void Dialog::UpdateCursor(Controller& controller)
{
    auto cursor = controller.SetPointer("Cursor");
    if (!cursor)
        return;
    // Reaches for the dialog from a tip that is held away from it.
    const float depth = transform->PointToLocal(controller.position()).z;
    cursor->SetRotation(transform->Rotation());
    // Depth is negative before the dialog. At -100 the cursor is stretched to 6; at -10 the result
    // of 0.6 is raised to 1, so it never shrinks.
    cursor->SetLocalScale({1, 1, std::max(1.0f, -0.06f * depth)});
}

void Dialog::MouseDown(Controller& controller)
{
    // A second press, say of the touchpad while the trigger is held, is ignored until the first is
    // released.
    if (current_pressed || !UpdateCurrentPoint(controller.position(), false))
        return;
    const auto pointer = pevent;
    pointer->press_pixel = pointer->pixel;
    pointer->press_hit = pointer->hit;
    pointer->pressed = nullptr;
    const Ref<SceneObject> hit = pointer->hit.object;
    const Ref<SceneObject> taken = SendUp(hit, PointerEvent::Down, *pointer);
    // If no handler takes the press, the hit object is remembered instead, so it can still get the
    // click; there is then nothing to drag.
    current_pressed = taken ? taken : hit;
    pointer->pressed = pointer->dragged = taken;
    if (taken)
        Send(taken, PointerEvent::BeginDrag, *pointer);
    ScheduleRendering();
}

void Dialog::MouseUp(Controller& controller)
{
    const auto pointer = pevent;
    if (!pointer)
        return;
    // Comes first, so that the events below carry the place of the release.
    const bool hit = UpdateCurrentPoint(controller.position(), false);
    // Cleared before any event, so handlers already find the press ended.
    const Ref<SceneObject> clicked = std::exchange(current_pressed, {});
    if (const Ref<SceneObject> dragged = std::exchange(pointer->dragged, {})) {
        // Any of these events may destroy the object, so it is checked again before the next one.
        Send(dragged, PointerEvent::EndDrag, *pointer);
        if (hit && dragged)
            SendUp(dragged, PointerEvent::Drop, *pointer);
        if (dragged)
            Send(dragged, PointerEvent::Up, *pointer);
    }
    // Requested before the click, after which this dialog may no longer exist; nothing may touch
    // its members below that.
    ScheduleRendering();
    if (hit && clicked)
        Send(clicked, PointerEvent::Click, *pointer); // may close the dialog
}

void Dialog::OnTouchScroll(Controller& controller, Vector2 delta)
{
    const Vector3 tip = controller.position();
    // The scroll is first offered to the object under the tip and its parents; only when none
    // takes it may the whole dialog move.
    if (UpdateCurrentPoint(tip, false)) {
        const auto pointer = pevent;
        // A delta of 0.1 becomes a scroll of 10.
        pointer->scroll = delta * 100.0f;
        const bool taken = bool(SendUp(pointer->hit.object, PointerEvent::Scroll, *pointer));
        if (taken) {
            ScheduleRendering();
        } else if (scrollWholeDialog) {
            // As long as the dialog reaches beyond the tip where it scrolls to.
            constexpr float MARGIN = 0.04f;
            const Vector3 right = transform->Right(), up = transform->Up();
            // Probes 4 cm from the tip on each axis, on the side given by the sign of delta: right
            // for a positive x, otherwise left. The dialog then moves against delta, bringing that
            // side towards the tip, and stops once a probe finds nothing.
            if (UpdateCurrentPoint(tip + right * (delta.x > 0 ? MARGIN : -MARGIN), false) &&
                UpdateCurrentPoint(tip + up * (delta.y > 0 ? MARGIN : -MARGIN), false))
                transform->SetPosition(transform->Position() -
                                       (delta.x * right + delta.y * up) / unitsPerMeter);
        }
    }
    controller.SetPointer("");
}
