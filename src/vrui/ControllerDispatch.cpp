// Who hears of what: once a frame the controllers are read, settle which of them touches which
// component, and tell the trackers in a fixed order.

#include <unordered_map>

#include "core/RunState.h"
#include "engine/frame/Log.h"
#include "vrui/Controller.h"
#include "vrui/Pelmora.h"

using namespace engine;

namespace {

using enum EventSets::EEventSet;
using Tracker = std::shared_ptr<ControllerTracker>;
constexpr float NOT_INTERESTED = -std::numeric_limits<float>::infinity();
constexpr float TOUCH_RADIUS = 0.02f; // metres round the hotspot
constexpr double TOUCH_DELAY = 0.25;  // seconds in which a touch may become a click
constexpr float SLIDE = 0.22f;        // of the thumb, before it scrolls
constexpr float DRAG = 0.08f;         // metres of the hand, before a touch drags
constexpr double TICK = 0.1;          // thumb travel between two ticks while scrolling
constexpr int TICK_PULSE = 200;       // microseconds

// The two lists are the source and keep the order; the three maps only index the same trackers and
// are rebuilt by Index. A component may have one hover and one global tracker at once.
struct Tables {
    std::vector<Tracker> hover, global;                           // in order of registration
    std::unordered_map<uint64_t, Tracker> hover_of, global_of;    // by component
    std::unordered_map<uint64_t, std::vector<Tracker>> on_object; // hover trackers by scene object
    int auto_free_trackers = 16;                                  // registrations until a purge
    std::vector<Tracker> called_controllers_update;               // in the last frame
    std::vector<std::function<void(const Controllers&)>> after_controllers_update;
};
RunState<Tables> tables;

// Looks at the component behind each tracker, so those whose component is gone must be erased from
// the lists first. Walking the lists in order keeps the trackers of one object in order of
// registration.
void Index()
{
    Tables& t = *tables;
    t.hover_of.clear();
    t.global_of.clear();
    t.on_object.clear();
    for (auto& tracker : t.hover) {
        t.hover_of[tracker->Component().Id()] = tracker;
        t.on_object[tracker->Component()->object.Id()].push_back(tracker);
    }
    for (auto& tracker : t.global)
        t.global_of[tracker->Component().Id()] = tracker;
}

// One tracker per component and kind: asking again returns the one built before. The tables drop
// it in a purge after its component is gone.
ControllerTracker& GetOrBuildTracker(Ref<Component> component, bool is_hover)
{
    Pelmora::_EnsureStarted();
    Tables& t = *tables;
    auto& by_component = is_hover ? t.hover_of : t.global_of;
    Tracker& tracker = by_component[component.Id()];
    if (!tracker) {
        tracker = std::make_shared<ControllerTracker>(component, is_hover);
        (is_hover ? t.hover : t.global).push_back(tracker);
        if (is_hover)
            t.on_object[component->object.Id()].push_back(tracker);
    }
    // Refers to the tracker itself, not to the map entry, because the purge below clears the maps
    // and the entry with them.
    ControllerTracker& found = *tracker;
    // Each call counts, also one that finds its tracker. The interval grows with what is left,
    // which spreads the cost: with 40 hover and 20 global trackers, the next purge comes after 60
    // / 2 + 16 = 46 calls.
    if (--t.auto_free_trackers <= 0) {
        auto gone = [](const Tracker& old) { return !old->Component(); };
        std::erase_if(t.hover, gone);
        std::erase_if(t.global, gone);
        // The maps hold shared pointers too; without this the erased trackers would live on in
        // them.
        Index();
        t.auto_free_trackers = int(t.hover.size() + t.global.size()) / 2 + 16;
    }
    return found;
}

// Runs something with the controller standing elsewhere.
class StandAt {
public:
    StandAt(Controller& controller, Vector3 place)
        : controller(controller), back(controller.position())
    {
        controller.SetPosition(place);
    }
    ~StandAt() { controller.SetPosition(back); }

private:
    Controller& controller;
    Vector3 back;
};

} // namespace

