#include "notes/T_Loudspeaker.h"

#include "engine/scene/Template.h"
#include "link/NetworkConn.h"
#include "notes/T_Text.h"
#include "tools/framework/ToolSelectionUI.h"
#include "vrui/InProgress.h"

using namespace engine;

ENGINE_COMPONENT(T_Loudspeaker)
ENGINE_COMPONENT(LocalToolForLoudspeaker)

bool T_Loudspeaker::HandleHover(Controller& ctrl)
{
    const NetworkConn& hub = *SceneLoader::Get<NetworkConn>();
    if (hub.IsStandaloneEditing()) { // voices stay with the desktop
        InProgress::MARK(ctrl);
        return false;
    }
    if (!hub.IsConnectedForEdits()) {
        OverlayPointer(GetPos(ctrl), GetRot(ctrl), SelectionAssets::Current().cantUseToolPrefab);
        CustomHint(ctrl, "not connected");
        return false;
    }
    const auto display = ctrl.GetAdditionalData(ctrl_dpys).Find();
    CustomHint(ctrl, "play");
    if (!display)
        return false;
    display->HighlightLoudspeaker(true);
    if (PressDown(ctrl))
        T_Text::StartSound(ctrl, *display, true);
    return false;
}

Ref<ToolBase> LocalToolForLoudspeaker::FetchLocalToolBase(Controller& ctrl)
{
    const auto tool = LocalTool::FetchLocalToolBase(ctrl).As<T_Loudspeaker>();
    const auto labels = transform->Parent()->Parent()->object->Below<TextNoteDisplay>();
    if (tool && !labels.empty())
        tool->SetDpy(ctrl, *labels[0]);
    return tool;
}

bool LocalToolForLoudspeaker::AcceptController(Controller& ctrl)
{
    return !SceneLoader::Get<ToolSelectionUI>()->GetTool(ctrl).As<T_Text>();
}
