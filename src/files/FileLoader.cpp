#include "files/FileLoader.h"

#include "core/CheckFinite.h"
#include "core/SceneLoader.h"
#include "core/Timed.h"
#include "engine/frame/Log.h"
#include "engine/platform/Numbers.h"
#include "files/ModelFileReader.h"
#include "link/NetworkConn.h"
#include "model/Model.h"

using engine::Path;
using engine::Task;

namespace {

RunState<engine::TaskHandle> opening;

NetworkConn& Hub()
{
    return *SceneLoader::Get<NetworkConn>();
}

// Everything that follows goes into the model that this record begins.
void PrepareFirst(QCommand& clear)
{
    constexpr size_t BOUNDS = 6, VALUES = 5, SUPPORT_FLAGS = 4;
    if (clear.transform.size() < BOUNDS || !CheckFinite::IsFinite(std::span(clear.transform)) ||
        !CheckFinite::IsFinite(std::span(clear.v)))
        throw engine::BadRecord("Invalid file format");
    clear.v.resize(std::max(clear.v.size(), VALUES));
    clear.v[SUPPORT_FLAGS] = engine::ToInt(clear.v[SUPPORT_FLAGS]) |
                             NetworkConn::ESF_EDIT_NATIVE_GROUP | NetworkConn::ESF_MATERIAL_EXTRA;
    clear.history.clear(); // of a temporary model, which would only be filled anew
}

std::shared_ptr<Geometry> ShownModel()
{
    return SceneLoader::Get<Model>()->geometry;
}

void ShowThatPartsMayLack(const Path& path)
{
    NetworkConn::ShowMessageBox(
        {.title = "Incomplete file",
         .text = "The file '" + path.string() +
                 "' doesn't say that its model is complete. You see what is there."});
}

Task HandOver(Path path)
{
    constexpr double SLICE = 1 / 18.0;               // seconds
    std::weak_ptr<Geometry> expected = ShownModel(); // and from the first record on its own
    ModelFileReader file(path);
    auto record = file.Next();
    if (!record)
        throw engine::BadRecord("truncated file");
    PrepareFirst(*record);
    co_await engine::NextFrame();
    for (double start = Timed::realtimeSinceStartup(); record; record = file.Next()) {
        if (Timed::realtimeSinceStartup() - start >= SLICE) {
            co_await engine::NextFrame();
            start = Timed::realtimeSinceStartup();
        }
        if (ShownModel() != expected.lock()) // another local one, too, which the link lets pass
            throw engine::BadRecord("another model was opened while this file was being read");
        Hub().ProcessLoadingCommandFromStandalone(*record);
        if (record->cmd == "clearmodel")
            expected = ShownModel();
    }
    if (file.MayLackParts())
        ShowThatPartsMayLack(path);
}

void ShowFailure(const Path& path, const std::string& reason)
{
    Hub().EndBrokenLoad();
    NetworkConn::ShowMessageBox(
        {.title = "Error",
         .is_red = true,
         .text = "Failed to open file '" + path.string() + "'.\n\n" + reason});
}

Task Open(Path path, std::function<void()> done)
{
    std::string failure;
    try {
        Task all = HandOver(path);
        co_await all;
        *opening = {}; // what `done` opens doesn't stop this one
        done();
    } catch (const std::filesystem::filesystem_error& error) { // nothing of ours has failed
        failure = error.code().message();
        engine::Log::Warning("can't open " + path.string() + ": " + failure);
    } catch (const std::exception& error) {
        engine::Log::Exception();
        failure = error.what();
    }
    if (!failure.empty())
        ShowFailure(path, failure);
}

} // namespace

void FileLoader::OpenFile(const Path& path, std::function<void()> done)
{
    SceneLoader::StopCustomCoroutine(*opening);
    *opening = SceneLoader::StartCustomCoroutine(Open(path, std::move(done)));
}
