#include "geometry/RenderedGroups.h"

#include "geometry/GroupGeometry.h"

bool RenderedGroups::Contains(const GroupGeometry& ggeom) const
{
    const size_t place = ggeom.place_in_rendered_groups;
    return place < places.size() && places[place].lock().get() == &ggeom;
}

void RenderedGroups::Add(const std::shared_ptr<GroupGeometry>& ggeom)
{
    if (Contains(*ggeom))
        return;
    if (places.size() >= 16 && places.size() > 2 * count) { // close the gaps now and then
        std::vector<std::weak_ptr<GroupGeometry>> kept;
        for (auto& place : places)
            if (auto present = place.lock()) {
                present->place_in_rendered_groups = kept.size();
                kept.push_back(std::move(place));
            }
        places = std::move(kept);
        count = places.size();
    }
    ggeom->place_in_rendered_groups = places.size();
    places.push_back(ggeom);
    count++;
}

void RenderedGroups::Remove(GroupGeometry& ggeom)
{
    if (!Contains(ggeom))
        return;
    places[ggeom.place_in_rendered_groups].reset();
    count--;
}

void RenderedGroups::Clear()
{
    places.clear();
    count = 0;
}

std::vector<std::shared_ptr<GroupGeometry>> RenderedGroups::All() const
{
    std::vector<std::shared_ptr<GroupGeometry>> all;
    all.reserve(count);
    for (auto& place : places)
        if (auto present = place.lock())
            all.push_back(std::move(present));
    return all;
}