IControllerTracker& Controller::HoverTracker(Ref<engine::Component> component)
{
    return GetOrBuildTracker(component, true);
}
IGlobalControllerTracker& Controller::GlobalTracker(Ref<engine::Component> component)
{
    return GetOrBuildTracker(component, false);
}
// A handler runs once, after the trackers have heard of the frame. Whoever wants the next frame as
// well must register again.
void Controller::AfterControllersUpdate(std::function<void(const Controllers&)> handler)
{
    tables->after_controllers_update.push_back(std::move(handler));
}

// ── The frame ──

void Controller::_UpdateAllControllers(const Controllers& all)
{
    Controllers controllers = all;
    std::erase_if(controllers, [](const Ref<Controller>& one) { return !one; });
    for (auto& one : controllers)
        one->UpdateControllerModel();
    for (auto& one : controllers)
        one->ReadControllerState();
    // Compares what both hands want, so both must have been read; the loops below then act on the
    // settled tracker_hover_next.
    ResolveControllerConflicts(controllers);
    // All leave before any enters. When a tracker passes from one hand to the other within a
    // frame, it hears onLeave from the old hand before onEnter from the new one, whichever comes
    // first in the list.
    for (auto& one : controllers)
        if (one->tracker_hover && one->tracker_hover != one->tracker_hover_next)
            one->LeaveNow();
    for (auto& one : controllers)
        if (one->tracker_hover_next && !one->tracker_hover) {
            one->tracker_hover = one->tracker_hover_next;
            one->tracker_hover->Call(one->tracker_hover->onEnter, *one);
        }
    // Comes after entering, so a press in the frame of arrival already goes to the tracker just
    // entered.
    for (auto& one : controllers)
        one->CallButtonDown();
    CallControllersUpdate(controllers);
    for (auto& one : controllers)
        one->CallControllerMove();
}

std::vector<Ref<Collider>> Controller::GetOverlappingColliders(Vector3 position) const
{
    return Physics::OverlapSphere(position, TOUCH_RADIUS, ~0u, true);
}

// Lists the interested hover trackers that the hand touches and picks the best as
// tracker_hover_next. Nothing is entered or left here, since the other hand may want the same one.
void Controller::FindHoverCandidates()
{
    overlapping_trackers.clear();
    static std::vector<uint64_t> seen; // few, mostly: a search through them beats a hash table
    seen.clear();
    auto first_time = [](uint64_t id) {
        const bool is_new = std::find(seen.rbegin(), seen.rend(), id) == seen.rend();
        if (is_new)
            seen.push_back(id);
        return is_new;
    };
    Tracker best;
    float best_priority = NOT_INTERESTED;
    const auto& on_object = tables->on_object;
    for (auto& collider : GetOverlappingColliders(current_position)) {
        if (!collider)
            continue;
        // Climbs from the collider towards the root, so a tracker on a parent hears of its
        // children's colliders. An object seen before ends the climb, as its ancestors were
        // visited then; this also keeps a tracker from being listed twice.
        for (Ref<Transform> at = collider->transform; at && first_time(at->object.Id());
             at = at->Parent()) {
            auto found = on_object.find(at->object.Id());
            if (found == on_object.end())
                continue;
            const std::vector<Tracker>& here = found->second;
            for (size_t i = 0; i < here.size(); ++i) { // a priority may register trackers
                const Tracker tracker = here[i];
                const float priority =
                    tracker->Component() ? tracker->Priority(*this) : NOT_INTERESTED;
                if (priority == NOT_INTERESTED)
                    continue;
                overlapping_trackers.emplace_back(tracker, priority);
                // Pairs compare the priority first, then the creation order: -0.01 beats -0.03,
                // and of two at -0.01 the tracker made later wins.
                if (!best || std::pair(priority, tracker->CreationOrder()) >
                                 std::pair(best_priority, best->CreationOrder())) {
                    best = tracker;
                    best_priority = priority;
                }
            }
        }
    }
    // While locked, the hand stays with its tracker even outside the colliders, so a drag isn't
    // cut off. The trackers listed above still hear onControllersUpdate.
    if (tracker_hover_lock != 0) {
        best = tracker_hover;
        best_priority = std::numeric_limits<float>::infinity();
    }
    tracker_hover_next = best;
    tracker_hover_next_priority = best_priority;
}

