#include "tools/drawing/HoveredPath.h"

#include "tools/selecting/SelectionWalks.h"

std::optional<SymEdge> HoveredPath::NearestEdge(const Edges& path, const Vector3d& hand)
{
    if (path->empty())
        return std::nullopt;
    if (nearest_search)
        if (const auto answer = nearest_search->TryGetAnswer()) {
            nearest = *answer;
            nearest_search.reset();
        }
    if (!nearest_search)
        nearest_search.emplace([path, hand] { return EdgePath::NearestEdge(*path, hand); });
    return nearest;
}

HoveredPath::Edges HoveredPath::ChainThrough(const SymEdge& edge,
                                             const std::shared_ptr<Geometry>& geometry)
{
    if (chain) {
        if (Edges found = chain->edges.Get(); found->contains(edge))
            return found;
        if (chain->edge == edge)
            return nullptr;
    }
    chain = std::make_shared<Chain>();
    chain->edge = edge;
    chain_search.Schedule([edge, geometry, wanted = std::weak_ptr(chain)] {
        EdgePath::Edges edges{edge};
        auto still_wanted = [&] { return !wanted.expired(); };
        {
            auto access = geometry->WaitBVHAccess();
            for (const SymEdge& way : {edge, edge.Reverse()})
                SelectionWalks::SelectLineExtension(*access, way, edges, true, still_wanted);
        }
        if (const auto result = wanted.lock())
            result->edges.Set(std::move(edges));
    });
    return nullptr;
}
