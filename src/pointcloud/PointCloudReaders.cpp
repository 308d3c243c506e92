/*
 * Gets a cloud's files by path. The network reader asks the desktop and keeps each answer in a
 * map, where GotData fills it in, wakes the threads in ReadAllBytes and runs what WhenArrived has
 * left there. Such functions run after the lock is released, so they may call the reader again.
 * The local reader just reads from the folder.
 */
#include "pointcloud/PointCloudReaders.h"

#include "engine/frame/Frame.h"
#include "engine/platform/Files.h"

using namespace engine;

PointCloudNetworkReader::DataAnswer& PointCloudNetworkReader::AnswerTo(const std::string& path)
{
    // The entry itself records that the file was asked for, so a ping and a later read send one
    // request between them.
    const auto [answer, is_new] = data_answers.try_emplace(path);
    if (is_new) {
        auto request = NewRecord<KPointCloudRead>();
        request->basepath = pathname;
        request->relname = path;
        executer(request);
    }
    return answer->second;
}

RawBytes PointCloudNetworkReader::ReadAllBytes(const std::string& path, bool ping_only)
{
    constexpr double FOREVER = 1e9; // Close ends the wait
    std::unique_lock hold(lock);
    if (!closed)
        AnswerTo(path);
    if (ping_only)
        return {};
    auto done = [&] { return closed || data_answers[path].arrived; };
    while (!done())
        Clock::Wait(changed, hold, FOREVER, done);
    if (closed)
        throw ReaderClosed();
    // Takes the bytes out of the map, which frees them there. Reading the same path again sends a
    // new request.
    return data_answers.extract(path).mapped().bytes;
}

void PointCloudNetworkReader::WhenArrived(const std::string& path, std::function<void()> then)
{
    {
        std::lock_guard hold(lock);
        if (closed)
            return;
        DataAnswer& answer = AnswerTo(path);
        if (!answer.arrived) {
            answer.then.push_back(std::move(then));
            return;
        }
    }
    then();
}

void PointCloudNetworkReader::GotData(const std::string& basepath, const std::string& path,
                                      const RawBytes& rawdata)
{
    if (basepath != pathname)
        return; // of an older cloud
    std::vector<std::function<void()>> then;
    {
        std::lock_guard hold(lock);
        // Desktops may send the tree's files ahead. Anything else that nobody has asked for goes.
        if (closed || (!data_answers.contains(path) && !path.ends_with(".hrc")))
            return;
        DataAnswer& answer = data_answers[path];
        answer.arrived = true;
        answer.bytes = rawdata;
        // Takes the functions out, so that a file that comes twice doesn't run them twice.
        then.swap(answer.then);
    }
    changed.notify_all();
    for (const auto& go_on : then)
        go_on();
}

void PointCloudNetworkReader::Close()
{
    {
        std::lock_guard hold(lock);
        // Set under the lock, so that no thread can check it, miss the wake-up and then go to
        // sleep.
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
