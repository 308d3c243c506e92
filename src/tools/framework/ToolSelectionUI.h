#pragma once
// The toolbox: which tool each hand holds, the panel of icons from which it is chosen, and the
// update slots. Tools sit on their icons and are active once a model has loaded. Main thread.

#include <deque>
#include <vector>

#include "core/SceneLoader.h"
#include "engine/scene/Template.h"
#include "tools/framework/GrayTool.h"
#include "tools/framework/ToolBase.h"
#include "tools/framework/UpdateSlots.h"
#include "vrui/PopupMenu.h"

struct ToolController { // what one hand holds
    engine::Ref<Controller> ctrl;
    int selected_tool = 0;           // number of a top-level icon
    engine::Ref<ToolBase> tool;      // none while the tools are off
    engine::Ref<ToolBase> prev_tool; // told last that this hand has it

    void ActivateTool();
    void ForceSwitching() { prev_tool = nullptr; }
    void Cancel();
    void DeactivateTool();
    void SetSelectedTool(int index, const std::string& tool_name);
};

class ToolSelectionUI : public engine::Component, public UpdateSlots {
public:
    // ── Set in the template ──
    engine::Ref<PopupMenu> popupMenuPrefab;

    std::vector<engine::Ref<GrayTool>> grayedTools; // the top-level icons; their places are numbers
    bool tools_activated = false;
    bool show_selection = false; // some hand holds an editing tool

    ToolController& GetToolController(Controller& ctrl);
    std::vector<ToolController*> GetToolControllers(); // of the hands that have one
    engine::Ref<ToolBase> GetTool(int index) const;

    void StartupActivate();   // the first model has loaded
    void StartupDeactivate(); // a new model begins
    void ActivateTools();
    void DeactivateTools();
    void ReactivateTools();
    void ToolCancel(); // of all hands
    void ChangeSelectedTool(Controller& controller, GrayTool& icon);
    void UpdateAllowedActions();
    void ModelWasUpdated(bool orient_anim_only) {}
    static bool CanShowMenuNow();

    void OnStart() override;

private:
    void AdjustContextForTools();
    std::deque<ToolController> ctrl_info;
};
BOOST_DESCRIBE_STRUCT(ToolSelectionUI, (engine::Component), (popupMenuPrefab))
