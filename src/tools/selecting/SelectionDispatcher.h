#pragma once
// Runs the searches of one drag in the background, one at a time and always the newest. Each frame
// schedules the next one and takes what the last one found:
//
//     dispatcher.Schedule(geometry, box, [box](const auto& access) { return SelectByTouch(…); });
//     if (auto found = dispatcher.Latest(); found && found->items != shown) …
//
// A box over a large model may hold a hundred thousand things. So their picks are made there, too,
// and the frame that selects them only takes them over.
//
// Main thread. A dispatcher that is dropped may finish its search; nobody hears of it.

#include <functional>
#include <mutex>

#include "core/BkgndThread.h"
#include "tools/selecting/SelectionSearch.h"

class SelectionDispatcher {
public:
    using Search = std::function<PickedItems(const Geometry::BVHAccess& access)>;
    struct Found {
        std::shared_ptr<const PickedItems> items; // the same ones as long as nothing changes
        SelectionBox box;                         // in which they were found
        // To be selected, by whoever takes them: what was found, then what was selected before.
        std::shared_ptr<std::vector<Picks::Pick>> picks;
    };

    // `box` tells one search from the next: as long as it stays the same, one search is enough.
    // `before`: what was selected; without it no picks are made.
    void Schedule(std::shared_ptr<Geometry> geometry, const SelectionBox& box, Search search,
                  std::shared_ptr<const SelectedBefore> before = {});
    std::optional<Found> Latest() const; // none before the first search has ended

private:
    struct State {
        std::mutex lock;                    // guards the next two
        std::optional<Found> found;         // of the last search that has ended
        std::optional<SelectionBox> wanted; // of the newest one; none once it has failed
    };
    std::shared_ptr<State> state = std::make_shared<State>();
    BkgndThread::Dispatcher dispatcher;
};
