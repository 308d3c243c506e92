#pragma once
// Turns a sky picture of one's own: while the trigger is held, the sky follows the hand. A grid on
// the floor shows the horizon. The page on the model's look starts it. Main thread.

#include <functional>
#include <optional>

#include "render/SkyboxPicker.h"
#include "tools/framework/ToolBase.h"

class T_PickSkyOrientation : public ToolBase {
public:
    // ── Set in the template ──
    engine::Ref<engine::Material> hoverLineMat, dragLineMat, groundLineMat;

    std::function<void()> reenable; // at the end of the use: brings the dialog back
    void Setup() { grab.reset(); }  // before each use

    void HandleDrag(Controller& follow_ctrl, engine::Ref<Controller> other_ctrl) override;
    bool ContinueDragAfterAccept(Controller&, engine::Ref<Controller>) override { return true; }
    void HandleCancel() override;
    Modes EditToolMode() const override { return {false, false}; }
    bool EnableMenuButton() override { return false; }

    // How a sky would lie whose middle is there, in the world. Up is a positive pitch.
    static SkyboxPicker::Orientation GetSkyboxPosition(engine::Vector3 forward);

private:
    void DrawGround() const;

    struct Grab {
        SkyboxPicker::Orientation initial_position, initial_click_at; // of the sky, of the hand
    };
    std::optional<Grab> grab; // while the trigger is held
};
BOOST_DESCRIBE_STRUCT(T_PickSkyOrientation, (ToolBase), (hoverLineMat, dragLineMat, groundLineMat))
