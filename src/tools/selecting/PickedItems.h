#pragma once
// What can be selected of the opened group, as sets in the order in which it was found: whole boxes
// are compared and combined in the time that their content takes.

#include "tools/selecting/SelectionWalks.h"

struct PickedItems {
    using GroupSet = OrderedSet<std::shared_ptr<GroupGeometry>>;

    SelectionWalks::FaceSet faces;
    SelectionWalks::EdgeSet edges;
    GroupSet groups; // children of the opened group

    static PickedItems Of(const std::vector<Picks::Pick>& picks); // any thread
    static PickedItems OfSelection();

    bool Empty() const { return faces.empty() && edges.empty() && groups.empty(); }
    bool SameAs(const PickedItems& other) const; // whatever the order
    // Adds to the selection what isn't in `except`, edges first. `selection` may have some already.
    void Select(const PickedItems& except = {}) const;
};
