#pragma once
// Eight places for what happens each frame once the hands have been read, in this order. While a
// modal dialog is open those that can be suspended rest. Main thread.

#include <array>
#include <functional>

#include "vrui/ControllerTracker.h"

enum class UpdateEventNum {
    SCALERROTATER, // moves and scales the world with the grip
    POPUPDLGTOOL,  // lets go of hands that have left a dialog
    TOOL,          // the tool in use
    TEXTONCTRL,    // the wheel of the texts at the hands
    DRAGCAMERA,
    TEXTNOTES,
    PHOTOPREVIEW,
    SERIALIZE, // tells the desktop and other users where the person is
    _COUNT
};

class UpdateSlots {
public:
    using Handler = std::function<void(const Controllers&)>;
    using Action = std::function<void()>;

    // Takes the place of what was there; no handler empties the slot.
    void SetUpdateEvent(UpdateEventNum num, Handler ev, bool suspendable = false,
                        Action suspend = {}, Action restart = {});
    void SetUpdateEventSuspended(bool suspended);
    bool GetUpdateEventSuspended() const { return is_suspended; }
    bool IsUpdateEventRunning(UpdateEventNum num) const;
    void Run(const Controllers& controllers);

private:
    struct Slot {
        Handler update_event;
        Action suspend_event, restart_event;
        bool suspendable = false;
    };
    std::array<Slot, size_t(UpdateEventNum::_COUNT)> slots;
    bool is_suspended = false;
};
