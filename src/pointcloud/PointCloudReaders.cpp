#include "pointcloud/PointCloudReaders.h"

#include "engine/frame/Frame.h"
#include "engine/platform/Files.h"

using namespace engine;

RawBytes PointCloudNetworkReader::ReadAllBytes(const std::string& path, bool ping_only)
{
    constexpr double FOREVER = 1e9; // Close ends the wait
    std::unique_lock hold(lock);
    if (!closed && !data_answers.contains(path)) {
        auto request = NewRecord<KPointCloudRead>();
        request->basepath = pathname;
        request->relname = path;
        data_answers[path];
        executer(request);
    }
    if (ping_only)
        return {};
    auto done = [&] { return closed || data_answers[path].arrived; };
    while (!done())
        Clock::Wait(changed, hold, FOREVER, done);
    if (closed)
        throw ReaderClosed();
    return data_answers.extract(path).mapped().bytes;
}

void PointCloudNetworkReader::GotData(const std::string& basepath, const std::string& path,
                                      const RawBytes& rawdata)
{
    if (basepath != pathname)
        return; // of an older cloud
    {
        std::lock_guard hold(lock);
        // Desktops may send the tree's files ahead. Anything else that nobody has asked for goes.
        if (closed || (!data_answers.contains(path) && !path.ends_with(".hrc")))
            return;
        data_answers[path] = {true, rawdata};
    }
    changed.notify_all();
}

void PointCloudNetworkReader::Close()
{
    {
        std::lock_guard hold(lock);
        closed = true;
    }
    changed.notify_all();
}

RawBytes PointCloudLocalReader::ReadAllBytes(const std::string& path, bool ping_only)
{
    if (ping_only)
        return {};
    return RawBytes(ReadFile(Path(pathname) / path));
}
