#pragma once
// Keeps the spatial index in step with the placed groups, on a thread of its own, so that building
// the model never waits for it. It works under the index's write lock, and lets readers in after
// each group. Whatever is queued after insertions happens after them.

#include <atomic>
#include <memory>

#include "core/BVH.h"
#include "core/BkgndThread.h"
#include "core/TwoEndedQueue.h"
#include "geometry/GroupGeometry.h"

class Geometry;

class SpatialIndexThread {
public:
    SpatialIndexThread(Geometry& geometry, BVH& bvh_tree) : geometry(geometry), bvh_tree(bvh_tree)
    {
    }
    // The thread shares in owning the geometry until it ends.
    void Start(std::shared_ptr<Geometry> owner, std::function<void()> ended);

    // ── Any thread ──

    // Leaves from `start` on; empty slots are skipped.
    void Insert(std::shared_ptr<const AbstractGeometryList> geoms, size_t start);
    void Remove(AbstractGeometryList geoms); // marked ones stay until FlushPendingRemoves
    void FlushPendingRemoves();
    void CycleDone();                        // tells the loading screen
    void StartCounting() { num_groups = 0; } // a new cycle, for the progress shown
    void Finish();                           // after the group at hand; the rest is dropped

private:
    enum class Operation { Insert, Remove, FlushPendingRemoves, CycleDone };
    struct UpdateBVHTree {
        Operation operation;
        std::shared_ptr<const AbstractGeometryList> rendered_geoms; // to insert
        size_t start = 0;
        AbstractGeometryList leaving; // to remove
    };
    void Th_UpdateBVHTree();
    void Run(UpdateBVHTree record);
    void Th_AddBVHTree(UpdateBVHTree first);
    void Th_RemoveScattered(AbstractGeometryList leaving);
    size_t Random(size_t limit);

    Geometry& geometry;
    BVH& bvh_tree;
    TwoEndedQueue<UpdateBVHTree> queue_bvhtree;
    std::atomic<int> num_groups = 0; // queued in this cycle
    int num_groups_processed = 0;    // since the thread began
    uint64_t random_state = 1;
};
