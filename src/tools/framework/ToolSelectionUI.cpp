// What each hand holds, and when tools are on. The panel of icons is in Toolbox.cpp.

#include "tools/framework/ToolSelectionUI.h"

#include "core/Offered.h"
#include "core/SentrySdk.h"
#include "engine/platform/Numbers.h"
#include "geometry/Geometry.h"
#include "model/Model.h"
#include "tools/framework/ISnapping.h"
#include "tools/framework/IUpperTools.h"
#include "tools/framework/ToolDriver.h"
#include "tools/framework/ToolsChoiceDialog.h"
#include "tools/overlays/DrawMeshCamera.h"
#include "tools/overlays/StaticGroupFrames.h"
#include "vrui/ConsoleViewer.h"
#include "vrui/Pelmora.h"

using namespace engine;

ENGINE_COMPONENT(ToolSelectionUI)

// ── What a hand holds ──

void ToolController::ActivateTool()
{
    tool = GetSelectedTool();
    if (tool == prev_tool)
        return;
    prev_tool = tool;
    if (tool)
        tool->SwitchToToolOnController(*ctrl);
}
void ToolController::Cancel()
{
    if (tool)
        tool->Cancel();
}
void ToolController::DeactivateTool()
{
    Cancel();
    tool = nullptr;
}
void ToolController::SetSelectedTool(int index, const std::string& tool_name)
{
    if (index == selected_tool)
        return;
    selected_tool = index;
    ReportTool(*ctrl, tool_name);
}
void ToolController::ReportTool(const Controller& ctrl, const std::string& tool_name)
{
    SentrySdk::AddBreadcrumb("Tool" + NumberText(double(ctrl.index())) + ": " + tool_name);
}
Ref<ToolBase> ToolController::GetSelectedTool() const
{
    return SceneLoader::Get<ToolSelectionUI>()->GetTool(selected_tool);
}

ToolController& ToolSelectionUI::GetToolController(Controller& ctrl)
{
    ToolController& held = ctrl.GetAdditionalData(ctrl_info);
    if (!held.ctrl) {
        held.ctrl = &ctrl;
        if (tools_activated)
            held.ActivateTool();
    }
    return held;
}
std::vector<ToolController*> ToolSelectionUI::GetToolControllers()
{
    std::vector<ToolController*> bound;
    for (ToolController& held : ctrl_info)
        if (held.ctrl)
            bound.push_back(&held);
    return bound;
}
Ref<ToolBase> ToolSelectionUI::GetTool(int index) const
{
    if (index < 0 || size_t(index) >= grayedTools.size())
        return {};
    return grayedTools[size_t(index)]->object->Get<ToolBase>();
}
Ref<GrayTool> ToolSelectionUI::GetGrayTool(Controller& ctrl)
{
    return grayedTools.at(size_t(GetToolController(ctrl).selected_tool));
}

// ── On and off ──

void ToolSelectionUI::OnStart()
{
    grayedTools = object->Below<GrayTool>();
    for (auto& icon : grayedTools)
        AdjustGrayTool(*icon);
    IGlobalControllerTracker& hands = Controller::GlobalTracker(this);
    hands.onTouchPressDown.Add([this](Controller& ctrl) { Gt_onToolBoxDown(ctrl); });
    hands.onTouchPressDrag.Add([this](Controller& ctrl) { Gt_onToolBoxDrag(ctrl); });
    hands.onTouchPressUp.Add([this](Controller& ctrl) { Gt_onToolBoxUp(ctrl); });
    hands.onControllersUpdate.Add([this](const Controllers& controllers) { Run(controllers); });
    hands.onMenuClick.Add([this](Controller& ctrl) { Gt_onMenuClick(ctrl); });
    HideGrayedTools();
    DrawMeshCamera::EnsureDrawMeshesRunning();
    if (auto viewers = FindAll<ConsoleViewer>(); !viewers.empty()) {
        console = viewers[0]->object;
        console->SetActive(false);
    }
    ToolsChoiceDialog::LoadDisabledTools(*this);
    Model::EditingSwitched().Add([toolbox = Ref(this)] {
        if (toolbox)
            toolbox->UpdateAllowedActions();
    });
}

void ToolSelectionUI::StartupActivate()
{
    ToolCancel();
    if (auto snapping = Offered<ISnapping>())
        snapping->Setup();
    else
        SelectionAssets::Current().ChangedTopLevelScale(
            ToolBase::model().transform->LocalScale().y);
    AdjustContextForTools();
    ActivateTools();
    StaticGroupFrames::UpdateGroupFrames();
}

void ToolSelectionUI::StartupDeactivate()
{
    if (IsOpen())
        HideGrayedTools(); // so that letting go of the touchpad doesn't bring the tools back
    ToolCancel();
    for (ToolController* held : GetToolControllers())
        if (held->tool)
            held->tool->HandleClickToolBoxButton();
    DeactivateTools();
    ctrl_info.clear();
    if (auto snapping = Offered<ISnapping>())
        snapping->ModelBegins();
    StaticGroupFrames::UpdateGroupFrames();
}

