#pragma once
// Finds a thing among a hundred thousand selected ones, as each frame of a hover asks it, without a
// walk from one to the next. It is made in the background for one version of the selection, and
// never changes.

#include <unordered_map>

#include "core/IdentityToken.h"
#include "tools/snapping/Picks.h"

class SelectionIndex {
public:
    // Under the read lock.
    explicit SelectionIndex(const std::vector<Picks::Pick>& selected);

    // The first one that is the same, or -1. `selected`: those that it was made of.
    int Find(const Picks::Select& check, const std::vector<Picks::Pick>& selected) const;

    // Main thread. Of that version of the selection; none: it is small, or the index isn't ready.
    static std::shared_ptr<const SelectionIndex> Of(IdentityToken version);

private:
    static const void* FaceOrGroup(const Picks::Select& pick); // none: an edge, or something else
    struct Edge {
        engine::Vector3 middle;
        int place;
    };
    std::unordered_map<const void*, int> faces_and_groups;
    std::vector<Edge> edges;
};
