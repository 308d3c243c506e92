#include "vrui/Pelmora.h"

#include "core/ObjectHelpers.h"
#include "core/RunState.h"
#include "engine/scene/Template.h"
#include "engine/xr/Xr.h"
#include "vrui/Controller.h"

using namespace engine;

namespace {

struct State {
    std::unique_ptr<PelmoraVRManager> manager;
    bool controllers_ready = false;
    Ref<SceneObject> left_controller, right_controller;
    Controllers controllers;
};
RunState<State> state;

Ref<SceneObject> InitController(Ref<SceneObject> object, int index)
{
    auto controller = object->Get<Controller>();
    if (!controller)
        controller = object->Add<Controller>();
    controller->_Initialize(index);
    state->controllers.at(size_t(index)) = controller;
    return object;
}

} // namespace

PelmoraVRManager& Pelmora::GetPelmoraVRManager()
{
    if (!state->manager) {
        if (TheDevice().Present())
            state->manager = std::make_unique<Pelmora_UnityXRManager>();
        else
            state->manager = std::make_unique<Pelmora_MissingManager>();
    }
    return *state->manager;
}

void Pelmora::_UseManager(std::unique_ptr<PelmoraVRManager> manager)
{
    state->manager = std::move(manager);
}

const Controllers& Pelmora::GetControllers()
{
    _EnsureStarted();
    return state->controllers;
}
void Pelmora::_EnsureStarted()
{
    if (!state->left_controller || !state->right_controller)
        InitControllers();
}
void Pelmora::InitControllers()
{
    if (!state->controllers_ready) {
        PelmoraVRManager& manager = GetPelmoraVRManager();
        Ref<SceneObject> left, right;
        if (manager.GetControllerTransforms(left, right)) {
            state->controllers.assign(2, {});
            state->left_controller = InitController(left, 0);
            state->right_controller = InitController(right, 1);
            state->controllers_ready = true;
            manager.InitializeControllers();
            return;
        }
    }
    state->controllers.clear();
}
void Pelmora::_InitTests()
{
    state->controllers_ready = false;
    InitControllers();
}

void Pelmora::_OnNewPosesApplied()
{
    Controllers controllers = GetControllers();
    RemoveDrawings();
    if (!controllers.empty())
        Controller::_UpdateAllControllers(controllers);
}

Ref<Transform> Pelmora::GetHeadTransform()
{
    return GetPelmoraVRManager().head_transform;
}
Ref<Transform> Pelmora::GetCameraRigTransform()
{
    return GetPelmoraVRManager().camerarig_transform;
}
std::vector<Ref<Camera>> Pelmora::GetAllCameras()
{
    return GetPelmoraVRManager().all_cameras();
}
void Pelmora::TrySetDefaultCtrlModelActive(Controller& controller, bool active)
{
    GetPelmoraVRManager().TrySetDefaultCtrlModelActive(controller, active);
}
void Pelmora::FadeToColor(Color color, float time)
{
    GetPelmoraVRManager().FadeToColor(color, time);
}
bool Pelmora::TryGetPlayAreaSize(Vector2& size)
{
    size = GetPelmoraVRManager().GetPlayAreaSize();
    return size.x > 0 && size.y > 0;
}
std::optional<std::string> Pelmora::GetStartupErrorMessage()
{
    return GetPelmoraVRManager().GetStartupErrorMessage();
}
