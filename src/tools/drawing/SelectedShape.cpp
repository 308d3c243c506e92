#include "tools/drawing/SelectedShape.h"

#include <unordered_map>

namespace {

bool IsUsable(const Picks::Pick& item)
{
    return item->IfFace() || item->IfEdge();
}

struct Known { // of this version of the selection
    IdentityToken version;
    bool has_shape = false;
    std::string other_kind; // " group"; empty: there is nothing else
};
const Known& Look()
{
    static RunState<Known> known;
    const auto& selected = Selection::Current().currently_selected;
    if (known->version == selected.Version())
        return *known;
    *known = {.version = selected.Version()};
    for (const Picks::Pick& item : selected)
        if (IsUsable(item))
            known->has_shape = true;
        else if (known->other_kind.empty())
            known->other_kind = item->_GetText(" ");
    return *known;
}

} // namespace

bool SelectedShape::IsThere()
{
    return Look().has_shape;
}

std::string SelectedShape::Refusal(const std::string& action)
{
    const std::string& kind = Look().other_kind;
    return kind.empty() ? "" : "can't " + action + kind;
}

std::vector<Picks::Pick> SelectedShape::Items()
{
    std::vector<Picks::Pick> items;
    for (const Picks::Pick& item : Selection::Current().currently_selected)
        if (IsUsable(item))
            items.push_back(item);
    return items;
}

std::vector<Picks::Pick> SelectedShape::PlacedItems(const Geometry::ReadAccess& access)
{
    std::vector<Picks::Pick> items = Items();
    std::unordered_map<const FaceEdgeDefinition*, Picks::SelectOnFace*> unplaced;
    for (const Picks::Pick& item : items)
        if (auto* on_face = item->IfFace())
            if (on_face->face && !on_face->fgeom)
                unplaced[on_face->face.get()] = on_face;
    if (unplaced.empty())
        return items;
    for (const auto& placed : *access.CurrentGroup()->RenderedGeometries())
        if (placed)
            if (const auto found = unplaced.find(&placed->Definition()); found != unplaced.end())
                found->second->fgeom = std::static_pointer_cast<FaceGeometry>(placed);
    return items;
}
