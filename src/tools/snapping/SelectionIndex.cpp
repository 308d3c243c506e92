#include "tools/snapping/SelectionIndex.h"

using engine::Vector3;

SelectionIndex::SelectionIndex(const std::vector<Picks::Pick>& selected)
{
    for (int i = 0; i < int(selected.size()); ++i) {
        const Picks::Select& pick = *selected[size_t(i)];
        if (auto edge = pick.IfEdge())
            edges.push_back({Vector3((edge->p1 + edge->p2) * 0.5), i});
        else if (const void* thing = FaceOrGroup(pick))
            faces_and_groups.emplace(thing, i);
    }
}

const void* SelectionIndex::FaceOrGroup(const Picks::Select& pick)
{
    if (auto on_face = pick.IfFace())
        return on_face->face.get();
    if (auto group = pick.IfGroup())
        return group->topggeom.get();
    return nullptr;
}

int SelectionIndex::Find(const Picks::Select& check, const std::vector<Picks::Pick>& selected) const
{
    if (auto edge = check.IfEdge()) {
        const Vector3 middle((edge->p1 + edge->p2) * 0.5);
        const Vector3 size = glm::abs(middle);
        // Wider than what counts as the same edge, since middles are rounded.
        const float near = 2e-5f + 1e-6f * std::max({size.x, size.y, size.z});
        for (const Edge& one : edges) {
            const Vector3 away = glm::abs(one.middle - middle);
            if (away.x < near && away.y < near && away.z < near &&
                selected[size_t(one.place)]->SameAs(check))
                return one.place;
        }
        return -1;
    }
    const void* thing = FaceOrGroup(check);
    const auto found = thing ? faces_and_groups.find(thing) : faces_and_groups.end();
    return found != faces_and_groups.end() ? found->second : -1;
}