// Two hands may hover over the same tracker only if it is concurrent; otherwise one loses it here
// and leaves it in the loop that follows. With any other number of controllers the wishes stand as
// they are.
void Controller::ResolveControllerConflicts(const Controllers& controllers)
{
    if (controllers.size() != 2)
        return;
    Controller &left = *controllers[0], &right = *controllers[1];
    const Tracker wanted = left.tracker_hover_next;
    if (!wanted || wanted != right.tracker_hover_next || wanted->isConcurrent())
        return;
    // The first rule that tells the hands apart decides; locks come before clicks, and clicks
    // before priority. If the left holds the trigger on the tracker and the right merely hovers
    // with a higher priority, the left keeps it. On a full tie the right wins, unless the left
    // thumb is on the pad.
    auto right_wins = [&] {
        if (right.tracker_hover_lock & MANUAL_LOCK)
            return true;
        if (left.tracker_hover_lock != 0)
            return false;
        if (right.tracker_hover_lock != 0 || right.IsClickingNow())
            return true;
        if (left.IsClickingNow())
            return false;
        if (left.tracker_hover_next_priority != right.tracker_hover_next_priority)
            return right.tracker_hover_next_priority > left.tracker_hover_next_priority;
        return !left.touchpadTouched();
    };
    Controller& loser = right_wins() ? left : right;
    // The loser ends its trigger, grip or touchpad action on this tracker, so the up events come
    // before any onLeave. Its actions with other trackers go on.
    loser.GiveUp(wanted.get());
    loser.tracker_hover_next = nullptr;
}

// What this hand does with that tracker; none: with any.
void Controller::GiveUp(const ControllerTracker* tracker)
{
    auto ours = [&](const Tracker& one) { return one && (!tracker || one.get() == tracker); };
    if (ours(active_trigger))
        DeactivateTrigger();
    if (ours(active_grip))
        DeactivateGrip();
    if (ours(active_touchpad))
        DeactivateTouchpad();
}

void Controller::LeaveNow()
{
    // Emptied before the handler runs, so a handler that forces a leave finds nothing more to
    // leave. The local pointer keeps the tracker alive through the call.
    const Tracker tracker = std::exchange(tracker_hover, nullptr);
    // A lock left set would pin the hand to an empty hover in FindHoverCandidates.
    tracker_hover_lock = 0;
    tracker->Call(tracker->onLeave, *this);
    SetPointer("");
}

void Controller::ForceLeave()
{
    for (auto& controller : Pelmora::GetControllers())
        if (controller)
            controller->ForceLeave(nullptr);
}
void Controller::ForceLeave(const ControllerTracker* tracker)
{
    GiveUp(tracker);
    if (tracker_hover && (!tracker || tracker_hover.get() == tracker))
        LeaveNow();
}
bool Controller::ActiveWith(const ControllerTracker& tracker) const
{
    return tracker_hover.get() == &tracker || active_trigger.get() == &tracker ||
           active_grip.get() == &tracker || active_touchpad.get() == &tracker;
}

// ── Buttons ──

std::shared_ptr<ControllerTracker> Controller::FindHandler(unsigned families)
{
    if (tracker_hover && tracker_hover->Handles(families))
        return tracker_hover;
    Tracker best;
    float best_priority = NOT_INTERESTED;
    // A copy, because a priority function may register a tracker and so change the list.
    for (const Tracker& tracker : std::vector(tables->global)) {
        if (!tracker->Handles(families) || !tracker->isActiveAndEnabled())
            continue;
        const float priority = tracker->Priority(*this);
        if (priority == NOT_INTERESTED)
            continue;
        if (!best || std::pair(priority, tracker->CreationOrder()) >
                         std::pair(best_priority, best->CreationOrder())) {
            best = tracker;
            best_priority = priority;
        }
    }
    // If the best tracker isn't concurrent and the other hand is busy with it, nobody gets the
    // button; the second best isn't tried instead.
    if (best && !best->isConcurrent())
        for (auto& other : Pelmora::GetControllers())
            if (other && other.Id() != Id() && other->ActiveWith(*best))
                return nullptr;
    return best;
}

