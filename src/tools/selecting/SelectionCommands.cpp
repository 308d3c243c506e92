#include "tools/selecting/SelectionCommands.h"

#include "tools/snapping/Selection.h"

namespace {

const auto& Selected()
{
    return Selection::Current().currently_selected;
}

} // namespace

SelectionCommands::SingleGroup SelectionCommands::SingleSelectedGroup()
{
    if (Selected().Count() != 1 || !Selected()[0]->IsSubgroup(true))
        return {};
    auto group = Selected()[0]->IfGroup();
    return group ? SingleGroup{group->topggeom, group->IsLocked()} : SingleGroup();
}

bool SelectionCommands::IsSelectableGroup(const Picks::Select& sel, bool realgroup, bool unlocked)
{
    return sel.IsSubgroup(realgroup) && !(unlocked && sel.IsLocked());
}

int SelectionCommands::CountSelectedGroups(bool realgroup, bool unlocked)
{
    return int(std::count_if(Selected().begin(), Selected().end(), [&](const Picks::Pick& one) {
        return IsSelectableGroup(*one, realgroup, unlocked);
    }));
}

SelectionCommands::Faces SelectionCommands::CountSelectedFaces()
{
    Faces faces;
    const auto geometry = Selection::geometry();
    if (!geometry)
        return faces;
    auto access = geometry->WaitReadAccess();
    for (const Picks::Pick& one : Selected())
        if (auto on_face = one->IfFace()) {
            ++faces.count;
            if (!faces.any_surface && on_face->face)
                faces.any_surface = on_face->face->ContainsHiddenEdge({});
        }
    return faces;
}

SelectionCommands::Edges SelectionCommands::AnySelectedEdge()
{
    Edges edges;
    const auto geometry = Selection::geometry();
    if (!geometry)
        return edges;
    auto access = geometry->WaitBVHAccess(); // each edge looks for its faces
    for (const Picks::Pick& one : Selected()) {
        auto edge = one->IfEdge();
        if (!edge)
            continue;
        edges.any = true;
        edges.is_part_of_curve = edge->GetSides().is_part_of_curve;
        if (edges.is_part_of_curve)
            break;
    }
    return edges;
}

bool SelectionCommands::AnySelectionAtAll()
{
    return Selection::Current().HasSelection();
}
