#pragma once
// Runs the searches of one drag in the background, one at a time and always the newest. Each frame
// schedules the next one and takes what the last one found:
//
//     dispatcher.Schedule(geometry, box, [box](const auto& access) { return SelectByTouch(…); });
//     if (auto found = dispatcher.Latest(); found && found->items != shown) …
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
    };

    // `box` tells one search from the next: as long as it stays the same, one search is enough.
    void Schedule(std::shared_ptr<Geometry> geometry, const SelectionBox& box, Search search);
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