// Picks who gets the press, locks the hover if that is the touched tracker, and tells it. The
// touchpad gets no event here, because CallButtonDown must first stop a touch action under way.
// Null means that nobody took the press.
std::shared_ptr<ControllerTracker> Controller::HandleButtonDown(EControllerButton button,
                                                                unsigned families)
{
    if (!WentDown(button))
        return nullptr;
    Tracker tracker = FindHandler(families);
    if (!tracker)
        return nullptr;
    // The bit must be the one that the matching Deactivate method clears, so it depends on the
    // values of EControllerButton. A menu click has no release that could clear a bit, so it takes
    // no lock.
    if (tracker == tracker_hover && button != EControllerButton::Menu)
        tracker_hover_lock |= 1u << int(button);
    if (button == EControllerButton::Trigger)
        tracker->Call(tracker->onTriggerDown, *this);
    else if (button == EControllerButton::Grip)
        tracker->Call(tracker->onGripDown, *this);
    else if (button == EControllerButton::Menu)
        tracker->Call(tracker->onMenuClick, *this);
    return tracker;
}

void Controller::CallButtonDown()
{
    constexpr unsigned TOUCHPAD_LOCK = 2;
    const double now = Timed::unscaledTime().seconds;
    if (bitmask_buttons_down != 0) {
        if (!active_trigger)
            active_trigger = HandleButtonDown(EControllerButton::Trigger, Trigger);
        if (!active_grip)
            active_grip = HandleButtonDown(EControllerButton::Grip, Grip);
        HandleButtonDown(EControllerButton::Menu, Menu);
        if (WentDown(EControllerButton::TouchpadTouched)) {
            // Noted even if no tracker answers: one found in a later frame still measures the
            // slide from here.
            touch_original_pos2 = touchpadPosition();
            if (active_touchpad_state == ActiveTouchpadState::None)
                active_touchpad = FindHandler(TouchpadAction2 | TouchpadAction3);
            if (active_touchpad && active_touchpad_state == ActiveTouchpadState::None) {
                if (active_touchpad == tracker_hover)
                    tracker_hover_lock |= TOUCHPAD_LOCK;
                active_touchpad_state = ActiveTouchpadState::SmallDelay;
                const int actions = bool(active_touchpad->Handles(TouchpadAction1)) +
                                    bool(active_touchpad->Handles(TouchpadAction2)) +
                                    bool(active_touchpad->Handles(TouchpadAction3));
                // Waits only if there is something to tell apart. With touch-drag alone the
                // timeout is now, and onTouchDown follows in this same call. With press and
                // touch-drag it follows after 0.25 s, or sooner once the hand has moved more than
                // 8 cm.
                active_touchpad_timeout = actions >= 2 ? now + TOUCH_DELAY : now;
                touch_original_pos3 = current_position;
            }
        }
        if (WentDown(EControllerButton::Touchpad)) {
            Tracker tracker = active_touchpad
                                  ? active_touchpad
                                  : HandleButtonDown(EControllerButton::Touchpad, TouchpadAction1);
            if (tracker && tracker->Handles(TouchpadAction1)) {
                // Closes a scroll or touch drag under way before the press begins. It tells the
                // tracker in active_touchpad, so it must come before the assignment below.
                StopTouchpadAction();
                active_touchpad_state = ActiveTouchpadState::Action1;
                active_touchpad = tracker;
                tracker->Call(tracker->onTouchPressDown, *this);
            }
        }
    }

    // None counts as well: the thumb may have landed where nobody listened, and the hand then
    // reached a tracker that scrolls.
    const bool undecided = active_touchpad_state == ActiveTouchpadState::None ||
                           active_touchpad_state == ActiveTouchpadState::SmallDelay;
    if (!touchpadTouched() || !undecided)
        return;
    Tracker tracker =
        active_touchpad ? active_touchpad : FindHandler(TouchpadAction2 | TouchpadAction3);
    if (!tracker)
        return;
    if (tracker->Handles(TouchpadAction2) &&
        glm::distance(touchpadPosition(), touch_original_pos2) > SLIDE) {
        // From here on this holds the thumb travel left until the next tick, no longer a time.
        // Zero makes the first step tick; touch_original_pos2 is left alone, so that step includes
        // the whole slide.
        active_touchpad_timeout = 0;
        active_touchpad_state = ActiveTouchpadState::Action2;
        active_touchpad = tracker;
        if (tracker == tracker_hover)
            tracker_hover_lock |= TOUCHPAD_LOCK;
        scrollWheelVisible |= SWV_SCROLLING;
        UpdateScrollWheel();
    } else if (active_touchpad_state == ActiveTouchpadState::SmallDelay &&
               tracker->Handles(TouchpadAction3) &&
               (now >= active_touchpad_timeout ||
                glm::distance(current_position, touch_original_pos3) > DRAG)) {
        active_touchpad_state = ActiveTouchpadState::Action3;
        active_touchpad = tracker;
        // The hand may have moved on during the delay. The handler sees it where the touch began,
        // so the drag takes hold of what was touched, and the real position returns at the end of
        // the block.
        StandAt start(*this, touch_original_pos3);
        tracker->Call(tracker->onTouchDown, *this);
    }
}

