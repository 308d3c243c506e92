/*
 * Holds one handler for each slot and runs them in enum order, while a single flag rests those
 * marked suspendable.
 */
#include "tools/framework/UpdateSlots.h"

void UpdateSlots::SetUpdateEvent(UpdateEventNum num, Handler ev, bool suspendable, Action suspend,
                                 Action restart)
{
    slots.at(size_t(num)) = {std::move(ev), std::move(suspend), std::move(restart), suspendable};
}

void UpdateSlots::SetUpdateEventSuspended(bool suspended)
{
    if (suspended == is_suspended)
        return;
    is_suspended = suspended;
    for (size_t i = 0; i < slots.size(); ++i) {
        // Picked by the action alone, so a slot that is not suspendable has its action called too.
        const Action act = suspended ? slots[i].suspend_event : slots[i].restart_event;
        if (act)
            act(); // a copy: it may fill the slot anew
    }
}

bool UpdateSlots::IsUpdateEventRunning(UpdateEventNum num) const
{
    const Slot& slot = slots.at(size_t(num));
    return slot.update_event && !(is_suspended && slot.suspendable);
}

void UpdateSlots::Run(const Controllers& controllers)
{
    for (size_t i = 0; i < slots.size(); ++i)
        if (IsUpdateEventRunning(UpdateEventNum(i))) { // asked each time: one may open a dialog
            // Run from a copy, since a handler that refills its own slot would otherwise destroy
            // the function being executed.
            const Handler handler = slots[i].update_event;
            handler(controllers);
        }
}
