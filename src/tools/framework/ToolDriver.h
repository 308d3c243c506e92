#pragma once
// Runs the tools: in each frame it offers the hands to them, or lets the one in use drag. For the
// toolbox, dialogs and the program's start; tools themselves call none of this. Main thread.

#include "tools/framework/ToolBase.h"

class ToolDriver {
public:
    static void InitializeAfterLoading(); // every tool of the toolbox
    static void ActivateOverlays();       // the tools are on
    static void DeactivateOverlays();
    static void ControllersUpdate(const Controllers& controllers); // each frame
    static void CancelFollowTool(); // the tool in use, if there is one

    // ── Modal dialogs ──
    static void SuspendControllersUpdate(bool hide_editing_icons);
    static void RestoreControllersUpdate();
    static bool ControllersUpdateWasSuspended();

    // ── What a controller shows ──
    static const ToolBase::Hints& CurrentHints(const Controller& controller); // of this frame
    static bool ShouldShowMenuButton(Controller& controller);
    static ETouchpadHighlight IsCurrentlyTracking(Controller& controller);

private:
    friend class ToolBase;
    struct EndOfUse;
    static void InitiateTracking(ToolBase& tool, Controller& controller);
    static void TrackMovements(const Controllers& controllers, ToolBase* tool);
    static void Hover(const Controllers& controllers);
    static void Use(const Controllers& controllers);
    static void Accept(ToolBase& tool, engine::Ref<Controller> other);
    static void Drag(ToolBase& tool, engine::Ref<Controller> other);
    static void HandleHoverNotConnected(Controller& controller);
    static void LeaveClickMode();
    static void OtherCtrlTeleportAction(const Controllers& controllers);
    static void CancelOtherCtrlTeleport();
    static void SendCustomHint(Controller& controller);
    static void RestSticks();
    static void ShowHidden();     // what HideTemporarily has hidden
    static void ShowUnlessKept(); // at the end of a use: see HideUntilDone
    static void ShowWhatIsDone(); // between two uses
};
