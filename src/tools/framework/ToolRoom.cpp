// What the rooms below ask of the tools.

#include "tools/framework/ToolRoom.h"
#include "core/Offered.h"
#include "core/RunState.h"
#include "link/ExecuteOp.h"
#include "link/IToolSide.h"
#include "model/IModelWatcher.h"
#include "tools/framework/CustomizeController.h"
#include "tools/framework/ISnapping.h"
#include "tools/framework/LocalTool.h"
#include "tools/framework/PopupDialogTool.h"
#include "tools/framework/TextOnController.h"
#include "tools/framework/ToolDriver.h"
#include "tools/framework/ToolSelectionUI.h"
#include "vrui/ToolFrame.h"

using namespace engine;

namespace {

ToolSelectionUI& Toolbox()
{
    return *SceneLoader::Get<ToolSelectionUI>();
}

// The overlays of one edit, blinking until it is done.
struct Blinking : IBlinkingOverlays {
    OverlayList list{"Wait"};
};

class Room : public ToolFrame, public IToolSide, public IModelWatcher {
public:
    Room()
    {
        Offer<ToolFrame>(this);
        Offer<IToolSide>(this);
        Offer<IModelWatcher>(this);
    }
    ~Room() override
    {
        TakeBack<ToolFrame>(this);
        TakeBack<IToolSide>(this);
        TakeBack<IModelWatcher>(this);
    }

    // ── Dialogs ──
    void SuspendControllersUpdate(bool hide_overlays) override
    {
        ToolDriver::SuspendControllersUpdate(hide_overlays);
    }
    void RestoreControllersUpdate() override { ToolDriver::RestoreControllersUpdate(); }
    bool ControllersUpdateWasSuspended() const override
    {
        return ToolDriver::ControllersUpdateWasSuspended();
    }
    void TemporarilyHideOverlays() override
    {
        if (OverlayList* overlays = OverlayDrawing::GetOverlays())
            overlays->GetParent()->SetActive(false);
    }
    bool CtrlIsOver(Controller& ctrl, const PopupDialogCanvas& canvas) const override
    {
        return LocalTool::CtrlIsOver(ctrl, canvas);
    }
    void AddDialogTool(PopupDialogCanvas& canvas) override { ::AddDialogTool(canvas); }
    Ref<PopupMenu> PopupMenuPrefab() const override { return Toolbox().popupMenuPrefab; }

    // ── The desktop link ──
    void StartupActivate() override { Toolbox().StartupActivate(); }
    void StartCustomizing() override
    {
        if (auto colors = Offered<CustomizeController>())
            colors->StartCustomizing();
    }
    void SetTextOnController(const std::string& text, float seconds) override
    {
        if (auto texts = Offered<TextOnController>())
            texts->SetText(TextOnController::Temporary, text, {}, seconds);
    }
    void SetSerializeHandler(std::function<void()> send_position) override
    {
        Toolbox().SetUpdateEvent(UpdateEventNum::SERIALIZE,
                                 [send_position](const Controllers&) { send_position(); });
    }
    std::unique_ptr<IBlinkingOverlays>
    DuplicateToBlinkAfterAccept(ExecuteOp& edit, std::optional<bool> selection_for_removal) override
    {
        auto blinking = std::make_unique<Blinking>();
        blinking->list.Start();
        if (OverlayList* overlays = OverlayDrawing::GetOverlays()) {
            for (auto& overlay : overlays->EnumCurrentOverlays())
                overlay->DuplicateToBlinkAfterAccept(blinking->list, edit);
            overlays->CancelCurrentOverlays();
        }
        auto snapping = Offered<ISnapping>();
        OverlayList* selection = snapping ? snapping->SelectionOverlays() : nullptr;
        if (selection && selection_for_removal)
            for (auto& overlay : selection->EnumActiveOverlays()) {
                overlay->overlay_for_removal = *selection_for_removal;
                overlay->DuplicateToBlinkAfterAccept(blinking->list, edit);
            }
        blinking->list.Done();
        return blinking;
    }

    // ── The model ──
    void StartupDeactivate() override { Toolbox().StartupDeactivate(); }
    void UpdateAllowedActions() override { Toolbox().UpdateAllowedActions(); }
    void ChangedTopLevelScalePositionRotation(bool scale, bool position) override
    {
        if (auto snapping = Offered<ISnapping>())
            snapping->ChangedTopLevelScalePositionRotation(false, false);
        else if (auto assets = Offered<SelectionAssets>())
            assets->ChangedTopLevelScale(ToolBase::model().transform->LocalScale().y);
    }
};
RunState<Room> room;

} // namespace

void OfferToolRoom()
{
    *room;
}
