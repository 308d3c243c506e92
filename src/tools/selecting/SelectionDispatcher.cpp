#include "tools/selecting/SelectionDispatcher.h"

#include "core/FreeInBackground.h"

void SelectionDispatcher::Schedule(std::shared_ptr<Geometry> geometry, const SelectionBox& box,
                                   Search search, std::shared_ptr<const SelectedBefore> before)
{
    {
        std::lock_guard hold(state->lock);
        if (state->wanted && state->wanted->SameAs(box))
            return;
        state->wanted = box;
    }
    dispatcher.Schedule([state = state, geometry = std::move(geometry), box,
                         search = std::move(search), before = std::move(before)] {
        struct IfItFails {
            State& state;
            bool done = false;
            ~IfItFails()
            {
                if (done)
                    return;
                std::lock_guard hold(state.lock);
                state.wanted.reset(); // the next frame's search runs, whatever its box
            }
        } attempt{*state};
        std::optional<Found> last;
        {
            std::lock_guard hold(state->lock);
            last = state->found;
        }
        Found found{nullptr, box, nullptr};
        {
            auto access = geometry->WaitBVHAccess();
            found.items = FreedInBackground<const PickedItems>(search(*access));
            if (last && found.items->SameAs(*last->items)) {
                found.items = last->items; // whoever shows them needn't draw them anew
                found.picks = last->picks;
            } else if (before) {
                std::vector<Picks::Pick> picks;
                if (!found.items->Empty())
                    picks = found.items->AsPicks(access->read_access, before->Items());
                picks.insert(picks.end(), before->picks.begin(), before->picks.end());
                found.picks = FreedInBackground<std::vector<Picks::Pick>>(std::move(picks));
            }
        }
        std::lock_guard hold(state->lock);
        state->found = std::move(found);
        attempt.done = true;
    });
}

std::optional<SelectionDispatcher::Found> SelectionDispatcher::Latest() const
{
    std::lock_guard hold(state->lock);
    return state->found;
}
