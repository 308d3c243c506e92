#include "tools/selecting/SelectionDispatcher.h"

void SelectionDispatcher::Schedule(std::shared_ptr<Geometry> geometry, const SelectionBox& box,
                                   Search search)
{
    {
        std::lock_guard hold(state->lock);
        if (state->wanted && state->wanted->SameAs(box))
            return;
        state->wanted = box;
    }
    dispatcher.Schedule(
        [state = state, geometry = std::move(geometry), box, search = std::move(search)] {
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
            std::shared_ptr<const PickedItems> items;
            {
                auto access = geometry->WaitBVHAccess();
                items = std::make_shared<const PickedItems>(search(*access));
            }
            std::shared_ptr<const PickedItems> last;
            {
                std::lock_guard hold(state->lock);
                last = state->found ? state->found->items : nullptr;
            }
            if (last && items->SameAs(*last))
                items = last; // whoever shows them needn't draw them anew
            std::lock_guard hold(state->lock);
            state->found = {std::move(items), box};
            attempt.done = true;
        });
}

std::optional<SelectionDispatcher::Found> SelectionDispatcher::Latest() const
{
    std::lock_guard hold(state->lock);
    return state->found;
}