void ToolSelectionUI::ActivateTools()
{
    for (auto& controller : Pelmora::GetControllers())
        controller->SetPointer("");
    cursor_transform = nullptr;
    if (tools_activated)
        return;
    ToolDriver::ActivateOverlays();
    tools_activated = true;
    for (auto& controller : Pelmora::GetControllers())
        GetToolController(*controller).ActivateTool();
}
void ToolSelectionUI::DeactivateTools()
{
    if (tools_activated) {
        tools_activated = false;
        ToolDriver::CancelFollowTool();
        for (ToolController* held : GetToolControllers())
            held->DeactivateTool();
        ToolDriver::DeactivateOverlays();
    }
    for (auto& controller : Pelmora::GetControllers()) {
        controller->SetPointer("");
        controller->SetControllerHints("", "", "", "", "");
    }
    cursor_transform = nullptr;
}
void ToolSelectionUI::ReactivateTools()
{
    if (!tools_activated)
        return;
    DeactivateTools();
    ActivateTools();
}
void ToolSelectionUI::ToolCancel()
{
    ToolDriver::CancelFollowTool();
    for (ToolController* held : GetToolControllers())
        held->Cancel();
    if (auto snapping = Offered<ISnapping>())
        snapping->ClearNearbyVertices();
}

// ── Which tools ──

void ToolSelectionUI::ChangeSelectedTool(Controller& controller, GrayTool& icon)
{
    const Ref<GrayTool> top = icon.SubMenuBase();
    for (size_t i = 0; i < grayedTools.size(); ++i)
        if (grayedTools[i] == top)
            GetToolController(controller).SetSelectedTool(int(i), top->toolName);
    AdjustContextForTools();
    ReactivateTools();
}

void ToolSelectionUI::ChooseViewOnlyTools()
{
    for (ToolController* held : GetToolControllers())
        if (!held->tool || held->tool->EditToolMode().is_editing) {
            held->SetSelectedTool(0, grayedTools.at(0)->toolName);
            held->ActivateTool();
        }
    AdjustContextForTools();
}

void ToolSelectionUI::UpdateAllowedActions()
{
    const Model& model = ToolBase::model();
    if (!model.allowed_actions[Model::AA_EDITING] || model.tutorialTool) {
        ToolCancel();
        AdjustContextForTools();
        ReactivateTools();
    }
    if (!grayedTools.empty())
        grayedTools[0]->SetExtensionToolName(
            model.allowed_actions[Model::AA_TELEPORTING] ? "" : " (disabled)");
}

// A lesson may hand one tool to everybody: for good if choosing isn't allowed, else once.
int ToolSelectionUI::FindDefaultTool()
{
    Model& model = ToolBase::model();
    if (!model.tutorialTool)
        return 0;
    int imposed = 0;
    for (size_t i = 0; i < grayedTools.size(); ++i)
        if (grayedTools[i]->HasPointer(model.tutorialTool))
            imposed = int(i);
    for (auto& controller : Pelmora::GetControllers())
        GetToolController(*controller);
    if (!model.allowed_actions[Model::AA_EDITING])
        return imposed;
    for (ToolController* held : GetToolControllers())
        held->SetSelectedTool(imposed, grayedTools.at(size_t(imposed))->toolName);
    model.tutorialTool = nullptr;
    return 0;
}

void ToolSelectionUI::AdjustContextForTools()
{
    const int only = FindDefaultTool();
    show_selection = false;
    for (ToolController* held : GetToolControllers()) {
        if (!ToolBase::model().allowed_actions[Model::AA_EDITING])
            held->SetSelectedTool(only, grayedTools.at(size_t(only))->toolName);
        auto tool = held->GetSelectedTool();
        show_selection |= tool && tool->EditToolMode().is_editing;
    }
    RefreshSoon();
    if (console)
        console->SetActive(show_selection);
    if (show_selection)
        if (auto animations = Offered<IAnimations>())
            animations->DeactivateAnimations(true, false);
}

void ToolSelectionUI::ModelWasUpdated(bool orient_anim_only)
{
    StaticGroupFrames::UpdateGroupFrames();
    auto animations = Offered<IAnimations>();
    if (orient_anim_only) {
        if (animations)
            animations->ResetAnimationFinder();
        return;
    }
    if (animations)
        animations->DeactivateAnimations(true, true);
    for (auto& tool : ToolBase::FindAllTools())
        tool->DeactivateLocalSelection();
}

bool ToolSelectionUI::CanShowMenuNow()
{
    const Model& model = ToolBase::model();
    auto snapping = Offered<ISnapping>();
    return model.allowed_actions[Model::AA_EDITING] && model.geometry &&
           !model.geometry->WaitsForMore() && (!snapping || snapping->IsReady());
}
