#pragma once
// Loads the points of nodes in the order in which they were asked for, on a thread of its own. All
// files are asked for at once, so the desktop works on many while this thread waits for the first.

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
    void Stop();  // any thread, once for each Run; the file that is awaited still comes first
    void Close(); // any thread, for good

private:
    void Load(Node& node);

    V2Cache& cache;
    std::atomic<bool> running = false;
    TwoEndedQueue<Node*> loadingQueue; // null: the end of a run
};