void Controller::CallControllerMove()
{
    // A handler may end what it is called for.
    if (Tracker tracker = active_trigger)
        tracker->Call(tracker->onTriggerDrag, *this);
    if (Tracker tracker = active_grip)
        tracker->Call(tracker->onGripDrag, *this);
    if (Tracker tracker = active_touchpad) {
        if (active_touchpad_state == ActiveTouchpadState::Action1) {
            tracker->Call(tracker->onTouchPressDrag, *this);
        } else if (active_touchpad_state == ActiveTouchpadState::Action2) {
            Vector2 delta = touchpadPosition() - touch_original_pos2;
            touch_original_pos2 = touchpadPosition();
            tracker->Call(tracker->onTouchScroll, *this, delta);
            // After a tick 0.1 is left; two steps of 0.06 take it to 0.04 and then to -0.02, which
            // pulses and sets 0.1 again. The overshoot is dropped, so one long step gives a single
            // tick.
            active_touchpad_timeout -= double(glm::length(delta));
            if (active_touchpad_timeout < 0) {
                HapticPulse(TICK_PULSE);
                active_touchpad_timeout = TICK;
            }
        } else if (active_touchpad_state == ActiveTouchpadState::Action3) {
            tracker->Call(tracker->onTouchDrag, *this);
        }
    }
    // onMoveOver is for a hand that only hovers: a held trigger, grip or touchpad silences it, a
    // manual lock doesn't. A touch still undecided doesn't count as held, so the moves go on
    // during the delay.
    unsigned lock = tracker_hover_lock & ~MANUAL_LOCK;
    if (active_touchpad_state == ActiveTouchpadState::SmallDelay)
        lock &= ~2u;
    if (Tracker tracker = tracker_hover; tracker && lock == 0)
        tracker->Call(tracker->onMoveOver, *this);
}

