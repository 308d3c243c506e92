/*
 * Runs the registered draw callbacks for a camera just before it culls, then sets its clip planes.
 * The callbacks and the far distance are shared by all these components, while each listens for
 * its own camera.
 */
#include "tools/overlays/DrawMeshCamera.h"

#include "core/SceneLoader.h"
#include "engine/frame/Frame.h"
#include "engine/scene/Template.h"
#include "model/Model.h"

using namespace engine;

ENGINE_COMPONENT(DrawMeshCamera)

namespace {

struct State {
    std::vector<DrawMeshCamera::DrawMeshesForCamera> draw_meshes_for_camera;
    float far_clip_plane = 1000;
    int valid_frame = -1; // in which that was computed
};
RunState<State> shared;

float FarClipPlane() // once a frame for all cameras
{
    // Stores the current frame while comparing the previous one, so only the first camera in a
    // frame computes; -1 makes the very first call do so.
    if (std::exchange(shared->valid_frame, Frame::Number()) != Frame::Number())
        shared->far_clip_plane =
            DrawMeshCamera::FarDistance(SceneLoader::Get<Model>()->GetWorldBoundsIncludingY0());
    return shared->far_clip_plane;
}

} // namespace

void DrawMeshCamera::AddDrawMeshes(DrawMeshesForCamera draw)
{
    EnsureDrawMeshesRunning();
    shared->draw_meshes_for_camera.push_back(std::move(draw));
}
void DrawMeshCamera::EnsureDrawMeshesRunning()
{
    // Without a main camera nothing is added here, but the callback still joins the list.
    if (auto head = Camera::Main(); head && !head->object->Get<DrawMeshCamera>())
        head->object->Add<DrawMeshCamera>();
}

float DrawMeshCamera::FarDistance(const Bounds& world_bounds)
{
    constexpr float AT_LEAST = 1000, BEYOND = 1.5f;
    // Bounds from (-600, 0, 0) to (300, 0, 800) give (600, 0, 800), a length of 1000 and a far
    // plane of 1500.
    const Vector3 farthest = glm::max(glm::abs(world_bounds.Min()), glm::abs(world_bounds.Max()));
    const float far_plane = BEYOND * glm::length(farthest);
    return std::isfinite(far_plane) ? std::max(far_plane, AT_LEAST) : AT_LEAST;
}

void DrawMeshCamera::OnCreated()
{
    // The event reports every camera, hence the comparison. The handler holds this, so OnDestroyed
    // has to remove it.
    listening = Camera::before_cull.Add([this](Camera& camera) {
        if (camera.object == object)
            BeforeCull(camera);
    });
}
void DrawMeshCamera::OnDestroyed()
{
    Camera::before_cull.Remove(listening);
}

void DrawMeshCamera::BeforeCull(Camera& camera)
{
    const auto draws = shared->draw_meshes_for_camera; // one may add another
    for (auto& draw : draws)
        Guarded([&] { draw(camera); });
    if (!dontChangeNearClipPlane)
        camera.near_plane = 0.01f;
    camera.far_plane = FarClipPlane();
}
