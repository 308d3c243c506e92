#include "painting/PaintStroke.h"

#include "link/EditRecords.h"
#include "tools/selecting/SelectionWalks.h"
#include "wire/KSimpleCommand.h"

using namespace engine;

namespace {

Record NameFace(const std::vector<int>& ids) // those of the groups around it, then its own
{
    if (ids.size() == 1) {
        auto record = NewRecord<KPickFace>();
        record->id = ids[0];
        return record;
    }
    auto record = NewRecord<KPickSubface>();
    record->id_list = ids;
    return record;
}

} // namespace

bool PaintStroke::IsLocked(const Picks::SelectGroup& target)
{
    for (auto group = target.ggeom; group != target.topggeom; group = group->Parent())
        if (!group || group->gdef->locked)
            return true;
    return target.IsLocked();
}

bool PaintStroke::Add(const Picks::Pick& target, bool front_side, How how,
                      const Geometry::BVHAccess& access)
{
    const auto opened = access.read_access.CurrentGroup();
    std::shared_ptr<FaceDefinition> face;
    std::shared_ptr<GroupGeometry> group;
    if (auto on_face = std::dynamic_pointer_cast<Picks::SelectOnFace>(target)) {
        face = on_face->face;
    } else if (auto in_group = std::dynamic_pointer_cast<Picks::SelectGroup>(target)) {
        if (!in_group->IsSubgroup(true) || in_group->IsLocked())
            return false;
        if (!how.inside_groups)
            return AddGroup(*in_group, access.read_access);
        if (groups.contains(in_group->topggeom->gdef->group_id) || IsLocked(*in_group))
            return false;
        if (auto inner = std::dynamic_pointer_cast<Picks::SelectOnFace>(in_group->item_select))
            face = inner->face;
        group = in_group->ggeom;
    }
    if (!face)
        return false;
    const auto places = PlacesOf(group, *opened);
    if (!AddFace(*face, front_side, *places))
        return false;
    if (how.contiguous)
        SelectionWalks::PickWholeSurface({face}, group, true,
                                         [&](const std::shared_ptr<FaceDefinition>& next) {
                                             AddFace(*next, front_side, *places);
                                         });
    return true;
}

std::shared_ptr<const PaintStroke::Places>
PaintStroke::PlacesOf(const std::shared_ptr<GroupGeometry>& group, const GroupGeometry& opened)
{
    auto& known = known_places[group.get()];
    if (known)
        return known;
    auto places = std::make_shared<Places>();
    if (group)
        places->groups = PaintedPlaces::Of(group);
    else
        places->paths = {{}};
    for (const auto& one : places->groups)
        places->paths.push_back(PaintedPlaces::PathFrom(opened, *one));
    known = places;
    return places;
}

bool PaintStroke::AddGroup(const Picks::SelectGroup& target, const Geometry::ReadAccess& access)
{
    const GroupDefinition& placed = *target.topggeom->gdef;
    if (placed.group_id == 0 || !groups.insert(placed.group_id).second)
        return false;
    auto record = NewRecord<KPickGroup>();
    record->id = placed.group_id;
    group_records.push_back(record);
    present.insert(placed.material);
    group_shapes.AddBox(Picks::SelectGroup::GetNABounds(access, *target.topggeom, 0), {});
    return true;
}

// A face without an id belongs to a model that has been replaced meanwhile.
bool PaintStroke::AddFace(const FaceDefinition& face, bool front_side, const Places& places)
{
    if (face.entity_id == 0)
        return false;
    Side& side = faces[front_side];
    bool any = false;
    for (std::vector<int> ids : places.paths) {
        ids.push_back(face.entity_id);
        if (!side.named.insert(ids).second)
            continue;
        side.records.push_back(NameFace(ids));
        any = true;
    }
    if (any) {
        present.insert(face.GetSourceMaterial(front_side));
        PaintedPlaces::Draw(face_shapes, face, front_side, places.groups);
    }
    return any;
}

bool PaintStroke::Changes(const std::shared_ptr<SourceMaterial>& paint) const
{
    return std::ranges::any_of(present, [&](const auto& before) { return before != paint; });
}

RecordList PaintStroke::PickRecords() const
{
    const auto& [back, front] = faces;
    RecordList records = back.records;
    if (!records.empty())
        records.push_back(KSimpleCommand::edit_was_from_back());
    records.insert(records.end(), front.records.begin(), front.records.end());
    records.insert(records.end(), group_records.begin(), group_records.end());
    return records;
}

void PaintStroke::Draw(Ref<Material> face_color, Ref<Material> group_color,
                       Ref<Material> highlight) const
{
    face_shapes.BuildMesh(face_color, highlight);
    group_shapes.BuildMesh(group_color, highlight);
}
