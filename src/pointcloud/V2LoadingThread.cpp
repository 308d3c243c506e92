#include "pointcloud/V2LoadingThread.h"

#include "engine/frame/Log.h"
#include "pointcloud/CloudLoader.h"

using namespace engine;

void V2LoadingThread::ScheduleForLoading(Node& node)
{
    CloudLoader::WhenPointsArrive(node, [queue = loadingQueue, &node] { queue->Enqueue(&node); });
}

void V2LoadingThread::Run()
{
    try {
        while (auto node = loadingQueue->BlockDequeue()) {
            if (!*node)
                return;
            Load(**node);
        }
    } catch (const ReaderClosed&) {
    }
}

void V2LoadingThread::Load(Node& node)
{
    try {
        if (running) // after Stop the rest of the queue only becomes free to be asked for again
            CloudLoader::LoadPointsForNode(node);
    } catch (const ReaderClosed&) {
        throw;
    } catch (...) {
        Log::Exception();
        // Asked for again, it would fail again. Without points it shows nothing, but its children
        // can.
        std::lock_guard hold(node.lock);
        if (node.pointCount < 0)
            node.SetPoints({});
    }
    std::vector<Node*> evicted;
    {
        std::lock_guard hold(node.lock);
        node.loading = false;
        if (node.HasPointsToRender() && !node.HasDisplayObjects() && !node.offered)
            evicted = cache.Insert(node);
    }
    cache.DropPoints(evicted);
}

void V2LoadingThread::Stop()
{
    running = false;
    loadingQueue->Enqueue(nullptr);
}

void V2LoadingThread::Close()
{
    running = false;
    loadingQueue->Close();
}
