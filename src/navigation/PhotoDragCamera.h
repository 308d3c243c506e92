#pragma once
// The icon of a camera that stands somewhere: a hand that comes to it sees its frame, and moves the
// camera with the trigger, or with the grip while the other hand works. Main thread.

#include "navigation/T_Photo.h"
#include "tools/framework/PerUse.h"

class PhotoDragCamera : public ToolBase {
public:
    // ── Set in the template ──
    engine::Ref<engine::Material> thinHighlightMaterial, hoverHighlightMaterial,
        dragHighlightMaterial;

    // Whose camera this icon stands for. Without a material: the thin one.
    void SetInitialControllerAndHighlight(Controller& ctrl,
                                          engine::Ref<engine::Material> highlight_material);

    bool HandleHover(Controller& ctrl) override;
    void HandleDrag(Controller& follow_ctrl, engine::Ref<Controller> other_ctrl) override;
    void HandleAccept() override;
    void HandleCancel() override;
    bool AlwaysStopAfterTriggerRelease() override { return true; }
    bool LocalToolGripDown(Controller& ctrl) override;
    Modes EditToolMode() const override { return {false, false}; }
    std::vector<PopupMenuItem> ToolMenuCommands(Controller& ctrl) override
    {
        return T_Photo::CommonMenuCommands(ctrl);
    }

private:
    static constexpr float SHIFT_FRAME_UPWARDS = 0.1f; // metres

    void AddOverlay(engine::Ref<engine::Material> highlight_material);
    void StartDragging(const Controller& ctrl);
    static void DragNow(const Controller& initial_ctrl, const Controller& follow_ctrl);
    static void DraggingTracker(const Controllers& controllers);

    engine::Ref<Controller> initial_ctrl;
    PerUse<T_Photo::Pose> at_start{*this}; // of the camera, in the model
};
BOOST_DESCRIBE_STRUCT(PhotoDragCamera, (ToolBase),
                      (thinHighlightMaterial, hoverHighlightMaterial, dragHighlightMaterial))
