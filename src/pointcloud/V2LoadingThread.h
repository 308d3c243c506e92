#pragma once
// Loads the points of nodes in the order in which their files come, on a thread of its own. All are
// asked for at once, and one that never comes holds up no other.

#include <atomic>

#include "core/TwoEndedQueue.h"
#include "pointcloud/V2Cache.h"

class V2LoadingThread {
public:
    explicit V2LoadingThread(V2Cache& cache) : cache(cache) {}

    // The traversal's thread, which has marked the node as loading.
    void ScheduleForLoading(Node& node);

    void Begin() { running = true; } // before each Run
    void Run();                      // until Stop or Close
    void Stop();                     // any thread, once for each Run
    void Close();                    // any thread, for good

private:
    void Load(Node& node);

    V2Cache& cache;
    std::atomic<bool> running = false;
    // Whose files have come; null: the end of a run. Files may still come when this one has gone.
    const std::shared_ptr<TwoEndedQueue<Node*>> loadingQueue =
        std::make_shared<TwoEndedQueue<Node*>>();
};
