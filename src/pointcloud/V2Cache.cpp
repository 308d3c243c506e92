/*
 * Keeps nodes' points up to a total count and evicts those inserted longest ago. Insert only picks
 * the evicted nodes; DropPoints then frees their points.
 */
#include "pointcloud/V2Cache.h"

namespace {
// The count of a cached node doesn't change, so it can be read without the node's lock.
uint64_t CountOf(const Node& node)
{
    return uint64_t(node.pointCount);
}
} // namespace

std::vector<Node*> V2Cache::Insert(Node& node)
{
    std::vector<Node*> evicted;
    std::lock_guard hold(lock);
    // A node that is here already would be counted twice, and Enqueue would throw.
    WithdrawLocked(node);
    // With a limit of 100 and nodes of 60 and 30, inserting 20 evicts the 60 and leaves 50.
    while (cachePointCount + CountOf(node) > maxPoints && !queue.IsEmpty()) {
        evicted.push_back(queue.Dequeue());
        cachePointCount -= CountOf(*evicted.back());
    }
    if (CountOf(node) > maxPoints) {
        node.ForgetPoints();
    } else {
        queue.Enqueue(&node);
        cachePointCount += CountOf(node);
    }
    return evicted;
}

void V2Cache::DropPoints(const std::vector<Node*>& evicted)
{
    for (Node* node : evicted) {
        std::lock_guard hold(node->lock);
        // Since its eviction the node may have come into use or back into the cache.
        if (node->HasDisplayObjects() || node->offered)
            continue;
        std::lock_guard hold_queue(lock);
        if (!queue.Contains(node))
            node->ForgetPoints();
    }
}

void V2Cache::Withdraw(Node& node)
{
    std::lock_guard hold(lock);
    WithdrawLocked(node);
}

void V2Cache::WithdrawLocked(Node& node)
{
    if (!queue.Contains(&node))
        return;
    queue.Remove(&node);
    cachePointCount -= CountOf(node);
}

uint64_t V2Cache::PointCount() const
{
    std::lock_guard hold(lock);
    return cachePointCount;
}
