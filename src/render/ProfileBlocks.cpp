/*
 * Each group keeps the ids of its edges in two shared lists, so that it can be taken out or partly
 * renewed without a search through the others. Numbers given back by Unregister are used again.
 * The shared lists change only under the lock, and each change raises the flag that tells the
 * reader to look again.
 */
#include "render/ProfileBlocks.h"

#include <algorithm>
#include <ranges>

int ProfileBlocks::Register(const EdgesBlock& edges)
{
    if (free_numbers.empty()) {
        blocks.emplace_back();
        // Number 1 stands for blocks[0], which leaves 0 free for a group that has no registration.
        free_numbers.push_back(int(blocks.size()));
    }
    const int number = free_numbers.back();
    free_numbers.pop_back();
    std::lock_guard hold(lock);
    Add(blocks[number - 1], edges);
    return number;
}

void ProfileBlocks::Unregister(int number)
{
    // The slot is emptied but stays in place, so the numbers of other groups remain valid.
    const Block block = std::exchange(blocks.at(number - 1), {});
    free_numbers.push_back(number);
    std::lock_guard hold(lock);
    Remove(block.static_ids, block.dynamic_ids);
}

template <class F>
static std::vector<int> TakeOut(std::vector<int>& ids, F goes)
{
    // Stable, so that the ids taken out keep the order in which they were added; Remove relies on
    // it when it goes backwards.
    const auto end = std::stable_partition(ids.begin(), ids.end(), std::not_fn(goes));
    const std::vector<int> taken(end, ids.end());
    ids.erase(end, ids.end());
    return taken;
}

void ProfileBlocks::Renew(int number, const Question& goes, const EdgesBlock& found)
{
    Block& block = blocks.at(number - 1);
    const auto old_static = TakeOut(block.static_ids, [&](int id) {
        const ProfileEdge& edge = static_edges.Get<0>(id);
        return goes(edge.v1, edge.v2 - edge.v1);
    });
    const auto old_dynamic = TakeOut(block.dynamic_ids, [&](int id) {
        const ProfileCandidate& edge = dynamic_edges.Get<0>(id);
        return goes(edge.v1, edge.v2_minus_v1);
    });
    std::lock_guard hold(lock); // the search goes without, for only this thread changes them
    Remove(old_static, old_dynamic);
    Add(block, found);
}

void ProfileBlocks::Add(Block& block, const EdgesBlock& edges)
{
    for (const ProfileEdge& edge : edges.static_edges)
        block.static_ids.push_back(static_edges.Add(edge));
    for (const ProfileCandidate& edge : edges.dynamic_edges)
        block.dynamic_ids.push_back(dynamic_edges.Add(edge));
    changed = true;
}

// The last ones first: they mostly lie at the end of the lists, where nothing has to move.
void ProfileBlocks::Remove(const std::vector<int>& static_ids, const std::vector<int>& dynamic_ids)
{
    for (int id : static_ids | std::views::reverse)
        static_edges.Remove(id);
    for (int id : dynamic_ids | std::views::reverse)
        dynamic_edges.Remove(id);
    changed = true;
}
