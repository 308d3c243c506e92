#include "vrui/PelmoraVRManager.h"

#include "engine/frame/Frame.h"
#include "engine/scene/Template.h"
#include "engine/xr/Xr.h"
#include "vrui/CameraDefaultKeys.h"
#include "vrui/Controller.h"
#include "vrui/DialogInput.h"
#include "vrui/Pelmora.h"

using namespace engine;

// What all managers share

PelmoraVRManager::ControllerState& PelmoraVRManager::NewControllerState(Controller& controller)
{
    return controller.GetAdditionalData(ctrl_states);
}

void PelmoraVRManager::FixCameraCullingMask()
{
    for (auto& camera : all_cameras())
        camera->culling_mask &= ~(3u << 29);
}

void PelmoraVRManager::UpdateControllerComponentColors()
{
    for (auto& controller : Pelmora::GetControllers())
        if (controller && controller->UsesComponentColors())
            controller->GetAdditionalData(component_colors).ApplyTo(controller->transform);
}

void PelmoraVRManager::SetComponentColor(Controller& controller, int component, Color color)
{
    controller.GetAdditionalData(component_colors).SetComponentColor(component, color);
}

void PelmoraVRManager::FadeToColor(Color color, float time)
{
    auto cameras = all_cameras();
    if (cameras.empty())
        return;
    if (!manual_screen_fade)
        manual_screen_fade = std::make_unique<ManualScreenFade>();
    manual_screen_fade->FadeToColor(cameras, color, time);
}

// A headset

namespace {
bool Finite(const HandState& hand)
{
    float sum = hand.position.x + hand.position.y + hand.position.z + hand.rotation.x +
                hand.rotation.y + hand.rotation.z + hand.rotation.w + hand.trigger + hand.stick.x +
                hand.stick.y;
    return std::isfinite(sum);
}
} // namespace

Pelmora_UnityXRManager::Pelmora_UnityXRManager()
{
    auto rigs = FindAll<XrRig>();
    if (rigs.empty())
        throw std::runtime_error("the scene has no XR rig");
    xrrig = rigs[0]->object;
    head_transform = rigs[0]->camera->transform;
    camerarig_transform = rigs[0]->transform;
    FixCameraCullingMask();
}
Pelmora_UnityXRManager::~Pelmora_UnityXRManager()
{
    if (before_render)
        Frame::before_render.Remove(*before_render);
}
std::vector<Ref<Camera>> Pelmora_UnityXRManager::all_cameras() const
{
    return xrrig ? std::vector{xrrig->Get<XrRig>()->camera} : std::vector<Ref<Camera>>();
}
void Pelmora_UnityXRManager::InitializeControllers()
{
    if (before_render)
        return;
    before_render = Frame::before_render.Add([this] {
        if (!xrrig)
            return;
        Pelmora::_OnNewPosesApplied();
        UpdateControllerComponentColors();
    });
}
ControllerModel Pelmora_UnityXRManager::GetControllerModel(Controller&) const
{
    return ControllerModel::OculusTouch;
}

bool Pelmora_UnityXRManager::GetControllerTransforms(Ref<SceneObject>& left,
                                                     Ref<SceneObject>& right)
{
    if (!xrrig)
        return false;
    auto drivers = xrrig->Below<PoseDriver>(true);
    if (drivers.size() < 2 || drivers[0]->transform->ChildCount() == 0 ||
        drivers[1]->transform->ChildCount() == 0)
        return false;
    left = drivers[0]->transform->Child(0)->object;
    right = drivers[1]->transform->Child(0)->object;
    return true;
}

bool Pelmora_UnityXRManager::UpdateControllerState(Controller& controller, ControllerState& state)
{
    HandState hand = TheDevice().Hand(controller.index());
    if (!hand.tracked || !Finite(hand))
        return false;
    state.trigger_variable_pressure = hand.trigger;
    state.touchpad_or_joystick_position = hand.stick;
    state.trigger_pressed = hand.trigger_button;
    state.grip_pressed = hand.grip;
    state.touchpad_pressed = hand.primary;
    state.menu_pressed = hand.secondary;
    return true;
}

void Pelmora_UnityXRManager::HapticPulse(Controller& controller, int duration_micro_sec)
{
    TheDevice().Pulse(controller.index(), float(duration_micro_sec) / 500, 1.0f / 36);
}

Vector2 Pelmora_UnityXRManager::GetPlayAreaSize() const
{
    Vector2 size(0);
    for (Vector3 corner : TheDevice().Boundary())
        size = glm::max(size, glm::abs(Vector2(corner.x, corner.z)));
    return size;
}

// No headset

Pelmora_MissingManager::Pelmora_MissingManager()
{
    Ref<SceneObject> head;
    if (auto camera = Camera::Main()) {
        head = camera->object;
        head->transform->SetLocalPosition({0, 1.6f, 0});
    } else {
        head = SceneObject::Create("MissingVR");
        head->tag = "MainCamera";
        head->Add<Camera>()->near_plane = 0.01f;
        head->transform->SetLocalPosition({-0.2642838f, 0.9111297f, 1.138175f});
        head->transform->SetLocalRotation(Euler({9.576f, 166.8f, 0}));
    }
    head->Add<CameraDefaultKeys>();
    head->Add<PopupVRInputModule>()->enableRealMouseWhenGameObjectAlive = head;
    head_transform = camerarig_transform = head->transform;
    for (auto& driver : FindAll<PoseDriver>()) // no hands without a headset
        driver->object->SetActive(false);
}
bool Pelmora_MissingManager::GetControllerTransforms(Ref<SceneObject>&, Ref<SceneObject>&)
{
    return false;
}
bool Pelmora_MissingManager::UpdateControllerState(Controller&, ControllerState&)
{
    throw std::logic_error("there are no controllers without a headset");
}
std::optional<std::string> Pelmora_MissingManager::GetStartupErrorMessage() const
{
    return "No compatible VR headset detected.\n\nConnect it now and restart this program to try "
           "again.";
}
