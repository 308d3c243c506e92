#pragma once
// Works out what a definition amounts to with all that is placed inside: a box, a number of faces.
// `Sums` says how:
//
//     struct Sums {
//         using Total = …;                                         // of a definition
//         std::optional<Total> Known(const ComponentDefinition&);  // worked out before
//         std::optional<Sum> Own(ComponentDefinition&);            // without subgroups; none: it
//                                                                  // has no content yet
//         void Add(Sum&, const Total&, const GroupDefinition&);    // one subgroup
//         Total Finish(const Sum&);
//         void Keep(ComponentDefinition&, const Total&);
//     };
//
// Groups may lie very deep inside each other, so the way down is a list. A definition that is
// placed inside itself counts as empty there; what depends on that isn't kept, since elsewhere it
// is whole. Under the read lock.

#include <unordered_map>
#include <vector>

#include "geometry/ComponentDefinition.h"

template <class Sums>
typename Sums::Total WithSubgroups(ComponentDefinition& cdef, Sums sums)
{
    using Total = typename Sums::Total;
    using Sum = typename decltype(sums.Own(cdef))::value_type;
    struct Level {
        ComponentDefinition* cdef;
        const GroupDefinition* placed;
        ComponentDefinition::Subgroups::const_iterator next;
        Sum sum;
        size_t cut_at; // the outermost level that was met again further down
    };
    std::vector<Level> levels;
    std::unordered_map<const ComponentDefinition*, size_t> depth_of;

    // The total, if there is nothing to go through for it.
    auto enter = [&](ComponentDefinition& inner,
                     const GroupDefinition* placed) -> std::optional<Total> {
        if (auto known = sums.Known(inner))
            return known;
        auto own = sums.Own(inner);
        if (!own)
            return Total();
        depth_of[&inner] = levels.size();
        levels.push_back(
            {&inner, placed, inner.subgroups().begin(), std::move(*own), levels.size()});
        return std::nullopt;
    };

    if (auto simple = enter(cdef, nullptr))
        return *simple;
    while (true) {
        Level& level = levels.back();
        if (level.next != level.cdef->subgroups().end()) {
            const GroupDefinition& gdef = *(level.next++)->second;
            if (auto above = depth_of.find(gdef.cdef.get()); above != depth_of.end())
                level.cut_at = std::min(level.cut_at, above->second);
            else if (auto simple = enter(*gdef.cdef, &gdef))
                sums.Add(level.sum, *simple, gdef);
            continue;
        }
        const Level done = level;
        const Total total = sums.Finish(done.sum);
        levels.pop_back();
        depth_of.erase(done.cdef);
        if (done.cut_at >= levels.size())
            sums.Keep(*done.cdef, total);
        if (levels.empty())
            return total;
        levels.back().cut_at = std::min(levels.back().cut_at, done.cut_at);
        sums.Add(levels.back().sum, total, *done.placed);
    }
}
