#include "tools/selecting/SelectionGrowth.h"

#include "core/BkgndThread.h"
#include "core/FreeInBackground.h"
#include "core/Pieces.h"
#include "core/RunState.h"
#include "tools/snapping/ClosestFinder.h"
#include "tools/snapping/Selection.h"

namespace {

struct Growth {
    BkgndThread::Dispatcher dispatcher;
    std::shared_ptr<std::atomic<bool>> wanted = std::make_shared<std::atomic<bool>>(false);
};
RunState<Growth> growth;

// Faces first, and nothing that is selected already. Edges know their faces at once: menus ask for
// those of all that are selected.
std::vector<Picks::Pick> NewPicks(const Geometry::BVHAccess& access, const PickedItems& found,
                                  const PickedItems& selected, FunctionRef<bool()> goes_on)
{
    const size_t most = found.faces.size() + found.edges.size();
    const Pieces::Use pieces(most > PickedItems::MANY);
    std::vector<Picks::Pick> picks;
    picks.reserve(most);
    for (const auto& face : found.faces)
        if (!selected.faces.contains(face))
            picks.push_back(Selection::TurnToSelection(face));
    for (const SymEdge& edge : found.edges)
        if (!selected.edges.contains(edge) && goes_on()) {
            auto pick = Selection::TurnToSelection(edge.v1, edge.v2, 0.5);
            NewClosestFinder::CompleteEdgeFEGeoms(access, *pick);
            pick->GetSides();
            picks.push_back(std::move(pick));
        }
    return picks;
}

} // namespace

void SelectionGrowth::Begin(Walk walk)
{
    GiveUp();
    const auto geometry = Selection::geometry();
    if (!geometry)
        return;
    const auto wanted = growth->wanted = std::make_shared<std::atomic<bool>>(true);
    const auto& selected = Selection::Current().currently_selected;
    growth->dispatcher.Schedule([geometry, walk = std::move(walk), wanted,
                                 selected = selected.ToArray(), version = selected.Version()] {
        std::vector<Picks::Pick> picks;
        {
            auto access = geometry->WaitBVHAccess();
            auto goes_on = [&] { return wanted->load(); };
            picks = NewPicks(*access, walk(*access, goes_on), PickedItems::Of(selected), goes_on);
        }
        if (picks.empty())
            return;
        SceneLoader::OneShotEvent(
            [wanted, version,
             picks = FreedInBackground<std::vector<Picks::Pick>>(std::move(picks))] {
                if (!*wanted)
                    return;
                auto& now = Selection::Current().currently_selected;
                if (now.Version() == version)
                    now.AddRange(std::move(*picks));
            });
    });
}

void SelectionGrowth::GiveUp()
{
    *growth->wanted = false;
}
