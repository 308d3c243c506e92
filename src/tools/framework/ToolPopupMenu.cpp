#include "tools/framework/ToolPopupMenu.h"

#include "core/Offered.h"
#include "core/RunState.h"
#include "core/SceneLoader.h"
#include "link/NetworkConn.h"
#include "tools/framework/IUpperTools.h"
#include "tools/framework/ToolBase.h"
#include "vrui/PopupMenu.h"

using namespace engine;

namespace {
RunState<std::deque<IEditMenuLines::Picks>> hover_selections;
}

void ToolPopupMenu::AddHoverSelection(const Controller& ctrl, std::shared_ptr<IPick> closest)
{
    ctrl.GetAdditionalData(*hover_selections).push_back(std::move(closest));
}
void ToolPopupMenu::ClearHoverSelections()
{
    for (auto& picks : *hover_selections)
        picks.clear();
}

void ToolPopupMenu::MergeBelow(Items& lst1, const Items& lst2)
{
    if (lst2.empty())
        return;
    if (!lst1.empty())
        lst1.push_back(PopupMenuItem::separator());
    lst1.insert(lst1.end(), lst2.begin(), lst2.end());
}
void ToolPopupMenu::MergeAbove(Items& lst1, const Items& lst2)
{
    Items all = lst2;
    MergeBelow(all, lst1);
    lst1 = std::move(all);
}

void ToolPopupMenu::AddCommandsForCloudNetworking(Items& all_cmds)
{
    auto voice = Offered<IVoice>();
    if (!voice || !SceneLoader::Get<NetworkConn>()->IsConnectedMultiplayer())
        return;
    PopupMenuItem mute(
        "mute", PopupMenuItem::CheckedIf(!voice->IsSendingVoiceData()),
        [] {
            if (auto session = Offered<IVoice>())
                session->SendVoiceData(!session->IsSendingVoiceData());
        },
        "when you are muted,\nother people cannot hear you");
    MergeAbove(all_cmds, {mute});
}

namespace {
// While the tool rests, its grey lines say what they wait for.
ToolPopupMenu::Items LinesOf(ToolBase& tool, Controller& controller)
{
    auto lines = tool.ToolMenuCommands(controller);
    if (!tool.CurrentlyUsingThisTool())
        for (auto& line : lines)
            if (!line.on_click && line.hint.empty() && !line.IsSeparator() &&
                line.checkbox != PopupMenuItem::ECheckbox::Centered)
                line.hint = "works while the tool is in use";
    return lines;
}
} // namespace

void ToolPopupMenu::ActionMenuClick(Controller& controller, ToolBase* tool)
{
    if (!tool || !tool->EnableMenuButton() || tool->OpensMenuLater(controller))
        return;
    Items cmds;
    if (auto select = Offered<IEditMenuLines>(); select && tool->EditToolMode().is_editing) {
        IEditMenuLines::Picks editable;
        for (auto& pick : controller.GetAdditionalData(*hover_selections))
            if (pick->IsDirectlyEditable())
                editable.push_back(pick);
        cmds = select->PrepareCommonMenuOptionsForAnyEditTool(controller, editable);
    }
    MergeBelow(cmds, LinesOf(*tool, controller));
    if (auto measuring = Offered<IMeasuringLines>()) {
        Items extra;
        measuring->AddSectionPlaneCommands(extra);
        measuring->AddGuidePointCommands(extra);
        MergeAbove(cmds, extra);
    }
    AddCommandsForCloudNetworking(cmds);
    if (cmds.empty())
        cmds.emplace_back("<i>no options</i>", PopupMenuItem::Action());
    PopupMenu::ShowPopup(&controller, cmds);
}
