/*
 * Runs a photo camera for each hand while the tool hovers: HandleHover shows the frame, and a
 * press of the trigger takes the picture at once, without a drag. The state shared by the static
 * methods holds the mode, the frame's message and a pose for each hand, kept both in the model and
 * in the room. A fixed camera is read from that saved pose, while a camera in the hand or on the
 * headset overwrites it in each call of AddImageFrameOverlay.
 */
#include "navigation/T_Photo.h"

#include "core/SceneLoader.h"
#include "model/Model.h"
#include "navigation/PhotoDragCamera.h"
#include "navigation/PhotoImageFrame.h"
#include "vrui/InProgress.h"
#include "vrui/Pelmora.h"

using namespace engine;

ENGINE_COMPONENT(T_Photo)

namespace {

constexpr float FRAME_ABOVE_HAND = 0.09f; // metres

struct SavedPos { // of one hand's camera; one side counts, the other one follows it
    bool saved = false;
    bool last_from_world = false; // the room's side counts
    T_Photo::Pose in_model, in_world;
};
struct CameraState {
    int mode = 0;
    T_Photo::TextOverride text_override = T_Photo::TextOverride::None;
    std::deque<SavedPos> saved_positions;
};
RunState<CameraState> camera;

T_Photo::Pose ToWorld(const T_Photo::Pose& pose)
{
    const Transform& root = *ToolBase::model().transform;
    return {Vector3d(root.PointToWorld(Vector3(pose.position))), root.Rotation() * pose.rotation};
}

T_Photo::Pose ToModel(const T_Photo::Pose& pose)
{
    const Transform& root = *ToolBase::model().transform;
    // The conjugate is the inverse of a unit quaternion, so this undoes ToWorld, up to rounding.
    return {Vector3d(root.PointToLocal(Vector3(pose.position))),
            glm::conjugate(root.Rotation()) * pose.rotation};
}

} // namespace

int T_Photo::mode()
{
    return camera->mode;
}

void T_Photo::SetMode(int mode)
{
    camera->mode = mode;
    camera->text_override = TextOverride::None;
}

void T_Photo::HandleClickToolBoxButton()
{
    camera->text_override = TextOverride::None;
}

// ── Where it is ──

T_Photo::Pose T_Photo::FetchCurrentImageFrameLocation(const Controller& ctrl)
{
    const Quaternion rotation = GetRot(ctrl);
    return {ShiftUpwards(GetPos(ctrl), rotation, FRAME_ABOVE_HAND), rotation};
}

// Takes a pose in the model; the room's side is worked out from where the model is now. Which side
// counts stays as it was.
void T_Photo::SavePosition(const Controller& ctrl, const Pose& pose)
{
    SavedPos& saved = ctrl.GetAdditionalData(camera->saved_positions);
    saved.saved = true;
    saved.in_model = pose;
    saved.in_world = ToWorld(pose);
}

T_Photo::Pose T_Photo::FetchSavedPosition(const Controller& ctrl, std::optional<bool> from_world)
{
    SavedPos& saved = ctrl.GetAdditionalData(camera->saved_positions);
    if (!saved.saved)
        SavePosition(ctrl, FetchCurrentImageFrameLocation(ctrl));
    // The side that counts is kept and the other worked out anew, so a camera in the room gets a
    // new place in the model whenever the model has moved. A switch to the room starts from
    // in_world as the last save or fetch left it.
    saved.last_from_world = from_world.value_or(saved.last_from_world);
    if (saved.last_from_world)
        saved.in_model = ToModel(saved.in_world);
    else
        saved.in_world = ToWorld(saved.in_model);
    return saved.in_model;
}

Ref<PhotoImageFrame> T_Photo::AddImageFrameOverlay(Controller& ctrl, const Pose& pose,
                                                   Ref<Material> highlight_material)
{
    auto frame = OverlayPointer(pose.position, pose.rotation, imageFramePrefab)
                     ->object->Get<PhotoImageFrame>();
    const int hfov = PhotoSettings::GetHorizontalFieldOfView();
    frame->SetActiveText(mode(), camera->text_override,
                         hfov == PhotoSettings::DEFAULT_HFOV ? 0 : hfov);
    frame->UpdateHorizontalFieldOfView(hfov);

    if (mode() & Fixed) {
        // Mode 6 (Fixed and WorldSpace) passes true and holds the camera in the room; mode 2
        // passes false and holds it in the model.
        const Pose saved = FetchSavedPosition(ctrl, bool(mode() & WorldSpace));
        auto icon = OverlayPointer(saved.position, saved.rotation, cameraIconPrefab);
        icon->object->Get<PhotoDragCamera>()->SetInitialControllerAndHighlight(ctrl,
                                                                               highlight_material);
        const Pose in_world = ToWorld(saved);
        frame->SetGlobalPositionOfCamera(Vector3(in_world.position), in_world.rotation);
    } else if (mode() & WorldSpace) {
        const Transform& head = *Pelmora::GetHeadTransform();
        // The head's pose is in the room, but SavePosition expects one in the model. Saving it in
        // each call means that a later change to a fixed mode leaves the camera where the head was
        // last.
        SavePosition(ctrl, ToModel({Vector3d(head.Position()), head.Rotation()}));
        frame->SetGlobalPositionOfCamera(head.Position(), head.Rotation());
    } else {
        SavePosition(ctrl, pose);
        frame->ClearLocalPositionOfCamera();
    }
    return frame;
}

// ── In the hand ──

bool T_Photo::HandleHover(Controller& ctrl)
{
    ProcessDefaultControllerWheelOnHover(ctrl);
    if (mode() & Video) {
        CustomHint(ctrl, "unsupported: recording videos on Quest");
        InProgress::MARK(ctrl);
        return false;
    }
    auto frame = AddImageFrameOverlay(ctrl, FetchCurrentImageFrameLocation(ctrl), {});
    frame->HackHideFrame();
    CustomHint(ctrl, {.hint = "take picture", .joystick_hint = "field of view"});
    if (PressDown(ctrl)) {
        // Compares both bits, because WorldSpace alone is the headset: 4 gives true, 6 is a camera
        // fixed in the room and gives false.
        const bool on_headset = (mode() & PLACEMENT) == WorldSpace;
        camera->text_override = frame->TakePhoto(on_headset).value_or(TextOverride::PhotoError);
    }
    return false;
}

void T_Photo::MoveScrollWheel(Controller&, bool up)
{
    constexpr int STEP = 3; // degrees
    const int changed = PhotoSettings::GetHorizontalFieldOfView() + (up ? -STEP : STEP);
    // A step past a limit is dropped whole, not cut to the limit.
    if (changed >= PhotoSettings::MIN_HFOV && changed <= PhotoSettings::MAX_HFOV)
        PhotoSettings::SetHorizontalFieldOfView(changed);
}

bool T_Photo::HandleCustomJoystick(Controller&, bool, float& sensitivity)
{
    sensitivity = 0.4f;
    return false; // the usual wheel, only finer
}
