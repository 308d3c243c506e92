#include "geometry/SpatialIndexThread.h"

#include "core/Offered.h"
#include "geometry/AbstractGeometry.h"
#include "geometry/Geometry.h"
#include "geometry/ILoadingScreen.h"

void SpatialIndexThread::Start(std::shared_ptr<Geometry> owner, std::function<void()> ended)
{
    BkgndThread::Start("spatial index",
                       [this, owner = std::move(owner), ended = std::move(ended)]() mutable {
                           Th_UpdateBVHTree();
                           owner.reset();
                           ended();
                       });
}

void SpatialIndexThread::Insert(std::shared_ptr<const AbstractGeometryList> geoms, size_t start)
{
    num_groups++;
    queue_bvhtree.Enqueue({Operation::Insert, std::move(geoms), start, {}});
}

void SpatialIndexThread::Remove(AbstractGeometryList geoms)
{
    queue_bvhtree.Enqueue({Operation::Remove, {}, 0, std::move(geoms)});
}

void SpatialIndexThread::FlushPendingRemoves()
{
    queue_bvhtree.Enqueue({Operation::FlushPendingRemoves, {}, 0, {}});
}

void SpatialIndexThread::CycleDone()
{
    queue_bvhtree.Enqueue({Operation::CycleDone, {}, 0, {}});
}

void SpatialIndexThread::Finish()
{
    queue_bvhtree.Close();
}

void SpatialIndexThread::Th_UpdateBVHTree()
{
    while (auto record = queue_bvhtree.BlockDequeue())
        engine::Guarded([&] {
            std::unique_lock hold(geometry.bvhtree_rwlock);
            Run(std::move(*record));
        });
}

void SpatialIndexThread::Run(UpdateBVHTree record)
{
    switch (record.operation) {
    case Operation::Insert:
        Th_AddBVHTree(std::move(record));
        break;
    case Operation::Remove:
        Th_RemoveScattered(std::move(record.leaving));
        break;
    case Operation::FlushPendingRemoves:
        bvh_tree.FlushPendingRemoves();
        break;
    case Operation::CycleDone:
        if (auto screen = Offered<ILoadingScreen>())
            screen->Th_BVHTreeComplete();
        break;
    }
}

// A model arrives in some order of space, which would make a poor tree. So the groups that wait go
// in at random.
void SpatialIndexThread::Th_AddBVHTree(UpdateBVHTree first)
{
    BVH::ObjectsAdder adder(bvh_tree);
    std::vector<UpdateBVHTree> pending;
    pending.push_back(std::move(first));
    while (true) {
        for (auto* next = queue_bvhtree.TryPeek(); next && next->operation == Operation::Insert;
             next = queue_bvhtree.TryPeek())
            pending.push_back(std::move(*queue_bvhtree.BlockDequeue()));

        std::swap(pending[Random(pending.size())], pending.back());
        const UpdateBVHTree batch = std::move(pending.back());
        pending.pop_back();
        const auto& geoms = *batch.rendered_geoms;
        engine::Guarded([&] {
            adder.AddObjects(static_cast<int>(geoms.size() - batch.start), [&](int i) {
                return std::shared_ptr<BVHNodeBase>(geoms[batch.start + i]);
            });
        });
        num_groups_processed++;
        engine::Guarded([&] { // or what is pending would be lost
            if (auto screen = Offered<ILoadingScreen>())
                screen->Th_SetBVHTreeEstimate(num_groups_processed, num_groups);
        });

        if (pending.empty() || queue_bvhtree.Closed())
            return;
        geometry.bvhtree_rwlock.LetReadersIn();
    }
}

// In the same scattered order as insertion.
void SpatialIndexThread::Th_RemoveScattered(AbstractGeometryList leaving)
{
    if (leaving.empty())
        return;
    size_t c = Random(leaving.size());
    for (size_t i = leaving.size(); i > 0; i--) {
        const size_t k = c % i;
        if (auto leaf = std::move(leaving[k])) {
            if (leaf->IsMarked())
                bvh_tree.PendingRemoveObject(std::move(leaf));
            else
                bvh_tree.RemoveObject(*leaf);
        }
        leaving[k] = std::move(leaving[i - 1]);
        c = 2 * k + 1;
    }
}

size_t SpatialIndexThread::Random(size_t limit)
{
    random_state = random_state * 6364136223846793005u + 1442695040888963407u;
    return (random_state >> 33) % limit;
}
