#pragma once
// Reads one cloud's description and tree, on a thread of its own, and hands them to its set.

#include "engine/frame/Task.h"
#include "pointcloud/PointCloudSet.h"

class PointCloudLoader : public engine::Component {
public:
    // ── Set in the template ──
    engine::Ref<DynamicPointCloudSet> setController;
    bool loadOnStart = true;

    std::shared_ptr<IPointCloudReader> cloudReader; // set before it starts

    void LoadPointCloud();
    void OnStart() override;
    void OnDisabled() override;

private:
    static engine::Task SayWhenLate(engine::Ref<PointCloudLoader> loader);
    void GiveUp(const std::string& why); // the cloud goes, and the person reads why
};
BOOST_DESCRIBE_STRUCT(PointCloudLoader, (engine::Component), (setController, loadOnStart))
