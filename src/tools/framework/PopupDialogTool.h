#pragma once
// The tool of a dialog that stands beside the model: while a hand is inside the dialog's colliders,
// the tool driver gives it to this tool, and it works the dialog.

#include "tools/framework/ToolBase.h"
#include "vrui/PopupDialogCanvas.h"

class PopupDialogTool : public ToolBase {
public:
    engine::Ref<PopupDialogCanvas> pdc;

    bool HandleHover(Controller& controller) override;
    void HandleCancel() override;
    void HandleAccept() override;
    void HandleDrag(Controller& follow_ctrl, engine::Ref<Controller> other_ctrl) override;
    bool AlwaysStopAfterTriggerRelease() override { return true; }
    void HandleClickToolBoxButton() override { StopAllTrackers(); }
    Modes EditToolMode() const override { return {false, false}; }
    std::string GetStatToolName() const override { return pdc->dialog_tool_name; }
    bool LocalToolGripDown(Controller& controller) override;
    ETouchpadHighlight TouchpadHighlight(Controller& controller) override;
    bool EnableMenuButton() override { return false; }

    static void StopTracker(Controller& ctrl); // it leaves the dialog that it is over
    static void StopAllTrackers();
    // The thumb scrolls a list at which the hand points.
    static void HandleScrollingFromAfar(Controller& ctrl, PopupDialogCanvas& pdc,
                                        engine::Ref<engine::SceneObject> target);

private:
    static void ActivateLeavingTracker();
    static void LeavingTracker(const Controllers& controllers);

    engine::Ref<Controller> follow_ctrl; // of the current press
};
BOOST_DESCRIBE_STRUCT(PopupDialogTool, (ToolBase), (pdc))

// Adds the tool to a dialog's canvas, and makes all colliders below lead to it.
void AddDialogTool(PopupDialogCanvas& canvas);
