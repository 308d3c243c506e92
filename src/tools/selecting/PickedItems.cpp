#include "tools/selecting/PickedItems.h"

#include "core/Pieces.h"
#include "tools/snapping/Selection.h"

PickedItems PickedItems::Of(const std::vector<Picks::Pick>& picks)
{
    PickedItems items;
    for (const Picks::Pick& one : picks) {
        if (auto edge = one->IfEdge())
            items.edges.insert(edge->AsEdge());
        else if (auto on_face = one->IfFace()) {
            if (on_face->face)
                items.faces.insert(on_face->face);
        } else if (auto group = one->IfGroup()) {
            if (group->topggeom)
                items.groups.insert(group->topggeom);
        }
    }
    return items;
}

bool PickedItems::SameAs(const PickedItems& other) const
{
    auto same = [](const auto& a, const auto& b) {
        return a.size() == b.size() &&
               std::all_of(a.begin(), a.end(), [&](const auto& one) { return b.contains(one); });
    };
    return same(faces, other.faces) && same(edges, other.edges) && same(groups, other.groups);
}

std::vector<Picks::Pick> PickedItems::AsPicks(const Geometry::ReadAccess& access,
                                              const PickedItems& except) const
{
    const size_t most = edges.size() + faces.size() + groups.size();
    const Pieces::Use pieces(most > MANY);
    std::vector<Picks::Pick> picks;
    picks.reserve(most);
    for (const SymEdge& edge : edges)
        if (!except.edges.contains(edge))
            picks.push_back(Selection::TurnToSelection(edge.v1, edge.v2, 0.5));
    for (const auto& face : faces)
        if (!except.faces.contains(face))
            picks.push_back(Selection::TurnToSelection(face));
    for (const auto& group : groups)
        if (!except.groups.contains(group))
            if (auto pick = Selection::_TurnToSelection(access, group, nullptr))
                picks.push_back(std::move(pick));
    return picks;
}
