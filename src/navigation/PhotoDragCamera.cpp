#include "navigation/PhotoDragCamera.h"

#include "core/SceneLoader.h"
#include "navigation/PhotoImageFrame.h"
#include "tools/framework/ToolSelectionUI.h"

using namespace engine;

ENGINE_COMPONENT(PhotoDragCamera)

namespace {

struct Dragged {
    Vector3 position{0};                 // of the camera, seen from the hand that drags it
    Quaternion rotation{1, 0, 0, 0};     // against that hand
    std::deque<Ref<Controller>> gripped; // by each hand: whose camera; or none
};
RunState<Dragged> dragged;

ToolSelectionUI& Toolbox()
{
    return *SceneLoader::Get<ToolSelectionUI>();
}

} // namespace

void PhotoDragCamera::SetInitialControllerAndHighlight(Controller& ctrl,
                                                       Ref<Material> highlight_material)
{
    initial_ctrl = &ctrl;
    if (!highlight_material)
        highlight_material = thinHighlightMaterial;
    for (auto& renderer : object->Below<MeshRenderer>()) {
        auto& materials = renderer->materials;
        const bool has_one = !materials.empty() && (materials.back() == thinHighlightMaterial ||
                                                    materials.back() == hoverHighlightMaterial ||
                                                    materials.back() == dragHighlightMaterial);
        if (!has_one)
            materials.emplace_back();
        materials.back() = highlight_material;
    }
}

void PhotoDragCamera::AddOverlay(Ref<Material> highlight_material)
{
    T_Photo::Pose above = T_Photo::FetchSavedPosition(*initial_ctrl);
    above.position = ShiftUpwards(above.position, above.rotation, SHIFT_FRAME_UPWARDS);
    FindTool<T_Photo>()->AddImageFrameOverlay(*initial_ctrl, above, highlight_material);
}

bool PhotoDragCamera::HandleHover(Controller& ctrl)
{
    if (!initial_ctrl) {
        CustomHint(ctrl, "other controller disappeared");
        return false;
    }
    AddOverlay(hoverHighlightMaterial);
    CustomHint(ctrl, "move camera");
    if (!PressDown(ctrl))
        return false;
    StartDragging(ctrl);
    at_start.Begin(T_Photo::FetchSavedPosition(*initial_ctrl));
    return true;
}

// ── Dragging ──

void PhotoDragCamera::StartDragging(const Controller& ctrl)
{
    const Quaternion hand = GetRot(ctrl);
    const T_Photo::Pose camera = T_Photo::FetchSavedPosition(*initial_ctrl);
    dragged->rotation = glm::conjugate(hand) * camera.rotation;
    dragged->position = glm::conjugate(camera.rotation) * Vector3(camera.position - GetPos(ctrl));
    Toolbox().SetUpdateEvent(UpdateEventNum::POPUPDLGTOOL, {});
}

void PhotoDragCamera::DragNow(const Controller& initial_ctrl, const Controller& follow_ctrl)
{
    const Quaternion rotation = GetRot(follow_ctrl) * dragged->rotation;
    T_Photo::SavePosition(initial_ctrl,
                          {GetPos(follow_ctrl) + Vector3d(rotation * dragged->position), rotation});
}

void PhotoDragCamera::HandleDrag(Controller& follow_ctrl, Ref<Controller>)
{
    if (!initial_ctrl) {
        Cancel();
        return;
    }
    DragNow(*initial_ctrl, follow_ctrl);
    AddOverlay(dragHighlightMaterial);
}

void PhotoDragCamera::HandleAccept()
{
    PhotoImageFrame::DontShowUpNextFrame();
}

void PhotoDragCamera::HandleCancel()
{
    if (!at_start)
        return;
    if (initial_ctrl)
        T_Photo::SavePosition(*initial_ctrl, *at_start);
    PhotoImageFrame::DontShowUpNextFrame();
}

// ── By the grip ──

bool PhotoDragCamera::LocalToolGripDown(Controller& ctrl)
{
    if (!initial_ctrl)
        return false;
    if (ctrl.GetAdditionalData(dragged->gripped) == initial_ctrl)
        return true;
    dragged->gripped.clear();
    ctrl.GetAdditionalData(dragged->gripped) = initial_ctrl;
    StartDragging(ctrl);
    Toolbox().SetUpdateEvent(UpdateEventNum::DRAGCAMERA, DraggingTracker, true,
                             [] { dragged->gripped.clear(); });
    return true;
}

void PhotoDragCamera::DraggingTracker(const Controllers& controllers)
{
    bool any = false;
    for (auto& ctrl : controllers) {
        Ref<Controller>& owner = ctrl->GetAdditionalData(dragged->gripped);
        if (owner && ctrl->isReady() && ctrl->gripPressed()) {
            DragNow(*owner, *ctrl);
            any = true;
        } else {
            owner = nullptr;
        }
    }
    if (!any)
        Toolbox().SetUpdateEvent(UpdateEventNum::DRAGCAMERA, {});
}
