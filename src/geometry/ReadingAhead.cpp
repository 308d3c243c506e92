#include "geometry/ReadingAhead.h"

#include "core/BkgndThread.h"
#include "engine/frame/Frame.h"
#include "geometry/Geometry.h"

namespace {

constexpr int MOST_READERS = 3;          // beside the threads for pictures, content and index
constexpr size_t FAR_AHEAD = 32'000'000; // bytes: what is read takes about as much again

} // namespace

void ReadingAhead::Add(std::shared_ptr<Definition> next)
{
    std::lock_guard hold(lock);
    waiting.push_back(std::move(next));
    StartReader();
}

std::unique_ptr<DefinitionBuilder> ReadingAhead::Take(Definition& definition)
{
    std::unique_lock hold(lock);
    if (!waiting.empty() && waiting.front().get() == &definition) {
        waiting.pop_front();
        return nullptr;
    }
    constexpr double FOREVER = 1e9;
    auto done = [&] { return definition.done; };
    while (!done())
        engine::Clock::Wait(changed, hold, FOREVER, done);
    bytes_read -= definition.record.rawdata.size();
    StartReader();
    return std::move(definition.builder);
}

void ReadingAhead::StartReader()
{
    if (waiting.empty() || readers == MOST_READERS || bytes_read > FAR_AHEAD)
        return;
    BkgndThread::Start("reading ahead",
                       [this, owner = thread.geometry.shared_from_this()] { Read(); });
    readers++;
}

void ReadingAhead::Read()
{
    std::unique_lock hold(lock);
    while (!waiting.empty() && bytes_read <= FAR_AHEAD && !thread.IsShutdown()) {
        const auto next = std::move(waiting.front());
        waiting.pop_front();
        bytes_read += next->record.rawdata.size();
        hold.unlock();
        std::unique_ptr<DefinitionBuilder> builder;
        try {
            builder = std::make_unique<DefinitionBuilder>(thread, next->record,
                                                          DefinitionBuilder::Turn::Later);
            builder->Read();
        } catch (...) { // it will be read again in its turn, and fail there if it must
            builder = nullptr;
        }
        hold.lock();
        next->builder = std::move(builder);
        next->done = true;
        changed.notify_all();
    }
    readers--;
}
