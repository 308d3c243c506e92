#pragma once
// Nodes whose points are in memory but don't show. When they become too many, those that came first
// lose their points. Any thread; a node's own lock is taken before the cache's, never after it.

#include <cstdint>
#include <vector>

#include "pointcloud/Node.h"
#include "pointcloud/Queues.h"

class V2Cache {
public:
    explicit V2Cache(uint32_t maxPoints) : maxPoints(maxPoints) {}

    // Under the node's lock; it becomes the newest. One that doesn't fit at all loses its points.
    // Gives back the nodes that had to leave: let go of the node's lock, then call DropPoints.
    [[nodiscard]] std::vector<Node*> Insert(Node& node);
    void DropPoints(const std::vector<Node*>& evicted); // unless they are in use again
    void Withdraw(Node& node);
    uint64_t PointCount() const;

private:
    void WithdrawLocked(Node& node);

    const uint32_t maxPoints;
    mutable std::mutex lock; // guards what follows
    RandomAccessQueue<Node*> queue;
    uint64_t cachePointCount = 0;
};
