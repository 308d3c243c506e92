#pragma once
// How components hear of the controllers: they ask for their tracker and add handlers to its
// events.
//
// A hover tracker belongs to a component with colliders and hears of a controller that touches
// them. A global tracker gets the buttons that no touched component wants; of several the one with
// the highest priority. A tracker lives as long as its component, and hears nothing while that is
// inactive or disabled.

#include <array>
#include <functional>
#include <limits>
#include <memory>
#include <vector>

#include "engine/frame/Event.h"
#include "engine/physics/Physics.h"

class Controller;
using Controllers = std::vector<engine::Ref<Controller>>;

struct EventSets {
    enum EEventSet : unsigned {
        Hover = 1,
        Trigger = 2,
        Grip = 4,
        Menu = 8,
        TouchpadAction1 = 32,  // press
        TouchpadAction2 = 64,  // scroll
        TouchpadAction3 = 128, // touch-drag
        IsConcurrent = 256,    // may serve both controllers at once
    };
};

// An event that tells its tracker whether anyone listens.
template <class... A>
class TrackerEvent {
public:
    using Token = uint64_t;
    Token Add(std::function<void(A...)> handler)
    {
        ++handlers;
        return event.Add(std::move(handler));
    }
    void Remove(Token token)
    {
        --handlers;
        event.Remove(token);
    }
    bool Empty() const { return handlers == 0; }
    void operator()(A... values) { event(values...); }

private:
    engine::Event<A...> event;
    int handlers = 0;
};
using ControllerEvent = TrackerEvent<Controller&>;
using ControllerVec2Event = TrackerEvent<Controller&, engine::Vector2>;
using ControllersUpdateEvent = TrackerEvent<const Controllers&>;
using GetPriorityDelegate = std::function<float(Controller&)>;

class IGlobalControllerTracker : public EventSets {
public:
    // Negative infinity: not interested now. Equal priorities go to the tracker made later.
    GetPriorityDelegate computePriority;
    void SetPriority(float value);
    // Highest at the middle of the component's colliders, as they are now.
    void SetPriorityFromDistance(float maximum);
    bool isHover() const { return flags & Hover; }
    bool isConcurrent() const { return flags & IsConcurrent; }
    void SetConcurrent(bool on);
    bool isActiveAndEnabled() const;

    ControllersUpdateEvent onControllersUpdate; // once a frame
    ControllerEvent onTriggerDown, onTriggerDrag, onTriggerUp;
    ControllerEvent onGripDown, onGripDrag, onGripUp;
    ControllerEvent onMenuClick;
    ControllerEvent onTouchPressDown, onTouchPressDrag, onTouchPressUp;
    ControllerVec2Event onTouchScroll; // the thumb's movement since the last frame
    ControllerEvent onTouchDown, onTouchDrag, onTouchUp;

protected:
    unsigned flags = 0;
    engine::Ref<engine::Component> tracker;
};
class IControllerTracker : public IGlobalControllerTracker {
public:
    ControllerEvent onEnter, onMoveOver, onLeave;
};

class ControllerTracker : public IControllerTracker {
public:
    ControllerTracker(engine::Ref<engine::Component> component, bool is_hover);
    engine::Ref<engine::Component> Component() const { return tracker; }
    uint64_t CreationOrder() const { return creation_order; }
    unsigned event_sets() const; // the families with a handler, and the flags
    bool Handles(unsigned families) const { return event_sets() & families; }
    // The priority for this controller; one that can't be told counts as not interested.
    float Priority(Controller& controller) const;

    template <class E, class... A>
    void Call(E& event, A&... values)
    {
        if (isActiveAndEnabled())
            event(values...);
    }

private:
    uint64_t creation_order;
};

// To the inner core of a collider: for a flat box its mid-plane, for a sphere its centre.
float DistanceToColliderCore(engine::Vector3 position,
                             const engine::Ref<engine::Collider>& collider);
// To the nearest of them; 0 when there is none. Destroyed ones don't count.
float DistanceToColliderCore(engine::Vector3 position,
                             const std::vector<engine::Ref<engine::Collider>>& colliders);
