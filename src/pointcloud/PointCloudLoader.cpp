/*
 * Reads a cloud's description and tree on a background thread and hands them to the set's places.
 * LoadPointCloud registers the loader, starts a task that speaks up if the cloud is late, then
 * starts the thread. A failure travels back as an event, in which GiveUp shows the reason and
 * destroys the object. Disabling the component closes the reader, and a thread that is still
 * waiting then ends through ReaderClosed.
 */
#include "pointcloud/PointCloudLoader.h"

#include <filesystem>

#include "core/SceneLoader.h"
#include "engine/frame/Log.h"
#include "engine/scene/Template.h"
#include "link/NetworkConn.h"
#include "pointcloud/CloudLoader.h"

using namespace engine;

ENGINE_COMPONENT(PointCloudLoader)

namespace {

void LoadHierarchy(const std::shared_ptr<IPointCloudReader>& reader, CloudPlaces& places,
                   CloudPlaces::LoaderId loader)
{
    auto data = std::make_shared<PointCloudMetaData>(CloudLoader::LoadMetaData(reader, false));
    // Comes before the tree is read, because the tree is built from this same data and must get
    // the boxes where they end up.
    places.UpdateBoundingBox(loader, data); // which may move its boxes
    places.AddRootNode(CloudLoader::LoadHierarchyOnly(data));
}

// Tells a missing file from a missing folder: for "a/b/cloud.js" it names the file if "a/b"
// exists, otherwise "a/b" itself. Other failures keep their own text.
std::string Describe(const std::filesystem::filesystem_error& failure)
{
    const auto& file = failure.path1();
    if (failure.code() != std::errc::no_such_file_or_directory)
        return failure.what();
    if (std::filesystem::exists(file.parent_path()))
        return "Could not find file: " + file.string();
    return "Could not find directory: " + file.parent_path().string();
}

} // namespace

void PointCloudLoader::OnStart()
{
    if (loadOnStart)
        LoadPointCloud();
}

void PointCloudLoader::LoadPointCloud()
{
    if (!setController || !cloudReader)
        return;
    auto places = setController->Places();
    const CloudPlaces::LoaderId loader = Id();
    // Must come before the thread starts, as the thread reports to the places under this id.
    places->RegisterController(loader);
    StartTask(Ref<Component>(this), SayWhenLate(Ref(this)));
    const std::string name = "Loader for " + cloudReader->Name();
    // The thread holds its own copies of the places and the reader, so it doesn't need the
    // component to live on. It passes `self` along and leaves the test to the event, since the
    // object may have gone by then.
    BkgndThread::Start(name, [self = Ref(this), name, loader, places, reader = cloudReader] {
        auto give_up = [&](const std::string& why) {
            Log::Error(why + ". " + name);
            SceneLoader::OneShotEvent([self, why] {
                if (self)
                    self->GiveUp(why);
            });
        };
        // The order of the handlers matters: ReaderClosed and filesystem_error are both
        // std::exceptions, so the general handler must be last. Before the others it would report
        // a closed cloud as a failure.
        try {
            LoadHierarchy(reader, *places, loader);
        } catch (const ReaderClosed&) {
        } catch (const std::filesystem::filesystem_error& failure) {
            give_up(Describe(failure));
        } catch (const std::exception& failure) {
            give_up(failure.what());
        }
    });
}

// Nobody gives up: a slow desktop may still send it.
Task PointCloudLoader::SayWhenLate(Ref<PointCloudLoader> loader)
{
    constexpr double PATIENCE = 30; // seconds
    co_await Seconds(PATIENCE);
    if (!loader->setController->Places()->CheckReady())
        NetworkConn::ShowMessageBox(
            {.title = "Point cloud is late",
             .text = "The desktop hasn't sent it yet. If it still comes, it will show.",
             .force_non_modal = true});
}

void PointCloudLoader::GiveUp(const std::string& why)
{
    NetworkConn::ShowMessageBox(
        {.title = "Point cloud can't be shown", .is_red = true, .text = why});
    Destroy(object);
}

void PointCloudLoader::OnDisabled()
{
    if (cloudReader)
        cloudReader->Close();
}