// Calls the touched trackers by falling priority, then those touched in the last frame but no
// longer, then the global ones, and last the handlers that run once. Trackers that lost the hover
// to a better one hear of the touch too.
void Controller::CallControllersUpdate(const Controllers& controllers)
{
    struct Touched {
        Tracker tracker;
        float priority;
        Controllers by;
    };
    std::vector<Touched> touched;
    for (size_t i = controllers.size(); i-- > 0;) // the right hand's first
        for (auto& [tracker, priority] : controllers[i]->overlapping_trackers) {
            if (tracker->onControllersUpdate.Empty())
                continue;
            auto known =
                std::find_if(touched.begin(), touched.end(),
                             [&, t = tracker](const Touched& one) { return one.tracker == t; });
            if (known == touched.end())
                known = touched.insert(touched.end(), {tracker, priority, {}});
            // A tracker touched by both hands sorts by its better priority: -0.03 and -0.01 give
            // -0.01. Inserting in front while going backwards leaves the hands in the order of
            // `controllers`.
            known->priority = std::max(known->priority, priority);
            known->by.insert(known->by.begin(), controllers[i]);
        }
    std::stable_sort(touched.begin(), touched.end(),
                     [](const Touched& a, const Touched& b) { return a.priority > b.priority; });
    // Kept so that a tracker no longer touched gets one last call with an empty list and can undo
    // what it showed.
    const std::vector<Tracker> before = std::exchange(tables->called_controllers_update, {});
    for (auto& one : touched)
        tables->called_controllers_update.push_back(one.tracker);
    for (auto& controller : controllers)
        controller->overlapping_trackers.clear();

    for (auto& one : touched)
        one.tracker->Call(one.tracker->onControllersUpdate, one.by);
    const Controllers none;
    for (const Tracker& tracker : before)
        if (std::none_of(touched.begin(), touched.end(),
                         [&](const Touched& one) { return one.tracker == tracker; }))
            tracker->Call(tracker->onControllersUpdate, none);

    Controllers tracked = controllers;
    std::erase_if(tracked,
                  [](const Ref<Controller>& one) { return !one || !one->is_tracking_active; });
    for (const Tracker& tracker : std::vector(tables->global))
        tracker->Call(tracker->onControllersUpdate, tracked);
    // The list is emptied before it is run, so a handler registered from within another lands in
    // the fresh list and waits for the next frame.
    for (auto& handler : std::exchange(tables->after_controllers_update, {}))
        Guarded([&] { handler(tracked); });
}

void Controller::DeactivateTrigger()
{
    const Tracker tracker = active_trigger;
    tracker->Call(tracker->onTriggerUp, *this);
    // Only a hovered tracker took the bit; a global one has nothing to clear.
    if (tracker == tracker_hover)
        tracker_hover_lock &= ~1u;
    active_trigger = nullptr;
}
void Controller::DeactivateGrip()
{
    const Tracker tracker = active_grip;
    tracker->Call(tracker->onGripUp, *this);
    if (tracker == tracker_hover)
        tracker_hover_lock &= ~4u;
    active_grip = nullptr;
}
void Controller::DeactivateTouchpad()
{
    const Tracker tracker = active_touchpad;
    if (active_touchpad_state == ActiveTouchpadState::SmallDelay) {
        // A tap, too short for anything else, arrives whole where it began.
        active_touchpad_state = ActiveTouchpadState::Action3;
        StandAt start(*this, touch_original_pos3);
        tracker->Call(tracker->onTouchDown, *this);
        tracker->Call(tracker->onTouchDrag, *this);
        // The state was set to Action3 above, so this sends onTouchUp, still at the starting
        // place: down, drag and up all arrive within this call.
        StopTouchpadAction();
    } else {
        StopTouchpadAction();
    }
    if (tracker == tracker_hover)
        tracker_hover_lock &= ~2u;
    active_touchpad = nullptr;
}
// Ends what the touchpad was doing but leaves active_touchpad for the caller to replace or clear.
// An undecided touch ends without an event.
void Controller::StopTouchpadAction()
{
    const Tracker tracker = active_touchpad;
    // Reset before the handlers run, so a stop from within one finds None and tells nothing twice.
    const ActiveTouchpadState ended =
        std::exchange(active_touchpad_state, ActiveTouchpadState::None);
    // The thumb must travel another 0.22 from here before it scrolls again.
    touch_original_pos2 = touchpadPosition();
    if (ended == ActiveTouchpadState::Action1 && tracker) {
        tracker->Call(tracker->onTouchPressUp, *this);
    } else if (ended == ActiveTouchpadState::Action2) {
        scrollWheelVisible &= ~SWV_SCROLLING;
        UpdateScrollWheel();
    } else if (ended == ActiveTouchpadState::Action3 && tracker) {
        tracker->Call(tracker->onTouchUp, *this);
    }
}
