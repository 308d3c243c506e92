#include "geometry/ContentCount.h"

#include <unordered_set>

#include "geometry/WithSubgroups.h"

namespace {

struct Counts {
    using Total = ComponentDefinition::CDefInfo;

    static std::optional<Total> Known(const ComponentDefinition& cdef)
    {
        return cdef.InfoStatistics();
    }
    static std::optional<Total> Own(const ComponentDefinition& cdef)
    {
        if (!cdef.face_edge_definitions)
            return std::nullopt;
        Total own;
        std::unordered_set<SymEdge> of_faces; // neighbours share them
        for (const auto& fedef : *cdef.face_edge_definitions) {
            if (!fedef)
                continue;
            if (!fedef->IfFace()) {
                ++own.edges;
                continue;
            }
            ++own.faces;
            fedef->ForEachEdge([&](const SymEdge& edge) { of_faces.insert(edge); }, false);
        }
        own.edges += decltype(own.edges)(of_faces.size());
        return own;
    }
    static void Add(Total& sum, const Total& inner, const GroupDefinition&)
    {
        sum.faces += inner.faces;
        sum.edges += inner.edges;
    }
    static Total Finish(const Total& sum) { return sum; }
    static void Keep(ComponentDefinition& cdef, const Total& total)
    {
        cdef.KeepInfoStatistics(total);
    }
};

} // namespace

ComponentDefinition::CDefInfo CountContent(ComponentDefinition& cdef)
{
    return WithSubgroups(cdef, Counts());
}
