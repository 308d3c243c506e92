#pragma once
// Shows the point cloud that the desktop sends, one at a time, in the model. Its files stay with
// the desktop and are fetched as they are needed. Main thread.

#include <optional>

#include "navigation/IScan.h"
#include "pointcloud/ComputeBufMeshConfiguration.h"
#include "pointcloud/PointCloudLoader.h"
#include "tools/framework/GrayTool.h"
#include "tools/selecting/IUpperCommands.h"
#include "wire/QCommand.h"

class ToolSelectionUI;

class PointCloudStarter : public engine::Component, public IPointCloudButton, public IScan {
public:
    // ── Set in the template ──
    engine::Ref<engine::SceneObject> modelPointCloudPrefab; // with the cloud's three components
    engine::Ref<GrayTool> pointCloudGrayPrefab;

    // Of the cloud that shows; none: there is no cloud.
    engine::Ref<ComputeBufMeshConfiguration> mesh_config() const { return shown_config; }

    struct NewCloud {
        std::string name;    // of its folder, as the desktop knows it
        uint32_t budget = 0; // points that show at once
        float radius = 0;
        bool keeps_coordinates = false; // else it is centred on the model's origin
    };
    void CommandPointCloud(const QCommand& command); // waits until the model is whole
    void CommandPointCloudData(const QCommand& command);
    void ClearPointCloud();

    // ── IPointCloudButton ──
    engine::Ref<GrayTool> Icon() const override { return icon; }
    bool IsDisplayingPointCloud() const override { return bool(mesh_config()); }

    std::optional<engine::Bounds> Box() const override; // IScan

    void OnCreated() override;
    void OnDestroyed() override;

private:
    void AddGrayTool(ToolSelectionUI& toolbox);
    void Show(const NewCloud& cloud);

    engine::Ref<ComputeBufMeshConfiguration> shown_config;
    engine::Ref<GrayTool> icon;
    engine::Event<>::Token model_begins = 0;
};
BOOST_DESCRIBE_STRUCT(PointCloudStarter, (engine::Component),
                      (modelPointCloudPrefab, pointCloudGrayPrefab))
