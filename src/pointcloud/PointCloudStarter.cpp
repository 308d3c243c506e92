/*
 * Turns the desktop's records into one cloud on show. A "point_cloud" record is parsed at once,
 * but the old cloud is cleared and the new one built in a step that NetworkConn runs later;
 * "point_cloud_data" goes straight to the reader of the current cloud. shown_config is the state
 * that ties this together: it is set while a cloud exists, and the other components of the cloud's
 * object are reached through it.
 */
#include "pointcloud/PointCloudStarter.h"

#include <algorithm>
#include <cmath>

#include "core/CheckFinite.h"
#include "core/Offered.h"
#include "core/SceneLoader.h"
#include "link/NetworkConn.h"
#include "model/INavigationSide.h"
#include "pointcloud/PointCloudReaders.h"
#include "tools/framework/ToolSelectionUI.h"
#include "vrui/Pelmora.h"

using namespace engine;

ENGINE_COMPONENT(PointCloudStarter)

namespace {

constexpr double MOST = std::numeric_limits<uint32_t>::max();

// The numbers are the budget, the radius and, if given, a flag that is on above zero: 2000000,
// 0.01, 1 shows two million points of radius 0.01 at the files' own coordinates.
std::optional<PointCloudStarter::NewCloud> Read(const QCommand& command) // none: only clear
{
    if (command.name.empty())
        return std::nullopt;
    if (command.v.size() < 2)
        throw BadRecord("\"point_cloud\" lacks the number of points or their size");
    // The size is tested as a float too: 1e39 is finite as a double but not as a float.
    if (!CheckFinite::IsFinite(command.v) || !std::isfinite(float(command.v[1])))
        throw BadRecord("\"point_cloud\" with numbers that aren't finite");
    // Clamped before the cast, which is undefined for a double out of range: -5 gives 0 and 5e9
    // gives 4294967295.
    return PointCloudStarter::NewCloud{command.name, uint32_t(std::clamp(command.v[0], 0.0, MOST)),
                                       float(command.v[1]),
                                       command.v.size() > 2 && command.v[2] > 0};
}

Task TeleportOutOfWarehouse() // once the first points may be there
{
    co_await Seconds(0.2);
    if (auto navigation = Offered<INavigationSide>())
        navigation->TeleportOutOfWarehouse(0.5f);
}

} // namespace

void PointCloudStarter::OnCreated()
{
    Offer<IPointCloudButton>(this);
    Offer<IScan>(this);
    InboundCommands::Fill("point_cloud", [starter = Ref(this)](const Inbound& in) {
        starter->CommandPointCloud(in.record);
    });
    InboundCommands::Fill("point_cloud_data", [starter = Ref(this)](const Inbound& in) {
        starter->CommandPointCloudData(in.record);
    });
    model_begins = Model::Begins().Add([this] { ClearPointCloud(); });
    AddGrayTool(*SceneLoader::Get<ToolSelectionUI>());
}

void PointCloudStarter::OnDestroyed()
{
    TakeBack<IPointCloudButton>(this);
    TakeBack<IScan>(this);
    // The handler holds a bare this, so it must not outlive the component.
    Model::Begins().Remove(model_begins);
}

// The toolbox collects its icons when it starts.
void PointCloudStarter::AddGrayTool(ToolSelectionUI& toolbox)
{
    icon = Instantiate(pointCloudGrayPrefab, toolbox.transform);
}

// ── Records ──

void PointCloudStarter::CommandPointCloud(const QCommand& command)
{
    // Parsed before the wait, so that a bad record throws to whoever delivered it and leaves the
    // present cloud alone.
    auto cloud = Read(command);
    SceneLoader::Get<NetworkConn>()->DoWhenNotUpdating(
        NetworkConn::DU_STARTPOINTCLOUD, [starter = Ref(this), cloud = std::move(cloud)] {
            starter->ClearPointCloud();
            if (cloud)
                starter->Show(*cloud);
        });
}

void PointCloudStarter::CommandPointCloudData(const QCommand& command)
{
    if (command.names.size() < 2)
        throw BadRecord("\"point_cloud_data\" doesn't name its file");
    // Data can still arrive for a cloud that has been cleared; it is dropped.
    if (!shown_config)
        return;
    const auto& reader = shown_config->object->Get<PointCloudLoader>()->cloudReader;
    reader->GotData(command.names[0], command.names[1], command.rawdata);
}

// ── The cloud ──

void PointCloudStarter::ClearPointCloud()
{
    if (shown_config)
        Destroy(shown_config->object);
    shown_config = nullptr;
}

std::optional<Bounds> PointCloudStarter::Box() const
{
    const auto places =
        shown_config ? shown_config->object->Get<DynamicPointCloudSet>()->Places() : nullptr;
    // Asking can itself move the clouds, if their last box has just come in. There is no box until
    // all the trees are there.
    if (!places || !places->CheckReady())
        return std::nullopt;
    return places->OverallTightBoundingBox().GetBoundsObject();
}

void PointCloudStarter::Show(const NewCloud& cloud)
{
    constexpr uint64_t ALWAYS_CACHED = 5'000'000;
    const auto model = SceneLoader::Get<Model>();
    const auto hub = SceneLoader::Get<NetworkConn>();
    auto object = Instantiate(modelPointCloudPrefab, model->transform);
    Model::SetNoTransform(*object->transform);

    auto loader = object->Get<PointCloudLoader>();
    // The reader is chosen once for each cloud, by the connection at this moment.
    if (hub->RealLocalConnection())
        loader->cloudReader = std::make_shared<PointCloudLocalReader>(cloud.name);
    else
        loader->cloudReader = std::make_shared<PointCloudNetworkReader>(
            cloud.name, hub->GetThreadedOperationExecuter());

    auto set = object->Get<DynamicPointCloudSet>();
    // These have to be set before the set starts, since its OnStart copies the budget and the
    // cache size into the renderer's settings.
    set->moveCenterToTransformPosition = !cloud.keeps_coordinates;
    set->pointBudget = cloud.budget;
    // Summed in 64 bits, then capped: a budget of 1000000 gives 7000000, while the largest budget
    // would come to 8594934590 and is cut to 4294967295.
    set->cacheSizeInPoints =
        uint32_t(std::min(ALWAYS_CACHED + 2 * uint64_t(cloud.budget), uint64_t(MOST)));
    if (const auto cameras = Pelmora::GetAllCameras(); !cameras.empty())
        set->userCamera = cameras[0];

    // From here on the cloud counts as displayed, though its points are still to come.
    shown_config = object->Get<ComputeBufMeshConfiguration>();
    shown_config->pointRadius = cloud.radius;
    StartTask(model, TeleportOutOfWarehouse());
}
