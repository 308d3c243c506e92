#pragma once
// A button on the tutorial's stand that leads to another lesson. A hand presses it with the
// trigger. It rests at first, and again once it is pressed, until the desktop has brought the
// lesson.

#include "core/Timed.h"
#include "engine/gpu/Mesh.h"
#include "tools/framework/ToolBase.h"

namespace QuorvaneTutorial {

class PrevNextBtn : public ToolBase {
public:
    // ── Set in the template ──
    engine::Ref<engine::Material> buttonHighlightMat, buttonPressedMat;
    engine::Ref<engine::SceneObject> textGO, dotdotdotGO; // its label, and "..." while it rests
    int deltaLesson = 1;

    bool HandleHover(Controller& ctrl) override;
    void HandleDrag(Controller& follow_ctrl, engine::Ref<Controller> other_ctrl) override;
    void HandleAccept() override;
    bool AlwaysStopAfterTriggerRelease() override { return true; }
    Modes EditToolMode() const override { return {false, false}; }

    void OnStart() override;
    void OnFrame() override;

private:
    void Show(bool label, engine::Ref<engine::Material> material);
    engine::Ref<engine::Renderer> rend;
    engine::Ref<engine::Material> original_mat;
    int button_active = 0; // frames until it counts as left
    bool button_locked = false;
    Timed::Time starting_time; // when it unlocks
};
BOOST_DESCRIBE_STRUCT(PrevNextBtn, (ToolBase),
                      (buttonHighlightMat, buttonPressedMat, textGO, dotdotdotGO, deltaLesson))

} // namespace QuorvaneTutorial
