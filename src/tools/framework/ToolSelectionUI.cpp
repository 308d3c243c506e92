#include "tools/framework/ToolSelectionUI.h"

#include "core/Offered.h"
#include "core/SentrySdk.h"
#include "engine/platform/Numbers.h"
#include "geometry/Geometry.h"
#include "model/Model.h"
#include "tools/framework/ISnapping.h"
#include "vrui/Pelmora.h"

using namespace engine;

ENGINE_COMPONENT(GrayTool)
ENGINE_COMPONENT(ToolSelectionUI)

// --- What a hand holds

void ToolController::ActivateTool()
{
    tool = SceneLoader::Get<ToolSelectionUI>()->GetTool(selected_tool);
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
    SentrySdk::AddBreadcrumb("Tool" + NumberText(double(ctrl->index())) + ": " + tool_name);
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

// --- On and off

void ToolSelectionUI::OnStart()
{
    grayedTools = object->Below<GrayTool>();
    Controller::GlobalTracker(this).onControllersUpdate.Add(
        [this](const Controllers& controllers) { Run(controllers); });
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
}

void ToolSelectionUI::StartupDeactivate()
{
    ToolCancel();
    for (ToolController* held : GetToolControllers())
        if (held->tool)
            held->tool->HandleClickToolBoxButton();
    DeactivateTools();
    ctrl_info.clear();
    if (auto snapping = Offered<ISnapping>())
        snapping->ModelBegins();
}

void ToolSelectionUI::ActivateTools()
{
    for (auto& controller : Pelmora::GetControllers())
        controller->SetPointer("");
    if (tools_activated)
        return;
    ToolBase::ActivateOverlays();
    tools_activated = true;
    for (auto& controller : Pelmora::GetControllers())
        GetToolController(*controller).ActivateTool();
}
void ToolSelectionUI::DeactivateTools()
{
    if (tools_activated) {
        tools_activated = false;
        ToolBase::CancelFollowTool();
        for (ToolController* held : GetToolControllers())
            held->DeactivateTool();
        ToolBase::DeactivateOverlays();
    }
    for (auto& controller : Pelmora::GetControllers()) {
        controller->SetPointer("");
        controller->SetControllerHints("", "", "", "", "");
    }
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
    ToolBase::CancelFollowTool();
    for (ToolController* held : GetToolControllers())
        held->Cancel();
    if (auto snapping = Offered<ISnapping>())
        snapping->ClearNearbyVertices();
}

void ToolSelectionUI::ChangeSelectedTool(Controller& controller, GrayTool& icon)
{
    GrayTool* top = &icon;
    while (top->submenuFrom)
        top = &*top->submenuFrom;
    for (size_t i = 0; i < grayedTools.size(); ++i)
        if (grayedTools[i].Id() == top->Id())
            GetToolController(controller).SetSelectedTool(int(i), top->toolName);
    AdjustContextForTools();
    ReactivateTools();
}

void ToolSelectionUI::UpdateAllowedActions()
{
    const Model& model = ToolBase::model();
    if (!model.allowed_actions[Model::AA_EDITING] || model.tutorialTool) {
        ToolCancel();
        AdjustContextForTools();
        ReactivateTools();
    }
}

void ToolSelectionUI::AdjustContextForTools()
{
    const bool may_choose = ToolBase::model().allowed_actions[Model::AA_EDITING];
    show_selection = false;
    for (ToolController* held : GetToolControllers()) {
        if (!may_choose)
            held->SetSelectedTool(0, grayedTools.empty() ? "" : grayedTools[0]->toolName);
        auto tool = GetTool(held->selected_tool);
        show_selection |= tool && tool->EditToolMode().is_editing;
    }
}

bool ToolSelectionUI::CanShowMenuNow()
{
    const Model& model = ToolBase::model();
    auto snapping = Offered<ISnapping>();
    return model.allowed_actions[Model::AA_EDITING] && model.geometry &&
           model.geometry->textures_complete && (!snapping || snapping->IsReady());
}
