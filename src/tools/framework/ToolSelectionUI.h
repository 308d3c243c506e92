#pragma once
// The toolbox: which tool each hand holds, the panel of icons from which it is chosen, and the
// update slots. Tools sit on their icons and are active once a model has loaded.
//
// A press on the touchpad opens the panel round the hand, a curved sheet of icons; the hand moves
// over it, and takes what it is at when the press ends. Its flat layout has X to the right and Y
// up, in units of a metre at a toolbox size of 100 %.
//
// Main thread.

#include <deque>
#include <set>
#include <unordered_map>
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
    static void ReportTool(const Controller& ctrl, const std::string& tool_name);
    engine::Ref<ToolBase> GetSelectedTool() const;
};

class ToolSelectionUI : public engine::Component, public UpdateSlots {
public:
    using Icons = std::vector<engine::Ref<GrayTool>>;
    static constexpr float CURVING_EFFECT = 0.5f; // radius of the sheet

    // ── Set in the template ──
    engine::Ref<engine::SceneObject> textHint;               // the label: a text on a picture
    engine::Ref<engine::Shader> customShader;                // of icons, in place of "Lit"
    engine::Ref<engine::SceneObject> grayToolConnectingLine; // a rod, as O_Cylinder's
    engine::Ref<PopupMenu> popupMenuPrefab;
    engine::Ref<engine::SceneObject> disabledMarkerPrefab;
    engine::Ref<engine::Material> toolGhostMaterial;

    // ── What the hands hold ──
    Icons grayedTools; // the top-level icons; their places are the numbers of their tools
    bool tools_activated = false;
    bool show_selection = false; // some hand holds an editing tool
    ToolController& GetToolController(Controller& ctrl);
    std::vector<ToolController*> GetToolControllers(); // of the hands that have one
    engine::Ref<ToolBase> GetTool(int index) const;
    engine::Ref<ToolBase> GetTool(Controller& ctrl) { return GetToolController(ctrl).tool; }
    engine::Ref<GrayTool> GetGrayTool(Controller& ctrl);

    void StartupActivate();   // the first model has loaded
    void StartupDeactivate(); // a new model begins
    void ActivateTools();
    void DeactivateTools();
    void ReactivateTools();
    void ToolCancel(); // of all hands
    void ChangeSelectedTool(Controller& controller, GrayTool& icon);
    void ChooseViewOnlyTools();
    void UpdateAllowedActions();
    void ModelWasUpdated(bool orient_anim_only);
    static bool CanShowMenuNow();

    // ── What people have switched off ──
    bool custom_disabled_tools_mode = false;
    std::set<std::string> custom_disabled_tools; // by their display names
    bool DisableQuickMaterials() const
    {
        return custom_disabled_tools_mode && custom_disabled_tools.contains("Quick Materials");
    }

    // ── The open toolbox ──
    bool IsOpen() const { return !menuOptions.empty(); }
    const Icons& MenuOptions() const { return menuOptions; } // the top-level ones, then the others
    const GrayTool* HoveredIcon() const;
    // Shows every icon as accessible to the callback, as if the toolbox were open.
    void BuildTemporaryMenuOptions(const std::function<void(const Icons&)>& callback);
    // The look of an undo or redo icon: what it takes back, made smaller.
    static void AddSmallerIconInsideUndoRedo(GrayTool& icon,
                                             engine::Ref<engine::SceneObject> smallerIconPrefab);
    static void RefreshSoon(); // in the next fixed step
    // From the flat layout to the curved sheet.
    static engine::Vector3 GetCurvingEffect(engine::Vector2 p, engine::Quaternion& rotation);
    static float GetControllerMainEulerAngle(const Controller& controller); // degrees
    void SerializeOverlays(ISerialization& ser) const;

    void OnStart() override;
    void OnFixedStep() override;

private:
    int FindDefaultTool();
    void AdjustContextForTools();

    void Gt_onToolBoxDown(Controller& controller);
    void Gt_onToolBoxDrag(Controller& controller);
    void Gt_onToolBoxUp(Controller& controller);
    void Gt_onMenuClick(Controller& controller);
    void LeaveToolBox();
    void MoveToolboxToFixedPosition(const Controller& controller);
    engine::Vector3 MoveToolbox(const Controller& controller);
    void GrowToolboxIcons();
    engine::Vector3 ComputeShiftFromFixedToolbox(const Controller& controller) const;
    std::optional<int> FindHovered(engine::Vector3 hover_point) const;

    void AdjustGrayTool(GrayTool& icon);
    void ChangeMaterialsToCustomShader(engine::SceneObject& icon);
    void ShowGrayedTools(bool force_all_enabled);
    void HideGrayedTools();
    void ShowLabel(const GrayTool& icon);
    void ShowCursor(Controller& controller);
    void FinalizeMarkedInaccessible(bool force_all_enabled);
    void MakeGrayToolInaccessible(GrayTool& icon, bool inaccessible);

    std::deque<ToolController> ctrl_info;
    Icons menuOptions; // empty: the toolbox is closed
    std::optional<int> selected_menu_option;
    engine::Ref<engine::Transform> cursor_transform; // of the hovered tool, at the hand
    engine::Vector2 shift{0};                        // the point of the flat layout under the hand
    engine::Vector3 previousControllerPos{0};
    bool toolbox_fixed_in_space = false;
    Timed::Time toolbox_initial_time;
    uint64_t label_moves = 0;
    std::unordered_map<uint64_t, engine::Ref<engine::Material>> mat_mapping;
    engine::Ref<engine::SceneObject> console;
};
BOOST_DESCRIBE_STRUCT(ToolSelectionUI, (engine::Component),
                      (textHint, customShader, grayToolConnectingLine, popupMenuPrefab,
                       disabledMarkerPrefab, toolGhostMaterial))
