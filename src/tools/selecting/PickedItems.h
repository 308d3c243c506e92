#pragma once
// What can be selected of the opened group, as sets in the order in which it was found: whole boxes
// are compared and combined in the time that their content takes.

#include <mutex>

#include "tools/selecting/SelectionWalks.h"

struct PickedItems {
    using GroupSet = OrderedSet<std::shared_ptr<GroupGeometry>>;
    static constexpr size_t MANY = 10'000; // from here on picks are made in pieces of memory

    SelectionWalks::FaceSet faces;
    SelectionWalks::EdgeSet edges;
    GroupSet groups; // children of the opened group

    static PickedItems Of(const std::vector<Picks::Pick>& picks); // any thread

    bool Empty() const { return faces.empty() && edges.empty() && groups.empty(); }
    bool SameAs(const PickedItems& other) const; // whatever the order
    // As picks, edges first, without what is in `except`. Any thread.
    std::vector<Picks::Pick> AsPicks(const Geometry::ReadAccess& access,
                                     const PickedItems& except = {}) const;
};

// What was selected when a drag began. Its items are sorted out when somebody asks for them, since
// that takes a while for a large selection. Any thread.
class SelectedBefore {
public:
    explicit SelectedBefore(std::vector<Picks::Pick> picks = {}) : picks(std::move(picks)) {}
    const std::vector<Picks::Pick> picks;
    const PickedItems& Items() const
    {
        std::call_once(sorted_out, [this] { items = PickedItems::Of(picks); });
        return items;
    }

private:
    mutable std::once_flag sorted_out;
    mutable PickedItems items;
};
