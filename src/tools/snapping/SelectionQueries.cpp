#include "tools/snapping/SelectionQueries.h"

#include "link/EditRecords.h"
#include "tools/snapping/Selection.h"

void SelectionQueries::AddPickMsg(const NativeTransform& nat, RecordList& msgs,
                                  const Picks::Pick& sel, bool allow_vertex)
{
    // An id of 0 is that of something which an update has replaced: the desktop knows no such one.
    auto add = [&](auto record, int id) {
        if (id == 0)
            return;
        record->id = id;
        msgs.push_back(record);
    };
    if (auto group = sel->IfGroup()) {
        if (group->topggeom)
            add(NewRecord<KPickGroup>(), group->topggeom->gdef->group_id);
    } else if (auto on_face = sel->IfFace()) {
        if (on_face->face)
            add(NewRecord<KPickFace>(), on_face->face->entity_id);
    } else if (auto edge = sel->IfEdge()) {
        auto record = NewRecord<KPickEdge>();
        record->v1 = nat.Point3a(edge->p1);
        record->v2 = nat.Point3a(edge->p2);
        msgs.push_back(record);
    } else if (auto vertex = sel->IfCorner()) {
        if (!allow_vertex || !vertex->fegeoms || vertex->fegeoms->empty())
            return;
        auto record = NewRecord<KPickVertices>();
        record->v_list = nat.Point3a(vertex->position);
        add(record, vertex->fegeoms->front()->Definition().entity_id);
    }
}

bool SelectionQueries::AnyUnlockedSelection()
{
    const auto& selected = Selection::Current().currently_selected;
    return std::any_of(selected.begin(), selected.end(),
                       [](const Picks::Pick& one) { return !one->IsLocked(); });
}

std::vector<Picks::Pick> SelectionQueries::GetUnlockedSelection()
{
    std::vector<Picks::Pick> unlocked;
    for (const Picks::Pick& one : Selection::Current().currently_selected)
        if (!one->IsLocked())
            unlocked.push_back(one);
    return unlocked;
}

std::vector<std::shared_ptr<GroupGeometry>>
SelectionQueries::EnumUnlockedSelectedComponentInstances()
{
    std::vector<std::shared_ptr<GroupGeometry>> instances;
    for (const Picks::Pick& one : GetUnlockedSelection())
        if (auto group = one->IfGroup())
            if (group->IsComponentInstance())
                instances.push_back(group->topggeom);
    return instances;
}
