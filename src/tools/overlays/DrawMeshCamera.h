#pragma once
// On each camera that shows the model: lets others draw for it just before it culls, and lets it
// see as far as the model reaches. Main thread.

#include <functional>

#include "engine/gpu/Camera.h"
#include "render/ZozeRevezu.h"

class DrawMeshCamera : public engine::Component, public IDrawsModel {
public:
    using DrawMeshesForCamera = std::function<void(engine::Camera&)>;

    bool dontChangeNearClipPlane = false; // set in the template

    // In order of adding, for the whole run.
    static void AddDrawMeshes(DrawMeshesForCamera draw);
    static void EnsureDrawMeshesRunning(); // the head's camera gets one
    // How far to see, from the corner of the world's bounds that lies farthest from its middle.
    static float FarDistance(const engine::Bounds& world_bounds);

    void OnCreated() override;
    void OnDestroyed() override;

private:
    void BeforeCull(engine::Camera& camera);
    uint64_t listening = 0;
};
BOOST_DESCRIBE_STRUCT(DrawMeshCamera, (engine::Component), (dontChangeNearClipPlane))
